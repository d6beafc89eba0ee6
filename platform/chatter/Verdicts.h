#pragma once

#include "platform/chatter/IMItem.h"
#include "platform/values/Result.h"

class Chatterhub;

// Carry out what Postwright has decided: the entries of its reply, by GUID. A message may have changed since it was
// judged, so each is looked at again inside the transaction. For the main queue.

Result<bool> applyRoutes(Chatterhub& hub, const Dictionary& entries, SendError cause);  // whether any was taken
Result<void> applyPendingRoutes(Chatterhub& hub, const Dictionary& entries);
Result<void> applyWatchdog(Chatterhub& hub, const Dictionary& entries);
Result<void> applyExpiry(Chatterhub& hub, const Dictionary& entries);
