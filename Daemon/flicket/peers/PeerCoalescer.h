#pragma once

#include "vuvidir/SFNode.h"

// Shows the devices of one contact as one node, whose siblings they are in the order in which they were first seen.
// That base node stays the same while any of them remains. Lives on the main queue.
class PeerCoalescer {
public:
    // What to show for these receivers, which are all that can be listed now.
    SFNodeList checkForMultipleNodes(const SFNodeList& nodes);

    SFNodeList baseNodes() const;

private:
    void forgetAbsentNodes(const std::map<std::string, SFNodeList>& nodesForContact);

    std::map<std::string, SFNodeRef> originalNodes_;  // by contact identifier
};

// Tells the user's own devices apart.
void updateSecondaryNameForNodes(const SFNodeList& nodes);
