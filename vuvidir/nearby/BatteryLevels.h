#pragma once

#include "vuvidir/nearby/SFDevice.h"

// The charge of an accessory's batteries, as its cards are told it: a fraction of the full charge, which is negative
// while the battery does not charge, and 0 without a reading. A single battery counts as the case's.
struct BatteryLevels {
    static BatteryLevels of(const SFDevice& device);

    double left = 0, right = 0, ofCase = 0;

    static void fields(auto& levels, auto field) {
        field("batteryLevelLeft", levels.left);
        field("batteryLevelRight", levels.right);
        field("batteryLevelCase", levels.ofCase);
    }
};
