#pragma once

#include "Daemon/core/CoreRegistry.h"

// Hand-over: its keys, the advertiser, the scanner and the payload manager. A device has all four or none.
void addKinhopRows(CoreRegistry& registry);
