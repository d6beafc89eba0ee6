#pragma once

#include "Daemon/core/CoreRegistry.h"

// Needs the rows of the nearby agent.
void addSetupAgentRows(CoreRegistry& registry);
