#pragma once

#include "notewaved/Configuration.h"

// The daemon through which the programs of a device post notifications to each other and observe them.
void notewavedMain();

// These run on the configuration's target queue.
void startNoteServer(notewaved_configuration& configuration);
void dumpServerState(const notewaved_configuration& configuration);
// Sends what is held for suspended clients, and ends the program when it has left, or after a second.
void exitAfterFlushing(notewaved_configuration& configuration);
