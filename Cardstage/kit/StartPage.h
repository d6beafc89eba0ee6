#pragma once

#include "Cardstage/kit/CSGBaseViewController.h"

struct StartPageValues {
    // By what the card can still be closed once its button has been pressed, but for its close cross.
    enum class StaysClosable { no, byTapOutside, byTapOutsideOrSwipe };

    std::string logWord = "Start";
    // The outlet and the action of the button that starts the work, and what the log calls it.
    std::string button = "startButton", action = "handleStartButton", buttonLogText = "Start button";
    // How it closes when its device's setup begins elsewhere or its device has gone. Nothing: it does not listen.
    std::optional<CSGDismissReason> whenSetupStartsElsewhere;
    Task started;  // the work, for a page that does not override start()
    StaysClosable staysClosable = StaysClosable::no;
};

// The first page of most cards. It hides the status bar, and until its button has been pressed a swipe or a tap beside
// it closes the card.
class StartPage : public CSGBaseViewController {
public:
    explicit StartPage(ui::Page page, StartPageValues values = {});

    void viewWillAppear() override;
    void viewDidDisappear() override;

    bool started() const { return started_; }
    void handleStartButton();  // acts once
    void armAgain();           // as before the button was pressed

protected:
    virtual void start();  // the spinner shows already
    virtual void handleDeviceSetupNotification(const Dictionary& userInfo);

private:
    bool shouldReceiveTouch() const override;

    const StartPageValues values_;
    const ui::Button startButton_{page, values_.button};
    bool started_ = false;
    Subscription deviceSetup_;
};
