#pragma once

struct CoreRegistry;

// Starts the receive manager on a device that can beam. It needs the workers of the listener and receiver operations.
void addReceiveManagerRows(CoreRegistry& registry);
