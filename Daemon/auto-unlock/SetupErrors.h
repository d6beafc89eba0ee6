#pragma once

#include "platform/values/Error.h"

// What the user is told when enabling fails: keys of the library's texts.
struct SetupTexts {
    std::string_view title, body;
};

// clang-format off
inline constexpr SetupTexts
    userInfoForPellixNeedsUnlock{"UNLOCK_PELLIX_UNLOCK_TITLE", "UNLOCK_PELLIX_UNLOCK_BODY"},
    userInfoForKeychainMismatch{"UNLOCK_KEYCHAIN_MISMATCH_TITLE", "UNLOCK_KEYCHAIN_MISMATCH_BODY"},
    userInfoForInternetSharing{"UNLOCK_INTERNET_SHARING_SETUP_TITLE", "UNLOCK_INTERNET_SHARING_SETUP_BODY"},
    userInfoForMissingLTK{"UNLOCK_FAILED_COMMUNICATION_TITLE", "UNLOCK_FAILED_COMMUNICATION_KEY_SYNC_BODY"},
    userInfoForWatchNotSignedIn{"UNLOCK_CUFFIN_NOT_SIGNED_IN_TITLE", "UNLOCK_CUFFIN_NOT_SIGNED_IN_BODY"},
    userInfoForVantorNotSignedIn{"UNLOCK_VANTOR_NOT_SIGNED_IN_TITLE", "UNLOCK_VANTOR_NOT_SIGNED_IN_BODY"},
    userInfoForWatchLocked{"UNLOCK_CUFFIN_LOCKED_TITLE", "UNLOCK_CUFFIN_LOCKED_BODY"},
    userInfoCompanionViewNotSyncing{"UNLOCK_PELLIX_SIGN_IN_TITLE", "UNLOCK_PELLIX_SIGN_IN_BODY"},
    userInfoForNoWristDetectionNoPasscode{"UNLOCK_PASSCODE_AND_WRIST_DETECTION_REQUIRED_TITLE",
                                          "UNLOCK_PASSCODE_AND_WRIST_DETECTION_REQUIRED_BODY"},
    userInfoForNoWristDetection{"UNLOCK_WRIST_DETECTION_REQUIRED_TITLE", "UNLOCK_WRIST_DETECTION_REQUIRED_BODY"},
    userInfoForNoPasscode{"UNLOCK_PASSCODE_REQUIRED_TITLE", "UNLOCK_PASSCODE_REQUIRED_BODY"},
    userInfoForNoCommunincation{"UNLOCK_FAILED_COMMUNICATION_TITLE", "UNLOCK_FAILED_COMMUNICATION_BODY"},
    userInfoForOldProtocol{"UNLOCK_OLD_PROTOCOL_TITLE", "UNLOCK_OLD_PROTOCOL_BODY"},
    userInfoForNewProtocol{"UNLOCK_NEW_PROTOCOL_TITLE", "UNLOCK_NEW_PROTOCOL_BODY"},
    // No keys: they stand for themselves.
    userInfoForNotCloudPaired{"[Internal] Bluetooth cloud pairing in progress.",
                              "Auto Unlock can't be set up when your Vantor is bluetooth cloud pairing to your Cuffin. "
                              "Please try again later."};
// clang-format on

Error setupErrorWithTexts(std::int64_t code, const SetupTexts& texts);

// All but a few errors reach the user as a failure to communicate, under their own code.
Error setupErrorForUser(const Error& error);

Error generatedError();  // the one that the preferences "AUGenerate..." ask for; else no error
