#pragma once

#include "platform/values/Bytes.h"

// What a sender advertises over BLE to wake receivers: a version byte, the first two bytes of the hashes of up to four
// of its account's addresses and numbers, and a zero.
namespace wakeAdvertisement {
inline constexpr std::uint8_t version = 1;
inline constexpr std::size_t size = 10, hashesOffset = 1, hashCount = 4, hashSize = 2;
}  // namespace wakeAdvertisement

Bytes generateDataFromEmails(const std::vector<std::string>& identifiers);
