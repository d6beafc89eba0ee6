/*
 * Defines constant log handles, each made from a short name; being inline, they can be included
 * anywhere and stay one object each.
 */
#pragma once

#include "platform/log/Log.h"

// The log handles of the sharing features.
inline constexpr Log asset_log{"asset"};
inline constexpr Log auto_unlock_log{"auto_unlock"};
inline constexpr Log browser_log{"browser"};
inline constexpr Log charging_log{"charging"};
inline constexpr Log daemon_log{"daemon"};
inline constexpr Log flicket_log{"flicket"};
inline constexpr Log framework_log{"framework"};
inline constexpr Log kinhop_log{"kinhop"};
inline constexpr Log paired_unlock_log{"paired_unlock"};
inline constexpr Log r509_log{"r509"};
inline constexpr Log remote_log{"remote"};
inline constexpr Log tethering_log{"tethering"};
