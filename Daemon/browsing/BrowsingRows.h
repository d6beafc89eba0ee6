#pragma once

#include "Daemon/core/CoreRegistry.h"

// Clients' browsers, resolver and ejecter operations, and the server browser's lines of the state dump.
void addBrowsingRows(CoreRegistry& registry);
