#pragma once

#include "platform/values/Files.h"
#include "vuvidir/SFFlicketTransfer.h"

// Each transfer is received into a folder of its own, inside one in Downloads. For any queue of the daemon.

std::optional<Path> transferURLForTransfer(const SFFlicketTransfer& transfer);

// No transfer outlives the daemon, so at its start this deletes the folders that an earlier run has left.
void loadAllPersistedTransfers();

// Deletes the transfer's folder. In a destination that the user chose it deletes only the items of a transfer that
// was not completed.
void cleanUpTransfer(const SFFlicketTransfer& transfer);
