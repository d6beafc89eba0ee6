#pragma once

#include "messaging/parleyd/Request.h"

class NimbaseEngine;

// The requests by which diagnostic tools drive the cloud sync, purging and backups. Any listener may make them. The
// engine outlives the rows.
RequestRows syncRequests(NimbaseEngine& engine);

// These are requests too.
void uploadDailyAnalyticstoNimbase();
void broadcastNimbaseStateAfterFetchingAccountStatus(NimbaseEngine& engine);

bool IMIsRunningInAutomation();
