#pragma once

#include "platform/contacts/Contact.h"
#include "vuvidir/SFNode.h"

// The picture by which a peer is shown. For the main queue.

using IconCache = std::map<std::string, Bytes>;  // pictures that peers have sent, by their hash; may be empty
enum class Vibrant { no, yes };

// The picture of its model for an own device where that is switched on, else the contact's or the cached one in the
// order of the preferences, else the generic monogram.
void setIconForNode(SFNode& node, const IconCache& cache, Vibrant vibrant);

// These two leave out a picture that is too small. The first marks the node when it answers a monogram.
std::optional<Bytes> copyIconDataFromContacts(SFNode& node, Vibrant vibrant);
std::optional<Bytes> copyIconDataFromNetworkCache(const SFNode& node, const IconCache& cache);

// PNG: the contact's own picture or its initials; without a contact the generic monogram.
std::optional<Bytes> copyIconDataForContact(const std::optional<Contact>& contact, bool* isContactImage = nullptr);
// One monogram for all of them.
std::optional<Bytes> copyIconDataForContacts(const std::vector<Contact>& contacts);

bool iconTooSmall(ByteView data);  // false for what does not decode
