#pragma once

#include "vuvidir/LegacyChannel.h"
#include "vuvidir/OperationKeys.h"
#include "vuvidir/Queues.h"

// An operation that conveyd runs for this program: set its properties, then resume it. Lives on its queue. It is
// stopped when this object is cancelled or destroyed, which the handler may do.
//
// When the daemon is lost, or a property is too large to be sent, the last event is kSFOperationEventErrorOccurred,
// unless this is a transfer that has had its last event already.
class SFOperation {
public:
    using Handler = std::function<void(SFOperationEvent event, const Dictionary& results)>;

    // The receiver operation that a listener has announced with kSFOperationEventNewOperation. Its first resume lets
    // the sender ask, the second accepts.
    struct Announced {
        const Dictionary& results;
    };

    SFOperation(std::string_view kind, Handler handler, std::shared_ptr<Queue> queue = SFMainQueue());
    SFOperation(Announced receiver, Handler handler, std::shared_ptr<Queue> queue = SFMainQueue());

    void setProperty(const Value& value, std::string_view key);  // null removes
    void resume();
    void flush(Task left);  // for a program that is about to exit: runs when all calls so far have left it
    void cancel();

private:
    SFOperation(Handler handler, std::shared_ptr<Queue> queue);

    void send(std::string_view function, Dictionary arguments = {});
    void received(const Dictionary& message);
    void fail(const Error& error);

    const Handler handler_;
    const std::shared_ptr<Queue> queue_;
    LegacyChannel channel_;
    bool ended_ = false, isTransfer_ = false, transferEnded_ = false;
    Lifetime lifetime_;
};
