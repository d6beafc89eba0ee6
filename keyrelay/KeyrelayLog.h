#pragma once

#include "platform/log/Log.h"

inline constexpr Log keyboardLog{"KinvaleKeyboard"};
