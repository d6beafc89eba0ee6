#pragma once

#include "platform/log/Log.h"

inline constexpr Log autoFillLog{"SDAutoFillAgent"};
