#pragma once

#include "Daemon/core/CoreRegistry.h"

// In the daemon's defaults: the stored discoverable mode has been reset, which happens once in a device's life.
inline constexpr std::string_view oneTimeFlicketResetKey = "OneTimeFlicketReset";

// conveyd's start function: sets up its signals, and starts the daemon with the rows of these features.
void startConveyd(const std::vector<AddRows>& features);
