#pragma once

#include "vuvidir/nearby/BatteryLevels.h"

// The page that an accessory's card shows.
enum class ProximityViewType : std::int32_t {
    None,
    Pairing,
    StatusCombinedCase,
    StatusCombinedNoCase,
    StatusSplitCase,
    StatusSplitNoCase,
    StatusSingle,
    RepairConnect,
    RepairInstructions,
    StatusMovie,
};

const char* pageIdentifierOf(ProximityViewType type);

// Whether the two buds differ enough for a gauge each.
bool budsAreSplit(const BatteryLevels& levels);
// The page with the film is only ever the card's first.
ProximityViewType statusViewTypeFor(const BatteryLevels& levels, ProximityViewType current);
