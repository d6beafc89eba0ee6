#pragma once

#include "Daemon/auto-unlock-keys/SDAutoUnlockMessages.h"

// What a phone reads from its keychain for its watch, and what the watch makes of it. For any queue of the daemon.

// By device: the bare legacy key for a request of version 1, else a dictionary with both copies.
Dictionary ltksForRequest(const SDAutoUnlockLTKRequest& request, const std::optional<std::string>& localDeviceID);

// Takes a value of that dictionary in either form. False: it holds no key, or that could not be stored.
bool storeReceivedLTKs(const Value& keys, const std::string& deviceID, std::string_view name);

// Whether a key of this watch or of that computer is still on its way through the keychain sync.
bool keychainNeedsSyncingForRequest(const SDAutoUnlockLTKRequest& request);
