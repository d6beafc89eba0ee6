#pragma once

#include "vuvidir/SFNode.h"

// A counted bag of the peers with whom a transfer is under way. While a node is in it, it has the connected kind.
class PeopleInTransfer {
public:
    bool add(const SFNodeRef& person);     // answers whether the person has come by it
    bool remove(const SFNodeRef& person);  // likewise, has gone
    bool clear();                          // answers whether anybody was there; their kind stays
    SFNodeList nodes() const;

private:
    std::map<SFNodeRef, int, SFNodeOrder> counts_;
};
