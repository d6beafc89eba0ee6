#pragma once

#include "Cardstage/R417Setup/R417SetupBaseViewController.h"
#include "Cardstage/R417Setup/SpeakerInfoPanel.h"
#include "Cardstage/kit/StartPage.h"
#include "platform/queues/Timer.h"
#include "platform/ui/Player.h"

// Shows the speaker and offers to set it up. After a while it can also show what is printed on the speaker, for which
// it has the session start and pause.
class R417SetupStartViewController final : public R417SetupPage<StartPage> {
public:
    explicit R417SetupStartViewController(ui::Page page);

    void viewWillAppear() override;
    void viewDidDisappear() override;

private:
    enum class Info { none, requested, known };

    void start() override;
    void handleDeviceSetupNotification(const Dictionary& userInfo) override;
    void titleStartButton();
    void showIntro(const std::string& moviePath);
    void revealInfoButton();
    void handleInfoButton();
    void preAuthFinished();

    const ui::Button startButton_{page, "startButton"}, infoButton_{page, "infoButton"};
    const SpeakerInfoPanel infoPanel_{page};
    Timer infoRevealTimer_;
    std::shared_ptr<ui::Player> moviePlayer_;
    Info info_ = Info::none;
    Subscription unlocks_;
};
