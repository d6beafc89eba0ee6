#pragma once

#include <cstdint>

// What the daemon's records are submitted under: SFQMTSubmit(metricID::x, ...) goes with the record QMTSharingX.
namespace metricID {
inline constexpr std::uint32_t coordinatedAlertResult = 0x400000;
inline constexpr std::uint32_t proximityPairingTriggered = 0x400010;
inline constexpr std::uint32_t proximityStatusTriggered = 0x400012;
inline constexpr std::uint32_t flicketPeerDiscoveredInfo = 0x400030;
inline constexpr std::uint32_t flicketSessionInfo = 0x400031;
inline constexpr std::uint32_t sheetActivityType = 0x400032;
inline constexpr std::uint32_t flicketTransferResult = 0x400033;
inline constexpr std::uint32_t autoUnlockSetup = 0x400050;
inline constexpr std::uint32_t autoUnlockAttempt = 0x400051;
inline constexpr std::uint32_t cms2ServerTaskResponse = 0x400070;
}  // namespace metricID
