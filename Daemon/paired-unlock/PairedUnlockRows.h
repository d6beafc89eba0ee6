#pragma once

struct CoreRegistry;

// Starts this device's end of paired unlock, and has the companion endpoint hand out unlock managers. Needs the key
// store.
void addPairedUnlockRows(CoreRegistry& registry);
