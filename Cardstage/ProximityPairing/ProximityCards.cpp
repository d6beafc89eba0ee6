/*
 * Ties each card's class to the name under which it is raised, so the names here and those that
 * callers use must agree.
 */
#include "Cardstage/ProximityPairing/ProximityCards.h"

#include "Cardstage/ProximityPairing/ProximityPairingViewControllerProxy.h"
#include "Cardstage/ProximityPairing/ProximityStatusViewControllerProxy.h"

ui::CardClasses proximityCards() {
    return {ui::CardClasses::row<ProximityPairingViewControllerProxy>("ProximityPairingViewControllerProxy"),
            ui::CardClasses::row<ProximityStatusViewControllerProxy>("ProximityStatusViewControllerProxy")};
}
