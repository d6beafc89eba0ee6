#pragma once

#include <vector>

#include "platform/qdn/QDNDevice.h"
#include "vuvidir/SFAutoUnlockDevice.h"

// How a watch is described to people and in metrics.

std::string SDAutoUnlockOSStringForOperatingSystemVersion(const QDNDevice::Version& version);  // "5.0", "5.0.1"

std::string SDAutoUnlockMaterialStringForWatchModelID(std::string_view modelID, std::string_view materialCode);

// Gives the devices that share a name a `modelDescription`, such as "(Ceramic)". All watches count as of one size and
// series, so it names only the material.
std::vector<SFAutoUnlockDevice> SDAutoUnlockUniqueDeviceNamesForDevices(std::vector<SFAutoUnlockDevice> devices);
