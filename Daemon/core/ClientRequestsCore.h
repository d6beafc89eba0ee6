#pragma once

#include "Daemon/core/CoreRegistry.h"

// The rows of SFCoreRequests: assertions and diagnostics.
void addCoreRequestRows(CoreRegistry& registry);
