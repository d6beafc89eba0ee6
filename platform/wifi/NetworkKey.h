#pragma once

#include "platform/values/Result.h"

inline constexpr int kWiFiParamErr = -6705, kWiFiNotFoundErr = -6727;  // statuses

inline constexpr std::size_t kWiFiNameSizeMax = 32;  // bytes
inline constexpr std::string_view kWiFiPassphraseRule = "a password has 8 to 63 printable ASCII characters";

bool isWiFiNetworkName(std::string_view name);       // 1 to 32 bytes
bool isWiFiPassphrase(std::string_view passphrase);  // 8 to 63 printable ASCII characters
bool isWiFiKey(std::string_view key);                // 64 hexadecimal characters

// The key of a network, as 64 lower-case hexadecimal characters. Refuses a name or passphrase that is none.
Result<std::string> WPAHashPSK(std::string_view name, std::string_view passphrase);
