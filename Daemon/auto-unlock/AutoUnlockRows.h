#pragma once

#include "Daemon/core/CoreRegistry.h"

// The session manager, which starts the keys that it stands on.
void addAutoUnlockRows(CoreRegistry& registry);
