#pragma once

#include "platform/log/Log.h"

inline constexpr Log proximityLog{"SDProximityPairingAgent"};

// The proximity pairing agent's copy of its switches. A threshold is in dBm; 0 means the proximity table's.
struct ProximityPreferences {
    bool enabled = false, phoneOnly = false, scanAlways = false;
    bool autoPairEnabled = false, autoStatusEnabled = false, autoStatusUnpaired = false;
    int autoPairRSSI = 0, autoStatusRSSI = 0;
    int exitRSSI = 0;  // decides nothing
    bool fastScanAlways = false, fastScanPair = false, fastScanStatusMine = false, fastScanStatusOthers = false;

    void read();
};
