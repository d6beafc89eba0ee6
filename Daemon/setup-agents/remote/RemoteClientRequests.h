#pragma once

#include "Daemon/core/CoreRegistry.h"

// SFRemoteInteractionRequests, SFAutoFillHelperRequests and SFRemoteTriggerRequests.
void addRemoteClientRequestRows(CoreRegistry& registry);
