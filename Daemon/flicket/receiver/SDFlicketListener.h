#pragma once

#include "Daemon/core/SDNetworkOperation.h"

class SDFlicketListener;

// Called on the main queue.
struct SDFlicketListenerDelegate {
    virtual ~SDFlicketListenerDelegate() = default;

    // The receiver operation has been resumed once. Whoever keeps it becomes its delegate and resumes it again.
    virtual void didReceiveNewRequest(SDFlicketListener& listener, std::shared_ptr<SDNetworkOperation> operation) = 0;
    virtual void informationDidChange(SDFlicketListener& listener, const Dictionary& information) = 0;
    virtual void didReceiveError(SDFlicketListener& listener, const Error& error) = 0;
};

// The daemon's own client of the receiving server: runs a listener operation, and makes a receiver operation of each
// connection that it reports. Lives on the main queue, in a shared_ptr.
class SDFlicketListener final : public SDNetworkOperationDelegate,
                                public std::enable_shared_from_this<SDFlicketListener> {
public:
    void start();
    void stop();  // transfers that have begun go on
    std::string description() const;

    void networkOperation(SDNetworkOperation& operation, SFOperationEvent event, const Dictionary& results) override;

    std::weak_ptr<SDFlicketListenerDelegate> delegate;

private:
    std::shared_ptr<SDNetworkOperation> listener_;
};
