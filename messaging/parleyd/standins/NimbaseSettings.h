#pragma once

#include "platform/chatterbase/NimbaseNames.h"

// The preferences of "messages in the cloud", and what the rest of the daemon needs to know of it.

inline constexpr std::string_view IMNimbaseSyncingEnabled = "IMNimbaseSyncingEnabled";
inline constexpr std::string_view IMNimbaseStartingEnabledSettingChange = "IMNimbaseStartingEnabledSettingChange";
inline constexpr std::string_view IMNimbaseRequestPriorityRamp = "IMNimbaseRequestPriorityRamp";
inline constexpr std::string_view IMNimbaseLastDeviceActivityDate = "IMNimbaseLastDeviceActivityDate";
inline constexpr std::string_view IMNimbaseCorebrennickLastFullSyncAttemptDate =
    "IMNimbaseCorebrennickLastFullSyncAttemptDate";

inline constexpr std::string_view IMNimbaseDefinesNewDeviceBringUpDomain = "IMNimbaseDefinesNewDeviceBringUpDomain";
inline constexpr std::string_view IMNimbaseDefinesNewDeviceBringUpHasPerformed =
    "IMNimbaseDefinesNewDeviceBringUpHasPerformed";

bool IMAllowMessagesInNimbrel();  // while an account is signed in
bool nimbaseSyncingEnabled();
bool IMIsRunningInAutomation();
void recordMetricIsNimbaseEnabled();
