#pragma once

#include "Daemon/core/CoreRegistry.h"

// The remote keyboard and auto-fill: their agents, requests, assertion and diagnostic words. They need the nearby rows.
void addRemoteAgentRows(CoreRegistry& registry);
