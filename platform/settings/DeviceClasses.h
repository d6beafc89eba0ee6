#pragma once

#include "platform/settings/Facts.h"

// What a device is given when it is new. These work off the queues.

inline constexpr std::string_view firstRunSetupDomain = "com.velmar.usher";  // its "SetupDone" is set on a tablet

// Sets `class` and the other facts that a device of that class has. Refuses an unknown class.
Result<void> applyDeviceClass(const Device& device, std::string_view name);

// Draws those of `device-id`, `bluetooth-id` and `bluetooth-address` that the device lacks.
Result<void> drawDeviceIdentifiers(Device& device);
