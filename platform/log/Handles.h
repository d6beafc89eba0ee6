#pragma once

#include "platform/log/Log.h"

// The log handles that several features share.
inline constexpr Log daemon_log{"daemon"};
inline constexpr Log flicket_log{"flicket"};
inline constexpr Log auto_unlock_log{"auto_unlock"};
