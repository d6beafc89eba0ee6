#pragma once

#include "platform/records/Record.h"

// clang-format off

// The end of a pairing. The exchange times are milliseconds, the interval and the timeouts seconds.
PROTO_RECORD(QMTSharingAutoUnlockSetup,
    (1, u64, timestamp)
    (2, text, keyDeviceModel)
    (3, text, companionDeviceModel)
    (4, u32, keyRequestExchangeTime)
    (5, u32, tokenExchangeTime)
    (6, boolean, keyDeviceLocked)
    (7, boolean, setupSucceeded)
    (8, u32, errorType)
    (9, text, errorDomain)
    (10, u32, errorCode)
    (11, u32, flags)
    (12, boolean, cuffinExistedInUnlockList)
    (13, u64, timeIntervalSinceLastCuffin)
    (14, boolean, upsell)
    (15, u32, responseTimeout)
    (16, boolean, responseTimeoutFromServer)
    (17, u32, messageTimeout)
    (18, boolean, messageTimeoutFromServer)
    (19, boolean, setupRetry)
    (20, i32, vantorOldLTKSyncStatus)
    (21, i32, vantorNewLTKSyncStatus)
    (22, i32, cuffinOldLTKSyncStatus)
    (23, i32, cuffinNewLTKSyncStatus)
    (24, text, cuffinBuildVersion)
    (25, text, wrivosVersion)
    (26, boolean, receivedSetupACK)
    (27, boolean, receivedTokenACK));

// The end of an unlock attempt. Times are milliseconds, intervals seconds, the distance centimetres.
PROTO_RECORD(QMTSharingAutoUnlockAttempt,
    (1, u64, timestamp)
    (2, text, keyDeviceModel)
    (3, text, proxyDeviceModel)
    (4, boolean, usingProxy)
    (5, u32, bleKeyDiscoveryTime)
    (6, u32, bleProxyDiscoveryTime)
    (7, u32, bleZPLKInfoExchangeTime)
    (8, u32, bleKeyRequestExchangeTime)
    (9, u32, bleAuthTokenExchangeTime)
    (10, u32, zplkBringUpTime)
    (11, u32, zplkPeerDiscoveryTime)
    (12, u32, zplkRangingTime)
    (13, u32, bleConfirmationTime)
    (14, u32, totalUnlockTime)
    (15, boolean, unlockSucceeded)
    (16, u32, errorType)
    (17, text, errorDomain)
    (18, u32, errorCode)
    (19, u32, flags)
    (20, u32, distance)
    (21, i32, keyBluetoothRSSI)
    (22, i32, proxyBluetoothRSSI)
    (23, boolean, withinRange)
    (24, u32, bleProxyConnectionTime)
    (25, u32, bleKeyConnectionTime)
    (26, boolean, usingTool)
    (27, u32, cancelTime)
    (28, boolean, clamshellClosed)
    (29, u32, bluetoothConnectedDevices)
    (30, i32, timeIntervalSinceLastWake)
    (31, i32, lastSleepType)
    (32, boolean, externalDisplay)
    (33, u32, displayWaitTime)
    (34, u32, clamshellWaitTime)
    (35, i64, timeIntervalSinceLastQuietWake)
    (36, i32, cancelReason)
    (37, u32, attemptType)
    (38, text, cuffinBuildVersion)
    (39, text, wrivosVersion));

// clang-format on
