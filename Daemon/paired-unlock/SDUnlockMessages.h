#pragma once

#include "platform/records/Record.h"

// The messages between a phone (the key side) and its watch (the lock side). Auto-unlock sends some of them too,
// between a watch (key) and a computer (lock), under type numbers of its own. A message does not carry its type: the
// number travels beside its bytes.
enum class SDUnlockMessageType : std::uint16_t {
    reset = 1,
    disable = 2,
    stateRequest = 3,
    stateResponse = 4,

    // From the key side.
    setupSessionCreated = 101,
    setupCreateRecord = 102,
    sessionKeyExchangeRequest = 103,
    sessionAuthToken = 104,
    stashKeyExchangeRequest = 105,
    stashToken = 106,
    longTermKeyResponse = 107,
    startLTKTransfer = 108,
    classALongTermKeyResponse = 109,

    // From the lock side.
    lockStateUpdated = 1001,
    setupRequest = 1002,
    setupCreateSecret = 1003,
    sessionKeyExchangeResponse = 1004,
    sessionConfirmation = 1005,
    stashKeyExchangeResponse = 1006,
    stashConfirmation = 1007,
    longTermKeyRequest = 1008,
    classALongTermKeyRequest = 1009,
};

// Why the sender of an SDUnlockReset gave up.
namespace SDUnlockResetReason {
enum : std::uint32_t {
    requestIncomplete = 1,
    responseWithoutKey = 2,
    authTokenNotMade = 3,
    lostMode = 4,
    offWristWithMotion = 5,
    onWristWithoutMotion = 6,
    offWristWithoutMotion = 7,
    requestWithoutSessionID = 8,
    unexpectedResponse = 9,
    unexpectedAuthToken = 10,
    authTokenMissing = 11,
    authTokenOutOfPosition = 12,
    leftWristWhileWaiting = 13,
};
}

// The bits of SDUnlockSetupSessionCreated::failureReasons.
namespace SDUnlockFailureReason {
enum : std::uint32_t {
    noPasscode = 0x1,
    noWristDetection = 0x2,
    companionKeysNotSyncing = 0x4,
    companionNeedsUnlock = 0x8,
};
}

// clang-format off

// Abandons an exchange.
PROTO_RECORD(SDUnlockReset,
    (1, u32, version)
    (2, u32, sessionID)
    (3, u32, resetReason)
    (4, text, errorString));

// Ends a pairing.
PROTO_RECORD(SDUnlockDisable,
    (1, u32, version)
    (2, text, pairingID));  // auto-unlock only

PROTO_RECORD(SDUnlockStateRequest, (1, u32, version));

PROTO_RECORD(SDUnlockStateResponse,
    (1, u32, version)
    (2, boolean, unlockEnabled)
    (3, boolean, passcodeEnabled));

PROTO_RECORD(SDUnlockLockStateUpdated,
    (1, u32, version)
    (2, boolean, unlocked));

// Has no type number and is never sent.
PROTO_RECORD(SDUnlockInvalidVersion,
    (1, u32, version)
    (2, u32, sessionID)
    (3, u32, messageType)
    (4, u32, receivedVersion)
    (5, u32, expectedVersion));

// Setting up, in the order of the exchange. Each `token` is the next step of the escrow-creation session.

PROTO_RECORD(SDUnlockSetupRequest,
    (1, u32, version)
    (2, u32, sessionID)
    (3, bytes, longTermKey)  // absent when the existing keys are used
    (4, bytes, ltkHash)
    (5, boolean, remoteNeedsLTK));

PROTO_RECORD(SDUnlockSetupSessionCreated,
    (1, u32, version)
    (2, u32, sessionID)
    (3, bytes, token)
    (4, bytes, longTermKey)
    (5, u32, errorCode)
    (6, u32, failureReasons)
    (7, boolean, ltkSyncing)  // the lock side waits instead of failing
    (8, i32, cuffinOldLTKSyncStatus)
    (9, i32, cuffinNewLTKSyncStatus)
    (10, bytes, ltkHash));

PROTO_RECORD(SDUnlockSetupCreateSecret,
    (1, u32, version)
    (2, u32, sessionID)
    (3, bytes, token));

PROTO_RECORD(SDUnlockSetupCreateRecord,
    (1, u32, version)
    (2, u32, sessionID)
    (3, u32, errorCode)
    (4, bytes, token)
    (5, text, pairedDeviceID));  // of the watch's companion phone

// Unlocking. `key` and `authToken` are the steps of the key-store session.

PROTO_RECORD(SDUnlockSessionKeyExchangeRequest,
    (1, u32, version)
    (2, u32, sessionID)
    (3, boolean, usingRecord)  // the escrow record, rather than a token
    (4, bytes, key)
    (5, u32, errorCode));

PROTO_RECORD(SDUnlockSessionKeyExchangeResponse,
    (1, u32, version)
    (2, u32, sessionID)
    (3, bytes, key)
    (4, boolean, keyFailed));

PROTO_RECORD(SDUnlockSessionAuthToken,
    (1, u32, version)
    (2, u32, sessionID)
    (3, bytes, authToken)
    (4, u32, errorCode));

PROTO_RECORD(SDUnlockSessionConfirmation,
    (1, u32, version)
    (2, u32, sessionID)
    (3, boolean, success)
    (4, boolean, supportsACK));  // auto-unlock only: asks for an acknowledgement

// Making a stash bag.

PROTO_RECORD(SDUnlockStashKeyExchangeRequest,
    (1, u32, version)
    (2, u32, sessionID)
    (3, bytes, key));

PROTO_RECORD(SDUnlockStashKeyExchangeResponse,
    (1, u32, version)
    (2, u32, sessionID)
    (3, bytes, key)
    (4, u32, errorCode));

PROTO_RECORD(SDUnlockStashToken,
    (1, u32, version)
    (2, u32, sessionID)
    (3, bytes, stashToken));

PROTO_RECORD(SDUnlockStashConfirmation,
    (1, u32, version)
    (2, u32, sessionID)
    (3, boolean, success));

// Exchanging long-term public keys.

PROTO_RECORD(SDUnlockStartLTKTransfer, (1, u32, version));

PROTO_RECORD(SDUnlockLongTermKeyRequest,
    (1, u32, version)
    (2, text, requestID)
    (3, bytes, longTermKey));

PROTO_RECORD(SDUnlockLongTermKeyResponse,
    (1, u32, version)
    (2, text, requestID)
    (3, bytes, longTermKey)
    (4, boolean, keyFailed));

PROTO_RECORD(SDUnlockClassALongTermKeyRequest,
    (1, u32, version)
    (2, u32, sessionID)
    (3, bytes, longTermKey));

PROTO_RECORD(SDUnlockClassALongTermKeyResponse,
    (1, u32, version)
    (2, u32, sessionID)
    (3, bytes, longTermKey)
    (4, u32, errorCode));

// clang-format on
