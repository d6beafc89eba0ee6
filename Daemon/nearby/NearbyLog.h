#pragma once

#include "platform/log/Log.h"

inline constexpr Log gLogCategory_SDNearbyAgent{"SDNearbyAgent"};
