#pragma once

#include "platform/records/Record.h"

// clang-format off

// A pairing card was raised for nearby headphones.
PROTO_RECORD(QMTSharingProximityPairingTriggered,
    (1, u64, timestamp)
    (2, text, sessionUUID)
    (3, i32, rssi)
    (4, i32, smoothedRSSI)
    (5, text, model)
    (6, i32, primaryLocation)
    (7, i32, secondaryLocation)
    (8, i32, deviceSide)
    (9, i32, deviceRole)
    (10, boolean, outOfBoxMode));

// A status card was raised. Fields 6 to 9 are unsigned here, and signed in the pairing record.
PROTO_RECORD(QMTSharingProximityStatusTriggered,
    (1, u64, timestamp)
    (2, text, sessionUUID)
    (3, i32, rssi)
    (4, i32, smoothedRSSI)
    (5, text, model)
    (6, u32, primaryLocation)
    (7, u32, secondaryLocation)
    (8, u32, deviceSide)
    (9, u32, deviceRole)
    (10, boolean, outOfBoxMode)
    (11, u32, myBatteryPercent)
    (12, u32, otherBatteryPercent)
    (13, u32, caseBatteryPercent)
    (14, u32, audioState)
    (15, u32, audioSourceCount)
    (16, boolean, otherDeviceInCase)
    (17, u32, myBatteryLevel)
    (18, boolean, myBatteryCharging)
    (19, u32, otherBatteryLevel)
    (20, boolean, otherBatteryCharging)
    (21, u32, caseBatteryLevel)
    (22, boolean, caseBatteryCharging)
    (23, boolean, paired));

// Whether this device, among those of its user, alerts to a message or call.
PROTO_RECORD(QMTSharingCoordinatedAlertResult,
    (1, u64, timestamp)
    (2, u32, eventType)
    (3, u32, activityLevel)
    (4, i32, otherDevices)  // -1 when decided without a scan
    (5, boolean, bestIsMe)
    (6, boolean, skipScanPhoneCall)
    (7, boolean, skipScanVeryActive));

// clang-format on
