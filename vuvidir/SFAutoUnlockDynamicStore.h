#pragma once

#include <string_view>

// What auto-unlock publishes in the dynamic store.

// A dictionary with the two flags below.
inline constexpr std::string_view SFAutoUnlockDynamicStoreSharingDomainKey = "com.velmar.sharing";
inline constexpr std::string_view SFAutoUnlockDynamicStoreEnabledKey = "AutoUnlockEnabled";
inline constexpr std::string_view SFAutoUnlockDynamicStoreInProgressKey = "AutoUnlockInProgress";

// The same flags in dictionaries by user number.
inline constexpr std::string_view SFAutoUnlockDynamicStoreEnabledPath = "com.velmar.sharing/AutoUnlock/Enabled";
inline constexpr std::string_view SFAutoUnlockDynamicStoreInProgressPath = "com.velmar.sharing/AutoUnlock/InProgress";
