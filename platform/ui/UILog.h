/*
 * Defines the log that the UI code shares.
 */
#pragma once

#include "platform/log/Log.h"

inline constexpr Log ui_log{"ui"};
