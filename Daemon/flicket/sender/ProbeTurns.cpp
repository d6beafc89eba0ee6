/*
 * Admits waiting probes while there is room. A running turn gives its place back once, when its
 * time is up or its subscription ends, and that admits the next.
 */
#include "Daemon/flicket/sender/ProbeTurns.h"

#include "platform/queues/Program.h"

struct ProbeTurns::Turn {
    Turn(ProbeTurns& turns, Task begin)
        : begin(std::move(begin)), limit(Program::current().mainQueue, [this, &turns] { turns.end(*this); }) {}

    const Task begin;
    Timer limit;
    bool running = false;
};

Subscription ProbeTurns::take(Task begin) {
    const auto turn = std::make_shared<Turn>(*this, std::move(begin));
    // The subscription alone owns the turn, so one dropped while waiting is found expired and
    // takes no place.
    waiting_.push_back(turn);
    admit();
    return Subscription([self = shared_from_this(), turn] { self->end(*turn); });
}

void ProbeTurns::admit() {
    for (; running_ < atOnceMax && !waiting_.empty(); waiting_.pop_front()) {
        const auto turn = waiting_.front().lock();
        if (!turn) continue;
        ++running_;
        turn->running = true;
        turn->limit.arm(turnMax);
        Program::current().mainQueue->async([waited = std::weak_ptr(turn)] {
            if (const auto admitted = waited.lock()) admitted->begin();
        });
    }
}

void ProbeTurns::end(Turn& turn) {
    // Whichever end comes second must not lower the count again.
    if (!std::exchange(turn.running, false)) return;
    --running_;
    admit();
}
