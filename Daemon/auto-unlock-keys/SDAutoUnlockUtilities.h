#pragma once

#include "platform/values/Bytes.h"
#include "platform/values/Error.h"
#include "platform/values/Uuid.h"

// What the keys and the sessions of auto-unlock share. For any queue of the daemon.

// A computer is unlocked, and a watch unlocks it. All others can only pass keys and messages on for their watch.
enum class AutoUnlockRole { lock, key, companion };
AutoUnlockRole SDAutoUnlockLocalRole();

Bytes SDAutoUnlockDataFromUUID(const Uuid& uuid);
inline bool SDAutoUnlockLocalDeviceHasK440() { return false; }
bool SDAutoUnlockDisallowedDueToManagement();
Error forbiddenByManagement();
bool SDAutoUnlockConnectionCacheEnabled();

inline constexpr std::string_view kAutoUnlockRestrictionsDomain = "com.velmar.apprestrictions";

void SDAutoUnlockDynamicStoreSetEnabled(bool enabled);
void SDAutoUnlockDynamicStoreSetInProgress(bool inProgress);

inline const char* flagText(bool flag) { return flag ? "YES" : "NO"; }
