#pragma once

#include "platform/values/Descriptor.h"
#include "platform/values/Result.h"

// The kernel keeps the path below the folder (POSIX 18) and follows no symbolic link in it (POSIX 62).
Result<Descriptor> openBeneath(const Descriptor& folder, const std::string& path, int flags, unsigned mode = 0);
