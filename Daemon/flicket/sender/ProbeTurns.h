#pragma once

#include <deque>

#include "platform/queues/Lifetime.h"
#include "platform/queues/Timer.h"

// Lets a few probes at a time go to work, in the order in which they came. One that takes longer only waits for its
// receiver, and makes room for the next: strangers who never answer hold up nobody. Lives on the main queue.
class ProbeTurns : public std::enable_shared_from_this<ProbeTurns> {
public:
    static constexpr std::size_t atOnceMax = 16;
    static constexpr Duration turnMax = 500ms;

    // The turn lasts as long as the answer. `begin` never comes from inside this call.
    Subscription take(Task begin);

private:
    struct Turn;

    void admit();
    void end(Turn& turn);

    std::deque<std::weak_ptr<Turn>> waiting_;
    std::size_t running_ = 0;
};
