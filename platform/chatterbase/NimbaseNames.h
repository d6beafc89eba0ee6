#pragma once

#include <string_view>

// What "messages in the cloud" shares with programs and plug-ins outside the daemon.

inline constexpr std::string_view IMNimbaseDefinesDomain = "IMNimbaseDefinesDomain";
inline constexpr std::string_view IMNimbaseEligibleToToggleQocSwitch = "IMNimbaseEligibleToToggleQocSwitch";

// Notify names.
inline constexpr const char* IMNimbaseLogDailyMetricsNotification = "IMNimbaseLogDailyMetricsNotification";
inline constexpr const char* IMNimbaseKickOffDailySyncNotification = "IMNimbaseKickOffDailySyncNotification";

// Distributed notifications.
inline constexpr const char* IMNimbaseNimbrelLoggedIntoDXA2AccountNotification =
    "IMNimbaseNimbrelLoggedIntoDXA2AccountNotification";
inline constexpr const char* IMNimbaseNimbrelLoggedIntoNonDXA2AccountNotification =
    "IMNimbaseNimbrelLoggedIntoNonDXA2AccountNotification";
