#pragma once

#include "Daemon/core/CoreRegistry.h"

// The requests of SFDiscoveryRequests and SFContactRequests.
void addDiscoveryRows(CoreRegistry& registry);
