#include "Cardstage/Cards.h"

#include "Cardstage/PINPair/PINPairMainController.h"
#include "Cardstage/PasswordPicker/PasswordPickerMainController.h"
#include "Cardstage/common/AppDelegate.h"

ui::CardClasses allCards() {
    return ui::CardClasses::joined({
        passwordPickerCards(),
        pinPairCards(),
    });
}

void startCardstage() { AppDelegate::run(allCards()); }
