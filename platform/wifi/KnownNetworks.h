#pragma once

#include "platform/values/Result.h"

// The networks whose keys the device has. They are items of its keychain: the calls are synchronous, for any queue of
// any program, and fail with the keychain's status until the device has been unlocked once.

inline constexpr std::string_view kWiFiInfoName = "ssid", kWiFiInfoKey = "pskStr", kWiFiInfoShareMode = "shareMode";

enum class WiFiShareMode { keptPrivate = 2, shared = 3 };

// Answers the three entries above for the query {"ssid": name}, or the status -6727. The options change nothing.
Result<Dictionary> WiFiCopyNetworkInfo(const Dictionary& query, std::uint32_t options = 0);

// The key is one of WPAHashPSK. It replaces what was known under that name.
Result<void> WiFiAddKnownNetwork(const std::string& name, const std::string& key,
                                 WiFiShareMode mode = WiFiShareMode::shared);
Result<void> WiFiForgetKnownNetwork(const std::string& name);  // -6727: it was not known
