#pragma once

#include "Cardstage/R417Setup/R417SetupBaseViewController.h"
#include "Cardstage/R417Setup/SpeakerInfoPanel.h"
#include "Cardstage/kit/ResultPage.h"
#include "vuvidir/setup/SFDeviceSetupR417Session.h"

// Tells how the setup has ended, or what the user must do for it to go on. Set its error, or the status, before it is
// shown.
class R417SetupDoneViewController final : public R417SetupPage<ResultPage> {
public:
    explicit R417SetupDoneViewController(ui::Page page);

private:
    using Session = SFDeviceSetupR417Session;

    void fill() override;
    std::string infoWithName() const;
    void handleActionButton() override;
    void handleNotNowButton();
    void answer(const std::function<void(Session&)>& give);
    void handleDismissButton() override;
    void leaveAfterWarning();  // that the setup has to be started again

    const SpeakerInfoPanel infoPanel_{page};
};
