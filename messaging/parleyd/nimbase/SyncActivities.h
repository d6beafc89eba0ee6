#pragma once

#include <vector>

#include "platform/queues/Lifetime.h"

class NimbaseEngine;

// The repeating background work of the cloud sync. The launcher keeps its times, and starts the daemon for it. For the
// main queue.

// The engine outlives the subscriptions.
std::vector<Subscription> registerForNimbaseSyncing(NimbaseEngine& engine);
// Else what an earlier life has registered would start the daemon for nothing.
void unregisterFromNimbaseSyncing();
