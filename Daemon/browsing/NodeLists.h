#pragma once

#include "vuvidir/SFNode.h"

// The nodes of a table, in its order.
template <class Table>
SFNodeList valuesOf(const Table& table) {
    SFNodeList nodes;
    for (const auto& [key, node] : table) nodes.push_back(node);
    return nodes;
}

inline void appendNodes(SFNodeList& nodes, const SFNodeList& more) {
    nodes.insert(nodes.end(), more.begin(), more.end());
}
