#pragma once

#include "Daemon/flicket/peers/PeerIcons.h"

// Whose device a node is, and what it is shown as. For the main queue.

// A node has a contact only when its certificate has proved its account.
std::optional<Contact> contactForNode(const SFNode& node);
std::optional<std::string> contactsAccountForNode(const SFNode& node);  // nothing where it has no contact
bool personIsMe(const SFNode& node);
std::string provedHashesOf(const SFNode& node);  // of its account's addresses and numbers

// Whether the list holds several devices of the node's account, a contact's; `sameModel`: another one is of the node's
// model.
bool multipleNodesForSamePerson(const SFNodeList& nodes, const SFNode& node, bool& sameModel);
// The secondary name tells the devices of one person apart. Also gives or takes the kind kSFNodeKindMe.
void updateSecondaryNameForNode(SFNode& node, const SFNodeList& nodes);

// Whether an account with these hashes has the first e-mail address of the card, or its first number if it has none.
// Only that stands for the contact's name, since further ones may be a household's, or somebody else's by now.
bool hasFirstAddressOf(const Contact& contact, std::string_view provedHashes);
// Whether the contact's name means that account alone: it has the first address of every card with that name. Reads the
// whole address book.
bool isMeantByNameOf(const Contact& contact, std::string_view provedHashes);

// Names the node after its contact, or else after its computer name, as a node of unknown kind. Another account than
// the user's own gets its address behind the contact's name, unless the name means it alone.
void setDisplayNamesAndIconForNode(SFNode& node, const SFNodeList& nodes, const IconCache& cache, Vibrant vibrant);
