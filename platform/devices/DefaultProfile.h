#pragma once

#include "platform/queues/Device.h"

// Sets what a new device needs to beam over an ordinary network. The user's own device also receives into the user's
// Downloads folder.
Result<void> applyDefaultProfile(const Device& device);
