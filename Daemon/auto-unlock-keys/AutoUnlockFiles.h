#pragma once

#include "platform/values/Files.h"
#include "platform/values/Value.h"

Path autoUnlockFolderPath();  // made if need be, and answered in any case

// A property list that the daemon stands on; empty if it is missing or damaged. If it cannot be read the daemon ends,
// and is started again.
Dictionary readAtStart(const Path& path, std::string_view failureFormat);
