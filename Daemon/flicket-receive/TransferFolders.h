#pragma once

#include "platform/values/Files.h"
#include "vuvidir/SFFlicketTransfer.h"

// Each transfer is received into a folder of its own, inside one in Downloads. For the daemon's main queue.

std::optional<Path> transferURLForTransfer(const SFFlicketTransfer& transfer);

// Stores what it takes to finish the transfer in another run of the daemon, before the sender hears that it is
// accepted.
Result<void> keepAcceptance(const SFFlicketTransfer& transfer);

// Answers the transfers of an earlier run that were accepted and whole, but not finished, the first accepted first,
// each with the chosen action as the selected one; and clears away all else that it has left. Where nothing but the
// items was stored, those go to Downloads. Transfers of another device that runs with the same Downloads are left
// alone. Fails while Downloads is away.
Result<std::vector<std::shared_ptr<SFFlicketTransfer>>> loadAllPersistedTransfers();

// The user has the items, and what else he may choose to do with them is no matter for another run of the daemon.
void markTransferAsDone(const SFFlicketTransfer& transfer);

// Deletes the transfer's folder. In a destination that the user chose it deletes only the items of a transfer that
// was not completed. But files that are marked as accepted and whole, and were not taken by a handler, go to Downloads;
// the record is then completed, and says where they lie.
void cleanUpTransfer(SFFlicketTransfer& transfer);
