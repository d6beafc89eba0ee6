#pragma once

struct CoreRegistry;

// The workers of the listener, receiver, controller, information, status and logger operations.
void addReceiverRows(CoreRegistry& registry);
