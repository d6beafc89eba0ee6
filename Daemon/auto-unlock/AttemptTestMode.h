#pragma once

#include "platform/values/Value.h"

// The preferences that replace an attempt by a faked one, on every build. Read at each call, on any queue. A value of
// the wrong kind counts as missing.

inline constexpr std::string_view SFAutoUnlockManagerAutoUnlockTestModeDefault = "AUTestMode";
inline constexpr std::string_view SFAutoUnlockManagerAutoUnlockAuthorizationTestModeDefault = "AUAuthorizationTestMode";
inline constexpr std::string_view SFAutoUnlockManagerAutoUnlockTestModeDuration = "AUTestModeDuration";
inline constexpr std::string_view SFAutoUnlockManagerAutoUnlockTestModeShouldFail = "AUTestModeShouldFail";
inline constexpr std::string_view SFAutoUnlockManagerAutoUnlockTestModeFailureString = "AUTestModeFailureString";
inline constexpr std::string_view SFAutoUnlockManagerAutoUnlockTestModePassword = "ZJYokmHaydFpwpnuzo";
// For each user ID a dictionary with the keys above, but for that of authorizations. The plain preference wins.
inline constexpr std::string_view SFAutoUnlockManagerAutoUnlockTestModeDictionary = "AUTestModeDictionary";

Dictionary SDAutoUnlockTestModeDictionaryForUID(unsigned userID);

bool SDAutoUnlockTestModeEnabled();
bool SDAutoUnlockAuthorizationTestModeEnabled();
bool SDAutoUnlockTestModeShouldFail();
std::optional<double> SDAutoUnlockTestModeDuration();  // seconds
std::optional<std::string> SDAutoUnlockTestModeFailureString();
std::optional<std::string> SDAutoUnlockTestModePasscode();
