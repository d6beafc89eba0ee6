#pragma once

#include "platform/records/Record.h"

// The messages between a computer (the lock), a watch (the key) and its phone, with the payload of each.
enum SDAutoUnlockMessageType : std::uint32_t {
    SDAutoUnlockMessageTypeDisable = 2,                     // SDUnlockDisable
    SDAutoUnlockMessageTypeAuthSessionRequest = 6,          // SDAutoUnlockAuthSessionRequest
    SDAutoUnlockMessageTypeSessionKeyExchangeRequest = 7,   // SDUnlockSessionKeyExchangeRequest
    SDAutoUnlockMessageTypeSessionKeyExchangeResponse = 8,  // SDUnlockSessionKeyExchangeResponse
    SDAutoUnlockMessageTypeSessionAuthToken = 9,            // SDUnlockSessionAuthToken
    SDAutoUnlockMessageTypeSessionConfirmation = 10,        // SDUnlockSessionConfirmation
    SDAutoUnlockMessageTypeSessionConfirmationACK = 11,     // SDAutoUnlockSessionConfirmationACK
    SDAutoUnlockMessageTypePipeACK = 50,                    // no payload

    SDAutoUnlockMessageTypePairingSetupRequest = 101,         // SDUnlockSetupRequest
    SDAutoUnlockMessageTypePairingSetupSessionCreated = 102,  // SDUnlockSetupSessionCreated
    SDAutoUnlockMessageTypePairingSetupCreateSecret = 103,    // SDUnlockSetupCreateSecret
    SDAutoUnlockMessageTypePairingSetupCreateRecord = 104,    // SDUnlockSetupCreateRecord
    SDAutoUnlockMessageTypePairingKeyDeviceLocked = 105,      // SDAutoUnlockKeyDeviceLocked

    SDAutoUnlockMessageTypeLTKRequest = 201,   // SDAutoUnlockLTKRequest
    SDAutoUnlockMessageTypeLTKResponse = 202,  // SDAutoUnlockLTKResponse

    SDAutoUnlockMessageTypeZPLKInfo = 301,             // SDAutoUnlockZPLKInfo
    SDAutoUnlockMessageTypeWatchInfoRequest = 302,     // SDAutoUnlockWatchInfoRequest
    SDAutoUnlockMessageTypeWatchInfo = 303,            // SDAutoUnlockWatchInfo
    SDAutoUnlockMessageTypeProxyRequest = 304,         // the lock's opening envelope, as the phone rewrote it
    SDAutoUnlockMessageTypeProxyMessage = 305,         // a whole plain envelope
    SDAutoUnlockMessageTypeProxyComplete = 306,        // no payload
    SDAutoUnlockMessageTypeProxyTrigger = 307,         // SDAutoUnlockProxyTrigger on BLE, none on the pipe
    SDAutoUnlockMessageTypeDeviceFirstUnlocked = 308,  // SDAutoUnlockDeviceFirstUnlocked
    SDAutoUnlockMessageTypeDecryptionFailed = 309,     // SDAutoUnlockDecryptionFailed

    SDAutoUnlockMessageTypeStartAdvertising = 401,  // SDAutoUnlockStartAdvertising
};

// clang-format off

// The envelope around every message. A plain one uses fields 1 to 8. An encrypted one has the version and fields 9
// to 11, and holds a whole plain one; receivers tell it by `encryptedPayload`, never by the version.
PROTO_RECORD(SDAutoUnlockSessionWrapper,
    (1, u32, version)
    (2, bytes, sessionID)
    (3, bytes, payload)
    (4, u32, messageType)  // absent on device messaging, which carries the type itself
    (5, bytes, senderID)  // on the lock's opening message only
    (6, boolean, useProxy)  // likewise, and only when true
    (7, u32, zplkCacheID)  // added by a relaying phone: which link information of the watch it holds
    (8, u32, vkxSessionID)  // likewise: the key-store session of the watch's cached first step
    (9, bytes, encryptedPayload)
    (10, bytes, authTag)
    (11, bytes, nonce));

// What a watch tells its phone about itself.
PROTO_RECORD(SDAutoUnlockWatchInfo,
    (1, u32, version)
    (2, boolean, unlocked)
    (3, boolean, onWrist)
    (4, bytes, zplkInfo)  // an encoded SDAutoUnlockZPLKInfoCache
    (5, boolean, unlockEnabled)
    (6, bytes, cachedKeyExchangeData)  // a property list: the prepared first step for each lock
    (7, boolean, usingAlwaysDirect)
    (8, boolean, wristDetectDisabled));

PROTO_RECORD(SDAutoUnlockSessionConfirmationACK,
    (1, u32, version)
    (2, boolean, success));

PROTO_RECORD(SDAutoUnlockDecryptionFailed,
    (1, u32, version)
    (2, u32, errorCode));

PROTO_RECORD(SDAutoUnlockAuthSessionRequest, (1, u32, version));

PROTO_RECORD(SDAutoUnlockProxyTrigger, (1, u32, version));

PROTO_RECORD(SDAutoUnlockKeyDeviceLocked, (1, u32, version));

PROTO_RECORD(SDAutoUnlockWatchInfoRequest, (1, u32, version));

PROTO_RECORD(SDAutoUnlockDeviceFirstUnlocked, (1, u32, version));

// Sent with version 2: a key that needs the newer ranging ignores any other.
PROTO_RECORD(SDAutoUnlockStartAdvertising, (1, u32, version));

// From a watch to its phone: here is my long-term key, send me those of the computers.
PROTO_RECORD(SDAutoUnlockLTKRequest,
    (1, u32, version)  // 1 asks for bare keys
    (2, text, localID)
    (3, bytes, ltk)
    (4, bytes, ltkID)
    (5, boolean, checkViewState)  // asks how the phone's keychain sync stands
    (6, text, remoteDeviceID)  // restricts the answer to this computer
    (7, boolean, needsLTK)  // the watch lacks that computer's key
    (8, boolean, remoteNeedsLTK));  // that computer lacks the watch's

PROTO_RECORD(SDAutoUnlockLTKResponse,
    (1, u32, version)
    (2, bytes, ltkData)  // a property list: the keys by device; absent before the phone's first unlock
    (3, boolean, viewState)  // the phone's keychain syncs these keys
    (4, boolean, needsUnlock)
    (5, boolean, currentlySyncing));

// Opens an attempt, from either side.
PROTO_RECORD(SDAutoUnlockZPLKInfo,
    (1, u32, version)
    (2, bytes, zplkInfo)  // an encoded SDAutoUnlockWiFiZPLKInfo
    (3, boolean, useToken)  // in place of the escrow record
    (4, bytes, keyData)  // from the key: its first step
    (5, u32, errorCode)  // from the key: why it cannot go on
    (6, boolean, authPrompt)  // from the lock: the user must approve
    (7, boolean, supportsConfirmationACK));  // from the key

// A device's parameters for the peer-to-peer link.
PROTO_RECORD(SDAutoUnlockWiFiZPLKInfo,
    (1, bytes, macAddress)
    (2, u32, discoveryMetric)
    (3, u32, masterChannel)
    (4, u32, preferredChannel)
    (5, u32, channelFlags)
    (6, bytes, extraInfoData));

PROTO_RECORD(SDAutoUnlockZPLKInfoCache,
    (1, u32, version)
    (2, u32, cacheID)  // never 0, which means "no cache"
    (3, bytes, infoData));  // an encoded SDAutoUnlockWiFiZPLKInfo

// The prepared first steps of a key for one lock. Each is an encoded SDUnlockSessionKeyExchangeRequest.
PROTO_RECORD(SDAutoUnlockKeyDataCache,
    (1, u32, version)
    (2, bytes, escrowFirstStep)
    (3, bytes, tokenFirstStep)
    (4, u32, escrowSessionID)
    (5, u32, tokenSessionID));

// The values of keychain items.

PROTO_RECORD(SDAutoUnlockLTKInfo,
    (1, u32, version)
    (2, bytes, ltk)
    (3, bytes, ltkID)  // the UUID of the key bag that has made it
    (4, boolean, signout));

PROTO_RECORD(SDAutoUnlockEscrowSecretInfo,
    (1, bytes, secret)
    (2, text, pairingID));

// clang-format on
