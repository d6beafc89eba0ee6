#include "Cardstage/R417Setup/SpeakerPicture.h"

#include "Cardstage/R417Setup/R417SetupMainController.h"
#include "Cardstage/kit/CSGDeviceInfo.h"
#include "vuvidir/SFDeviceModel.h"

ui::Image speakerPicture(const R417SetupMainController& card) {
    return CSGDeviceImage(SFDeviceClassSpeaker, 0, card.deviceColorCode);
}

ui::Image speakerPairPicture(const R417SetupMainController& card, std::uint8_t counterpartColor) {
    using namespace CSGBluetoothDeviceInfoFlags;
    constexpr std::uint32_t black = 1, white = 2;
    const bool isMixed = counterpartColor != 0 && counterpartColor != card.deviceColorCode;
    const CSGBluetoothDeviceUIInfo info = CSGBluetoothDeviceInfoToUIInfoEx(
        0, card.deviceColorCode == black ? black : white, Movies | Roomel | Stereo | (isMixed ? Mixed : 0u));
    return info.assetBundle ? info.image() : speakerPicture(card);
}

ui::Image chosenSpeakerPicture(const R417SetupMainController& card) {
    return card.stereoEnabled ? speakerPairPicture(card, card.stereoCounterpartColor) : speakerPicture(card);
}
