#pragma once

#include "platform/records/Record.h"

// clang-format off

// One peer that a browse session found. Fields 5 to 12 are milliseconds.
PROTO_RECORD(QMTSharingFlicketPeerDiscoveredInfo,
    (1, u64, timestamp)
    (2, text, sessionID)
    (3, text, modelName)
    (4, text, modelCode)
    (5, u32, bluetoothDiscovery)
    (6, u32, hallonetDiscovery)
    (7, u32, hallonetTXTRecordDiscovery)
    (8, u32, hallonetResolveComplete)
    (9, u32, tcpConnectionComplete)
    (10, u32, tlsHandshakeComplete)
    (11, u32, identityQueryComplete)
    (12, u32, totalDiscovery)
    (13, boolean, verifiableIdentity)
    (14, i32, rssi)
    (15, text, errorDomain)
    (16, i32, errorCode)
    (17, u32, zplkVersion)
    (18, u32, platform)
    (19, text, browserID));

// One browse session. Fields 5 to 7 are milliseconds.
PROTO_RECORD(QMTSharingFlicketSessionInfo,
    (1, u64, timestamp)
    (2, text, sessionID)
    (3, text, bundleID)
    (4, boolean, legacyMode)
    (5, u64, startTimestamp)
    (6, u32, firstDiscovery)
    (7, u32, sessionDuration)
    (8, u32, totalPeersDiscovered)
    (9, u32, maxPeersDiscovered)
    (10, u32, transfersInitiated)
    (11, u32, transfersCompleted)
    (12, text, browserID));

// What the user chose in a share sheet.
PROTO_RECORD(QMTSharingSheetActivityType,
    (1, u64, timestamp)
    (2, text, sessionID)
    (3, text, activityType));

// One finished transfer, on either side.
PROTO_RECORD(QMTSharingFlicketTransferResult,
    (1, u64, timestamp)
    (2, boolean, sender)
    (3, boolean, success)
    (4, u64, bytesPerSec)
    (5, text, model)  // of the other device
    (6, text, bundleID)
    (7, i32, errorCode)
    (8, text, errorDomain)
    (9, boolean, legacy));

// clang-format on
