#pragma once

#include "Daemon/core/CoreRegistry.h"

// Starts the transport, the key-store manager and the link manager where no session manager does.
void addAutoUnlockKeysRows(CoreRegistry& registry);
