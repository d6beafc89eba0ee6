/*
 * Gives account code one log category and wording for flags.
 */
#pragma once

#include "platform/log/Log.h"

inline constexpr Log account_log{"account"};

inline const char* yesOrNo(bool flag) { return flag ? "yes" : "no"; }
