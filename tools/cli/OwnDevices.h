#pragma once

#include "platform/ether/DeviceInfo.h"
#include "platform/values/Result.h"

// The user's other devices, or only those with that name or identifier. Where this device cannot reach any over
// Bluetooth as things are, an error whose text says why, as a whole sentence.
Result<std::vector<ether::DeviceInfo>> ownDevicesOverBluetooth(const std::optional<std::string>& nameOrID = {});
