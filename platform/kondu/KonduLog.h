/*
 * One inline constant, so the sources that include it share it.
 */
#pragma once

#include "platform/log/Log.h"

inline constexpr Log kondu_log{"kondu"};
