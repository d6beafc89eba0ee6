#pragma once

#include "platform/values/Value.h"

class Facts;

// What two devices must know of each other to bring up the peer-to-peer link.
inline constexpr std::string_view kZPLKMacAddressKey = "ZPLK_IF_MAC_ADDRESS";  // bytes
inline constexpr std::string_view kZPLKDiscoveryMetricKey = "ZPLK_INFO_ASSISTED_DISCOVERY_METRIC";
inline constexpr std::string_view kZPLKMasterChannelKey = "ZPLK_INFO_PEER_MASTER_CHANNEL";
inline constexpr std::string_view kZPLKPreferredChannelKey = "ZPLK_INFO_PREFERRED_CHANNEL";
inline constexpr std::string_view kZPLKChannelFlagsKey = "ZPLK_INFO_SUPPORTED_CHANNEL_FLAGS";
inline constexpr std::string_view kZPLKExtraInfoKey = "ZPLK_INFO_EXT";  // bytes

// A link is started with the peer's information, and the device's own under this key.
inline constexpr std::string_view kZPLKOwnInfoKey = "ZPLK_INFO_SELF";

namespace wifi {

inline constexpr std::size_t linkAddressSize = 6;

bool canRange(const Facts& facts);

// Nothing unless the device can range and its Wi-Fi is on.
std::optional<Dictionary> linkInformation(const Facts& facts);

// It follows from the device's identifier, so nobody can take another's.
Bytes linkAddressOf(std::string_view deviceID);

}  // namespace wifi
