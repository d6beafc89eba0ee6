/*
 * Gathers the changes of a turn, so that the senders run once however many there were.
 */
#include "platform/ui/Turn.h"

#include "platform/queues/Program.h"

namespace ui {

Turn::Turn() : queue(Program::current().mainQueue) {}

std::shared_ptr<Turn> Turn::current() { return Program::current().shared<Turn>(); }

void Turn::somethingChanged() {
    queue->assertCurrent();
    if (!std::exchange(endIsDue_, true)) queue->async(weakly(this, [](Turn& turn) { turn.end(); }));
}

Subscription Turn::atEachEnd(Task send) {
    senders_[++lastSender_] = std::move(send);
    return Subscription(weakly(this, [number = lastSender_](Turn& turn) { turn.senders_.erase(number); }));
}

void Turn::end() {
    // Cleared first, so that a change made by a sender books another end.
    endIsDue_ = false;
    // Senders may come and go while others run: the loop walks a copy and skips those erased
    // meanwhile.
    for (const auto& [number, send] : std::map(senders_))
        if (senders_.contains(number)) send();
}

}  // namespace ui
