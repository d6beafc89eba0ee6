#pragma once

#include "platform/queues/Lifetime.h"
#include "vuvidir/SFNode.h"

// Bounds the browses that one client process can start, over all its browsers and open nodes. One in the program; lives
// on the main queue.
class BrowseAllowance : public std::enable_shared_from_this<BrowseAllowance> {
public:
    // An open node counts once for each of its domains and workgroups, and at least once.
    static constexpr std::size_t browsesPerClientMax = 128;

    // Nothing when it would be too much. What was taken is given back by the answer's end.
    std::optional<Subscription> take(int process, const SFNode& node);

private:
    std::map<int, std::size_t> browsesOfProcess_;
};
