#pragma once

#include "platform/log/Log.h"

inline constexpr Log home_log{"home"};
