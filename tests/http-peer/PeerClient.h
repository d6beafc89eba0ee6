#pragma once

#include "tests/http-peer/PeerOptions.h"

// Sends the requests, prints what becomes of each, and ends the program after the last. On the main queue.
Result<void> startPeerClient(const PeerOptions& options);
