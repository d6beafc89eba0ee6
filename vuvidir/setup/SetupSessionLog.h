#pragma once

#include "platform/log/Log.h"

inline constexpr Log setupSessionLog{"setup_session"};
