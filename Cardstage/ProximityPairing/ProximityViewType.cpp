/*
 * Maps battery levels to the kind of page that shows them, and each kind to its identifier in the
 * pagebook.
 */
#include "Cardstage/ProximityPairing/ProximityViewType.h"

#include <cmath>

const char* pageIdentifierOf(ProximityViewType type) {
    // Indexed by the enum's value, so the names must stay in the order of ProximityViewType.
    constexpr const char* identifiers[] = {"",
                                           "Pair",
                                           "StatusCombinedCase",
                                           "StatusCombinedNoCase",
                                           "StatusSplitCase",
                                           "StatusSplitNoCase",
                                           "StatusSingle",
                                           "RepairConnect",
                                           "RepairInstructions",
                                           "StatusMovie"};
    return identifiers[static_cast<std::size_t>(type)];
}

bool budsAreSplit(const BatteryLevels& levels) {
    const double left = levels.left, right = levels.right;
    // Buds at 0.8 and 0.75 share a gauge; 0.8 and 0.6, 0.8 and 0, or 0.8 and -0.8 do not.
    return (left > 0) != (right > 0) || (left != 0) != (right != 0) || std::abs(std::abs(left) - std::abs(right)) > 0.1;
}

ProximityViewType statusViewTypeFor(const BatteryLevels& levels, ProximityViewType current) {
    using enum ProximityViewType;
    if (levels.left == 0 && levels.right == 0) return StatusSingle;
    const bool hasCase = std::abs(levels.ofCase) > 0;
    if (budsAreSplit(levels)) return hasCase ? StatusSplitCase : StatusSplitNoCase;
    if (!hasCase) return StatusCombinedNoCase;
    // Once another page has been shown, `current` is neither of these two, so the film does not
    // come back.
    return current == None || current == StatusMovie ? StatusMovie : StatusCombinedCase;
}
