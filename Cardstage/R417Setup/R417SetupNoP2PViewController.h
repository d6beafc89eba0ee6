#pragma once

#include "Cardstage/R417Setup/R417SetupBaseViewController.h"

// Warns of a network that keeps the speaker and this device apart.
class R417SetupNoP2PViewController final : public R417SetupBaseViewController {
public:
    explicit R417SetupNoP2PViewController(ui::Page page);

    void viewWillAppear() override;

private:
    void handleLearnMoreButton();
};
