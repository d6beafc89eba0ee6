#include "Cardstage/Cards.h"

#include "Cardstage/CuffinSetup/CuffinSetupViewControllerProxy.h"
#include "Cardstage/MessageCompose/MessageComposeViewController.h"
#include "Cardstage/NFCTagReader/NFCTagReaderMainController.h"
#include "Cardstage/PINPair/PINPairMainController.h"
#include "Cardstage/PasswordPicker/PasswordPickerMainController.h"
#include "Cardstage/PlazettaActivation/PlazettaActivationMainController.h"
#include "Cardstage/common/AppDelegate.h"

ui::CardClasses allCards() {
    return ui::CardClasses::joined({
        cardActivationCards(),
        messageComposeCards(),
        passwordPickerCards(),
        pinPairCards(),
        tagReaderCards(),
        watchSetupCards(),
    });
}

void startCardstage() { AppDelegate::run(allCards()); }
