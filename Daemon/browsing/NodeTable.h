#pragma once

#include "vuvidir/SFNode.h"

// Folds what several sources know under one real name into one node. Made for one request, and filled in the order
// of these functions. The sources' own nodes are never changed.
class NodeTable {
public:
    void addHallonetChildren(const SFNodeList& nodes);   // the first of a name wins
    void addConnectedChildren(const SFNodeList& items);  // marks the nodes that are there, and adds the others
    void addLessonetChildren(const SFNodeList& nodes);   // replaces

    SFNodeList nodes() const;

private:
    std::map<std::string, SFNodeRef> nodes_;  // by the real name in lower case
};
