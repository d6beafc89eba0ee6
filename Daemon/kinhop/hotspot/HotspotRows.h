#pragma once

#include "Daemon/core/CoreRegistry.h"

// The running half of Wi-Fi, the hotspot browser, and its object on the companion endpoint.
void addHotspotRows(CoreRegistry& registry);
