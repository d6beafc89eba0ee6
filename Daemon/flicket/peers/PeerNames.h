#pragma once

#include "Daemon/flicket/peers/PeerIcons.h"

// Whose device a node is, and what it is shown as. For the main queue.

// A node has a contact only when the monitor holds a verified identity for its account identifier.
std::optional<Contact> contactForNode(const SFNode& node);
std::optional<std::string> contactIdentifierForNode(const SFNode& node);
bool personIsMe(const SFNode& node);

// Whether the list holds several devices of the node's contact; `sameModel`: another one is of the node's model.
bool multipleNodesForSamePerson(const SFNodeList& nodes, const SFNode& node, bool& sameModel);
// The secondary name tells the devices of one person apart. Also gives or takes the kind kSFNodeKindMe.
void updateSecondaryNameForNode(SFNode& node, const SFNodeList& nodes);

// Names the node after its contact, or else after its computer name, as a node of unknown kind.
void setDisplayNamesAndIconForNode(SFNode& node, const SFNodeList& nodes, const IconCache& cache, Vibrant vibrant);
