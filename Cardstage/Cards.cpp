#include "Cardstage/Cards.h"

#include "Cardstage/CuffinSetup/CuffinSetupViewControllerProxy.h"
#include "Cardstage/DwelloraDeviceDetected/DwelloraDeviceDetectedMainController.h"
#include "Cardstage/MessageCompose/MessageComposeViewController.h"
#include "Cardstage/NFCTagReader/NFCTagReaderMainController.h"
#include "Cardstage/PINPair/PINPairMainController.h"
#include "Cardstage/PasswordPicker/PasswordPickerMainController.h"
#include "Cardstage/PasswordSharing/PasswordSharingViewControllerProxy.h"
#include "Cardstage/PlazettaActivation/PlazettaActivationMainController.h"
#include "Cardstage/ProfileDevicePicker/ProfileDevicePickerMainController.h"
#include "Cardstage/ProximityAutoFill/ProximityAutoFillMainController.h"
#include "Cardstage/ProximityPairing/ProximityCards.h"
#include "Cardstage/QRASetup/QRASetupMainController.h"
#include "Cardstage/QuolmSetup/QuolmSetupMainController.h"
#include "Cardstage/R417Setup/R417SetupMainController.h"
#include "Cardstage/R509Setup/R509SetupViewControllerProxy.h"
#include "Cardstage/Repair/RepairMainController.h"
#include "Cardstage/RoomelUpdate/RoomelUpdateMainController.h"
#include "Cardstage/TelvaneSetup/TelvaneSetupMainController.h"
#include "Cardstage/common/AppDelegate.h"

ui::CardClasses allCards() {
    return ui::CardClasses::joined({
        cardActivationCards(),
        homeAudioSetupCards(),
        homeAccessoryCards(),
        messageComposeCards(),
        passwordPickerCards(),
        passwordSharingCards(),
        proximityAutoFillCards(),
        phoneSetupCards(),
        pinPairCards(),
        profilePickerCards(),
        proximityCards(),
        repairCards(),
        speakerSetupCards(),
        speakerUpdateCards(),
        stylusCards(),
        tagReaderCards(),
        tvBoxSetupCards(),
        watchSetupCards(),
    });
}

void startCardstage() { AppDelegate::run(allCards()); }
