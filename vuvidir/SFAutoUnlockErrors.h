#pragma once

#include "platform/values/Error.h"
#include "vuvidir/Errors.h"

// The codes of SFAutoUnlockErrorDomain. They also travel between computer and watch, so an error may carry any other.
namespace autoUnlockCode {
enum Code : std::int64_t {
    keyStoreFailed = 101,
    deviceLocked = 102,
    requestFailed = 103,
    notPermitted = 111,
    noPasscode = 112,
    linkFailed = 114,
    noEnabledWatch = 117,
    cancelled = 118,
    watchNotReady = 119,
    wifiOff = 120,
    viewNotSyncing = 121,
    bluetoothOff = 123,
    wifiAndBluetoothOff = 124,
    watchLacksKey = 125,
    watchTooOld = 126,
    attemptLimit = 127,
    peerExpired = 128,
    watchHasOldKey = 129,
    outOfRange = 130,
    watchNotFound = 131,
    proxiedWatchNotFound = 132,
    notEnabledAfterPairing = 133,
    notCloudPaired = 134,
    watchLockedOnWrist = 135,
    confirmationFailed = 136,
    noRangingResults = 137,
    noRangingPeer = 138,
    rangingTimedOut = 139,
    triggerFailed = 141,
    triggerTimedOut = 142,
    proxyFailed = 143,
    proxiedWatchOffWrist = 144,
    lidClosed = 145,
    internetSharing = 146,
    noRemoteKey = 148,
    watchNotSignedIn = 150,
    setupRequestNotSent = 151,
    createSecretNotSent = 152,
    noSetupResponse = 153,
    noTokenResponse = 154,
    noSetupToken = 155,
    noCompanion = 156,
    watchOffWrist = 158,
    watchLockedOffWrist = 159,
    noStepData = 160,
    lockFirstStepFailed = 162,
    keyStepFailed = 163,
    lockFinalStepFailed = 164,
    keyTokenNotMade = 165,
    keyTokenNotStored = 166,
    lockTokenNotMade = 167,
    lockTokenNotStored = 168,
    secretNotMade = 169,
    secretNotStored = 170,
    recordNotMade = 171,
    watchTooNew = 173,
    wrongPasscode = 174,
    keyNeverSynced = 176,
    companionLocked = 177,
    computerNotSignedIn = 178,
    authorizationDenied = 179,
    authorizationNotPosted = 180,
    testMode = 182,
    promptsDisabled = 184,
    noAuthorizationToken = 185,
    notConnected = 186,
    encryptionFailed = 189,
    noSessionKey = 191,
    linkNotStarted = 192,
    remoteKeyDiffers = 193,
    noLocalDeviceID = 194,
    notFirstUnlocked = 195,
    noKeysFromCompanion = 196,
    noAnswerFromComputer = 197,
    unknownSender = 198,
    watchWiFiOff = 199,
};
}  // namespace autoUnlockCode

// In the user info of an error that is meant for the user.
inline constexpr std::string_view SFAutoUnlockManagerErrorTitleKey = "SFAutoUnlockManagerErrorTitle";
inline constexpr std::string_view SFAutoUnlockManagerErrorBodyKey = "SFAutoUnlockManagerErrorBody";
// A boolean: the lock screen is to show the error.
inline constexpr std::string_view SDAutoUnlockShowScreenLockErrorKey = "SDAutoUnlockShowScreenLockError";

inline Error autoUnlockError(std::int64_t code, std::string text = {}, Dictionary userInfo = {}) {
    return {std::string(SFAutoUnlockErrorDomain), code, std::move(text), std::move(userInfo)};
}
