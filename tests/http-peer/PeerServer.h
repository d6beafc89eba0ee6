#pragma once

#include "tests/http-peer/PeerOptions.h"

// Serves on the loopback interface until the program is ended, and prints "port N". On the main queue.
Result<void> startPeerServer(const PeerOptions& options);
