/*
 * Gives the app sources one shared log, named "apps".
 */
#pragma once

#include "platform/log/Log.h"

inline constexpr Log apps_log{"apps"};
