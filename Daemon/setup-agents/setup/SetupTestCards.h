#pragma once

#include "Daemon/core/CoreRegistry.h"

// The diagnostic words that raise each of the setup agent's cards for a device that is not there.
void addSetupTestWords(CoreRegistry& registry);
