/*
 * Gives the Wi-Fi code one shared log channel named "wifi".
 */
#pragma once

#include "platform/log/Log.h"

inline constexpr Log wifi_log{"wifi"};
