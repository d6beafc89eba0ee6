#pragma once

#include "vuvidir/SFFlicketTransfer.h"

// How `beam receive` words a transfer.

std::string descriptionText(const SFFlicketTransfer& transfer);  // the transfer's own
// The same, with the size that the sender gives, and whether there are folders among the items.
std::string offerText(const SFFlicketTransfer& transfer);
std::string openText(const SFFlicketTransfer& transfer, const SFFlicketAction& app);  // a question

// What became of a transfer that is completed or removed. `typesSoFar` are the type bits of all handlers that it has
// had; `declinedHere` tells that nobody else has declined it.
std::vector<std::string> outcomeLines(const SFFlicketTransfer& transfer, std::int64_t typesSoFar, bool declinedHere);
