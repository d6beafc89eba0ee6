#pragma once

#include "vuvidir/SFNode.h"

class SDStatusMonitor;

// The short list of a network's root: the connected servers, the managed ones, and recent ones as far as there is room,
// each group by the alphabet. Last comes the node "All..." if there is anything to see behind it.
SFNodeList sidebarNodesFromServerNodes(SFNodeList servers, std::size_t nonServerCount, const SDStatusMonitor& monitor);
