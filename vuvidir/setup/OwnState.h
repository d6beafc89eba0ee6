#pragma once

#include "vuvidir/nearby/SessionTypes.h"
#include "vuvidir/setup/DialogueMessages.h"

// What a dialogue needs to know of the device on which it runs.
namespace setup {

// Adds the account's name, and the current network's name and key. A network whose key is not known counts as open.
Result<Settings> withAccountAndNetwork(Settings settings, Kind kind);

// The peer has proved to be a device of this one's account. To be paired is not enough.
bool isProvenOwnDevice(const SFSessionInfo& session);

}  // namespace setup
