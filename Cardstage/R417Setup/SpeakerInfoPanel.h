#pragma once

#include "platform/ui/Page.h"

// The speaker's serial number, model and Wi-Fi address, on the outlet "infoView". It takes the place of "mainView" and
// "infoLabel".
class SpeakerInfoPanel {
public:
    explicit SpeakerInfoPanel(const ui::Page& page);

    // False: there is no Wi-Fi address, for which people open it. What else is missing shows as "?".
    bool fill(const Dictionary& preAuthResponse) const;
    bool isOpen() const { return !infoView_.hidden(); }
    void toggle() const;

private:
    const ui::View infoView_, mainView_, infoLabel_;
    const ui::Label serialNumber_, model_, wifiAddress_;
};
