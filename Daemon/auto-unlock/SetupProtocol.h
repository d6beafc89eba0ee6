#pragma once

#include "Daemon/auto-unlock-keys/SDAutoUnlockVKXManager.h"
#include "vuvidir/Logs.h"

// What both sides of enabling agree on.

// Versions of the watch's first answer.
inline constexpr std::uint32_t SDAutoUnlockSetupOldVersion = 1, SDAutoUnlockSetupSessionVersion = 2,
                               SDAutoUnlockSetupNewRangingVersion = 3, SDAutoUnlockSetupSupportedVersion = 3;

// Whether we hold the long-term key that the peer says it has. A peer that says nothing is believed here: the key
// stores find out.
inline bool ltkHashMatches(SDAutoUnlockVKXManager& keys, const std::string& deviceID,
                           const std::optional<Bytes>& hash) {
    bool isPreferred = true;
    const bool matches = !hash || keys.ltks.hashMatchesAnyRemoteLTKForDeviceID(deviceID, *hash, &isPreferred);
    if (matches && !isPreferred) auto_unlock_log.fault("Hash from setup doesn't match preferred LTK");
    return matches;
}
