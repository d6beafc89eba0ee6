/*
 * Counts transfers for each person and tells the caller only of the first to begin and the last to
 * end.
 */
#include "Daemon/browsing/PeopleInTransfer.h"

#include <utility>

bool PeopleInTransfer::add(const SFNodeRef& person) {
    if (++counts_[person] > 1) return false;
    SFNodeAddKind(*person, kSFNodeKindConnected);
    return true;
}

bool PeopleInTransfer::remove(const SFNodeRef& person) {
    const auto entry = counts_.find(person);
    if (entry == counts_.end() || --entry->second > 0) return false;
    // Goes through the stored node, which got the kind, and before the erasure that drops it. A
    // count of 2 merely falls to 1.
    SFNodeRemoveKind(*entry->first, kSFNodeKindConnected);
    counts_.erase(entry);
    return true;
}

bool PeopleInTransfer::clear() { return !std::exchange(counts_, {}).empty(); }

SFNodeList PeopleInTransfer::nodes() const {
    SFNodeList people;
    for (const auto& [person, count] : counts_) people.push_back(person);
    return people;
}
