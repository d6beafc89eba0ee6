#include "Cardstage/R417Setup/SpeakerInfoPanel.h"

#include "platform/ui/Animation.h"
#include "platform/ui/Locale.h"
#include "vuvidir/setup/SFDeviceSetupR417Session.h"

SpeakerInfoPanel::SpeakerInfoPanel(const ui::Page& page)
    : infoView_(page, "infoView"),
      mainView_(page, "mainView"),
      infoLabel_(page, "infoLabel"),
      serialNumber_(page, "infoSerialNumber"),
      model_(page, "infoModel"),
      wifiAddress_(page, "infoWiFiAddress") {}

bool SpeakerInfoPanel::fill(const Dictionary& preAuthResponse) const {
    serialNumber_.setText(preAuthResponse.get(kSFPreAuthSerialNumber, "?"));
    model_.setText(preAuthResponse.get(kSFPreAuthModel, "?"));
    const std::string address = preAuthResponse.get(kSFPreAuthWiFiAddress, "");
    wifiAddress_.setText(address.empty() ? "?" : ui::upperCased(address));
    return !address.empty();
}

void SpeakerInfoPanel::toggle() const {
    const bool opens = !isOpen();
    const ui::View &shown = opens ? infoView_ : mainView_, &hidden = opens ? mainView_ : infoView_;
    hidden.setHidden(true);
    infoLabel_.setHidden(opens);
    shown.setHidden(false);
    shown.setAlpha(0);
    ui::animate({.duration = 250ms, .curve = ui::Curve::easeOut}, [&] { shown.setAlpha(1); });
}
