#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/queues/Timer.h"
#include "vuvidir/Queues.h"
#include "vuvidir/SFFlicketTransferProtocols.h"

// A client of the transfer-observer service: hears of every received transfer, at first of those that exist already,
// and brings the user's choice back. Lives on its queue, where the handlers come too. It finds a restarted daemon by
// itself.
class SFFlicketTransferObserver {
public:
    struct Handlers {
        std::function<void(const SFFlicketTransfer&)> updated, removed;
        Task interrupted;  // optional: the daemon was lost, and its transfers with it
        std::function<void(const std::string& identifier, const Dictionary& progress)> progressed;  // optional
    };

    explicit SFFlicketTransferObserver(Handlers handlers, std::shared_ptr<Queue> queue = SFMainQueue());
    ~SFFlicketTransferObserver();

    void triggerAction(const SFFlicketAction& action);  // one of a record's possible actions, or its cancel action

private:
    struct Receiver;

    void establish();

    const std::shared_ptr<Queue> queue_;
    const std::shared_ptr<kondu::Connection> connection_;
    Timer retry_;
    Lifetime lifetime_;
};
