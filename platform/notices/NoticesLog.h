#pragma once

#include "platform/log/Log.h"

inline constexpr Log notices_log{"notices"};
