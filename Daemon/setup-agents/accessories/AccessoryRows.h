#pragma once

#include "Daemon/core/CoreRegistry.h"

// Headphones, the payment card, and the pictures of both. Needs the rows of the nearby agent.
void addAccessoryRows(CoreRegistry& registry);

// The paired watch's lock, wrist and battery; on a watch, its side of that.
void addPairedDeviceRows(CoreRegistry& registry);
