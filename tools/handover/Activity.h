#pragma once

#include "tools/cli/OwnDevices.h"

// What the commands agree on. An activity's payload is its text.

Error activityReplacedError();                // the answer to a request for other bytes
bool isActivityReplaced(const Error& error);  // or its device may no longer hand over

// As ownDevicesOverBluetooth, and refused too where hand-over is switched off.
Result<std::vector<ether::DeviceInfo>> devicesForHandover(const std::optional<std::string>& nameOrID = {});

void failWithoutService(const Error& error);  // for a client's error handler
