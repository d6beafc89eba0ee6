#include "Cardstage/Cards.h"

#include "Cardstage/PINPair/PINPairMainController.h"
#include "Cardstage/common/AppDelegate.h"

ui::CardClasses allCards() {
    return ui::CardClasses::joined({
        pinPairCards(),
    });
}

void startCardstage() { AppDelegate::run(allCards()); }
