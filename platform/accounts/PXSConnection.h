#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"

struct PXSConnectionDelegate {
    virtual ~PXSConnectionDelegate() = default;

    virtual void didReceivePublicToken(const std::string& token) = 0;
    virtual void didReceiveToken(const std::string& token, const std::string& topic) = 0;
    virtual void didReceiveIncomingMessage(const std::string& topic) = 0;
};

// Stands in for a line to the push service, which Linux does not have: it hands out tokens, and no message comes from
// outside. Lives on its queue, where the delegate is called; destroying it shuts it down.
class PXSConnection {
public:
    PXSConnection(std::string environment, std::shared_ptr<Queue> queue, PXSConnectionDelegate& delegate);

    void requestTokenForTopic(std::string topic);

    const std::string environment;

private:
    const std::shared_ptr<Queue> queue_;
    PXSConnectionDelegate& delegate_;
    Lifetime lifetime_;
};
