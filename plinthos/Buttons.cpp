/*
 * Picks who gets a double press of a button and counts the requests to hold back the wallet's
 * pre-arm. Both kinds of claim last as long as the Subscription that was handed out.
 */
#include "plinthos/Buttons.h"

#include "platform/plinthos/HomeLog.h"

Subscription Buttons::consume(int kind, int priority, int process, std::shared_ptr<plinthos::ButtonObserver> observer) {
    home_log.notice("Button %d is taken by process %d", kind, process);
    // A list, because the iterator kept for the release must stay valid while other consumers come
    // and go.
    const auto added = consumers_.insert(consumers_.end(), {kind, priority, std::move(observer)});
    return Subscription(lifetime_.guard([this, added, process] {
        home_log.notice("Button %d is released by process %d", added->kind, process);
        consumers_.erase(added);
    }));
}

Subscription Buttons::suppressWalletPreArm(const std::string& reason, int process) {
    home_log.notice("A pre-arm suppression is taken by process %d for %{public}s", process, reason);
    // A count rather than a flag, since several clients may suppress at once and the last release
    // must decide.
    ++suppressions_;
    return Subscription(lifetime_.guard([this, process] {
        home_log.notice("A pre-arm suppression is released by process %d", process);
        --suppressions_;
    }));
}

void Buttons::pressTwice(int kind, kondu::Reply<Error> done) {
    const Consumer* chosen = nullptr;
    // The newest consumer is last, so >= gives it a tie: of priorities 5, 7 and 7 the third wins.
    for (const Consumer& consumer : consumers_)
        if (consumer.kind == kind && (!chosen || consumer.priority >= chosen->priority)) chosen = &consumer;
    if (chosen) return chosen->observer->pressedTwice(kind, [done](const Error&) { done({}); });
    home_log.notice("Nobody consumes the double press; the wallet's pre-arm is %{public}s",
                    suppressions_ > 0 ? "suppressed" : "played");
    done({});
}
