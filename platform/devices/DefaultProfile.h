#pragma once

#include "platform/values/Files.h"

// Sets what a new device needs to beam over an ordinary network. The user's own device also receives into the user's
// Downloads folder.
Result<void> applyDefaultProfile(const Path& folder);
