/*
 * Keeps a running count for each process: with 127 held, a node that wants 2 gets nothing, and the
 * end of a grant subtracts exactly what it added.
 */
#include "Daemon/browsing/BrowseAllowance.h"

#include <algorithm>

std::optional<Subscription> BrowseAllowance::take(int process, const SFNode& node) {
    const std::size_t wanted = std::max<std::size_t>(node.domains.size() + node.workgroups.size(), 1);
    const std::size_t held = browsesOfProcess_.contains(process) ? browsesOfProcess_.at(process) : 0;
    if (held + wanted > browsesPerClientMax) return {};
    browsesOfProcess_[process] += wanted;
    return Subscription([self = shared_from_this(), process, wanted] {
        if ((self->browsesOfProcess_.at(process) -= wanted) == 0) self->browsesOfProcess_.erase(process);
    });
}
