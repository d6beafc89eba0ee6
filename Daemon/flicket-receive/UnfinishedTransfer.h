#pragma once

#include "platform/values/Files.h"
#include "vuvidir/SFFlicketTransfer.h"

// What it takes to finish an accepted transfer after the daemon, or the device, has gone off meanwhile. It lies in the
// transfer's folder, beside the items: who sends what, the links as they came, what the user has chosen, and which
// files have reached Downloads. A password is among the links, encrypted for the user's account.

Result<void> storeAcceptedTransfer(const Path& transferFolder, const SFFlicketTransfer& transfer);
std::filesystem::file_time_type timeOfAcceptance(const Path& transferFolder);  // the earliest when nothing was stored
void noteSavedFile(const Path& transferFolder, const Path& place);             // a failure is logged

// The transfer with its items, and with the chosen action as the selected one. POSIX 2 when nothing was stored, as by
// earlier versions, or no item is left; POSIX 16 for another device that receives into the same Downloads. May take
// long.
Result<std::shared_ptr<SFFlicketTransfer>> readUnfinishedTransfer(const Path& transferFolder);
