#pragma once

#include "messaging/parleyd/Request.h"

// IMRemoteDaemonProtocol, by topic. Each has its file.
RequestRows forwardingRequests();
RequestRows accountRequests();
RequestRows storeRequests();
RequestRows markRequests();
RequestRows chatRequests();
RequestRows historyRequests();
RequestRows transferRequests();
