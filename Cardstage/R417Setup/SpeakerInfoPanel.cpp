#include "Cardstage/R417Setup/SpeakerInfoPanel.h"

#include <algorithm>

#include "platform/ui/Animation.h"
#include "platform/ui/Locale.h"
#include "vuvidir/setup/SFDeviceSetupR417Session.h"

namespace {

// Nothing is proven yet: a text with blanks could pose as the page's own, and tell the user what to type.
std::string shownDetail(const Dictionary& details, std::string_view key) {
    constexpr std::size_t lengthMax = 20;
    const std::string text = details.get(key, "");
    const bool isWord = std::ranges::all_of(text, [](unsigned char letter) { return letter > ' ' && letter < 0x7F; });
    return !text.empty() && text.size() <= lengthMax && isWord ? text : "?";
}

}  // namespace

SpeakerInfoPanel::SpeakerInfoPanel(const ui::Page& page)
    : infoView_(page, "infoView"),
      mainView_(page, "mainView"),
      infoLabel_(page, "infoLabel"),
      serialNumber_(page, "infoSerialNumber"),
      model_(page, "infoModel"),
      wifiAddress_(page, "infoWiFiAddress") {}

bool SpeakerInfoPanel::fill(const Dictionary& preAuthResponse) const {
    serialNumber_.setText(shownDetail(preAuthResponse, kSFPreAuthSerialNumber));
    model_.setText(shownDetail(preAuthResponse, kSFPreAuthModel));
    const std::string address = shownDetail(preAuthResponse, kSFPreAuthWiFiAddress);
    wifiAddress_.setText(ui::upperCased(address));
    return address != "?";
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
