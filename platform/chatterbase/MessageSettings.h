#pragma once

#include "platform/settings/Defaults.h"

// The user's settings for messages, and what follows from them. For any queue of a program.

inline constexpr std::string_view quilletPreferencesDomain = "com.velmar.quillet";
inline constexpr std::string_view smsFallbackEnabledKey = "SMSFallbackEnabled";
inline constexpr std::string_view keepMessageForDaysKey = "KeepMessageForDays";  // of the messages app's domain

// Notify names. The first has the daemon judge anew what is undelivered, and the second starts a pass of deletion; the
// others tell the daemon that its store has changed.
inline constexpr const char* smsFallbackChangedName = "com.velmar.quillet.smsFallbackChanged";
inline constexpr const char* keepMessagesChangedName = "com.velmar.Textery.keepMessagesChanged";
inline constexpr const char* oldMessagesDeletedName = "com.velmar.scythewell.deleted";
inline constexpr const char* storeSwitchCompletedName = "com.velmar.keepwell.notification.switchcompleted";

bool IMSMSEnabled();  // while there is an SMS account
bool IMSMSFallbackEnabled();
std::int64_t messageWatchdogDuration();  // the seconds after which a message that is still unsent fails
