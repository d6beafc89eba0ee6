#pragma once

#include "Daemon/core/CoreRegistry.h"

// The account agent, and through it what the monitor, the client service and beaming ask about accounts. A client's
// requestWithInfo is answered with the agent's text under "result".
void addAccountAgentRows(CoreRegistry& registry);
