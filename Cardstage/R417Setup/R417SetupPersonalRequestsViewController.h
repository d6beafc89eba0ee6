#pragma once

#include "Cardstage/R417Setup/R417SetupBaseViewController.h"

// Asks whether the speaker may read messages and notes to the user. It answers these through the phone that also shares
// the user's location, so that must be this one, with its voice assistant on.
class R417SetupPersonalRequestsViewController final : public R417SetupBaseViewController {
public:
    explicit R417SetupPersonalRequestsViewController(ui::Page page);

private:
    void handleAgreeButton();
    void _showMeDeviceSwitchAlertWithDevice(const std::string& currentDevice);
    void _vexaCheck();
    void answer(bool enabled) const;
};
