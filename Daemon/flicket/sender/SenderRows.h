#pragma once

struct CoreRegistry;

// The sender operation, and the probe through which the peer browser learns who a receiver is.
void addSenderRows(CoreRegistry& registry);
