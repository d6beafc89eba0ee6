#pragma once

#include "Daemon/core/CoreRegistry.h"

// The nearby agent, and the requests of its clients.
void addNearbyRows(CoreRegistry& registry);
