#pragma once

#include "Daemon/core/CoreRegistry.h"

// The row of the companion endpoint that hands each client an SDServiceManager, for its services and streams.
void addCompanionStreamRows(CoreRegistry& registry);
