#pragma once

#include "platform/values/Files.h"
#include "vuvidir/SFFlicketTransfer.h"

// Each transfer is received into a folder of its own, inside one in Downloads. For the daemon's main queue.

std::optional<Path> transferURLForTransfer(const SFFlicketTransfer& transfer);

// No transfer outlives the daemon, so at its start this clears away the folders that an earlier run has left. The items
// of one that is marked as accepted and whole go to Downloads; if they cannot, it stays until the next start. Transfers
// of another device that runs with the same Downloads are left alone.
void loadAllPersistedTransfers();

// Deletes the transfer's folder. In a destination that the user chose it deletes only the items of a transfer that
// was not completed. But what is marked as accepted and whole, and was not taken by a handler, goes to Downloads as at
// a start; the record is then completed, and says where the items lie.
void cleanUpTransfer(SFFlicketTransfer& transfer);
