/*
 * Numbers the ways in which a card can end, by the user's hand or by an event elsewhere.
 */
#pragma once

#include <cstdint>

// Why a card ended. Usage records hold these numbers.
enum CSGDismissReason : std::int32_t {
    CSGDismissReasonNone = 0,
    CSGDismissReasonTapOutside = 1,
    // 2 and 3 are left out, as are 15 and 20 below. Since records hold the numbers, each value
    // must keep its meaning, and a new reason needs its own explicit number.
    CSGDismissReasonHomeButton = 4,
    CSGDismissReasonUserClosed = 5,
    CSGDismissReasonLidClosed = 6,
    CSGDismissReasonDeviceLost = 7,
    CSGDismissReasonFinished = 8,
    CSGDismissReasonActivated = 9,
    CSGDismissReasonUnlockRequired = 10,
    CSGDismissReasonExternalRequest = 11,
    CSGDismissReasonOpenWiFiSettings = 12,
    CSGDismissReasonOpenAccountSettings = 13,
    CSGDismissReasonShareSettingsClosed = 14,
    CSGDismissReasonSetupStartedElsewhere = 16,
    CSGDismissReasonPeerStopped = 17,
    CSGDismissReasonOpenPasscodeSettings = 18,
    CSGDismissReasonSwipedAway = 19,
    CSGDismissReasonDisappeared = 21,
    CSGDismissReasonPasswordNotNeeded = 22,
    CSGDismissReasonLearnMore = 23,
};
