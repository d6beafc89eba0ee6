#pragma once

#include "platform/records/Record.h"

// What the cards' records are submitted under: SFQMTSubmit(metricID::x, ...) goes with the record QMTSharingX.
namespace metricID {
inline constexpr std::uint32_t proximityPairingResult = 0x400011;
inline constexpr std::uint32_t proximityStatusResult = 0x400013;
inline constexpr std::uint32_t proximityQuolmSetup = 0x400015;  // of both its records
}  // namespace metricID

// clang-format off

// How an accessory's pairing card has ended.
PROTO_RECORD(QMTSharingProximityPairingResult,
    (1, u64, timestamp)
    (2, text, sessionUUID)
    (3, boolean, userAccepted)
    (4, u32, userResponseMs)
    (5, i32, errorCode)
    (6, u32, pairingMs)
    (7, u32, connectErrors));

// An accessory's status page has closed itself.
PROTO_RECORD(QMTSharingProximityStatusResult,
    (1, u64, timestamp)
    (2, text, sessionUUID)
    (3, i32, rssi)
    (4, i32, smoothedRSSI)
    (5, u32, dismissType)  // a CSGDismissReason
    (6, u32, visibleMs));

// The user has answered the offer to set up a new phone.
PROTO_RECORD(QMTSharingProximityQuolmSetupTriggered,
    (1, u64, timestamp)
    (2, text, sessionUUID)
    (3, i32, smoothedRSSI)
    (4, u32, userActionType)  // 9 for a start, else the CSGDismissReason
    (5, u32, userMs));

// That setup has reached its last page.
PROTO_RECORD(QMTSharingProximityQuolmSetupResult,
    (1, u64, timestamp)
    (2, text, sessionUUID)
    (3, i32, smoothedRSSI)
    (4, i32, errorCode)
    (5, u32, durationMs)
    (6, u32, incorrectPINCount));

// clang-format on
