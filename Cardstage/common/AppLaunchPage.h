#pragma once

#include "Cardstage/kit/StartPage.h"

// A start page whose button hands over to an app of the system. One that the user has removed is restored first, behind
// the spinner. A swipe or a tap beside it closes the card at any time.
class AppLaunchPage : public StartPage {
public:
    struct App {
        std::string bundleIdentifier, logWord;  // "Restoring Watch app"
    };

    AppLaunchPage(ui::Page page, StartPageValues values, App app);

    void viewDidDisappear() override;

protected:
    virtual void launchApp() = 0;  // it is installed; once for each press
    virtual void willRestore() {}
    virtual void restoreFailed() {}  // the button is back already
    void offerAgain();               // as before the button was pressed

private:
    void start() final;
    void restoreApp();
    void applicationDidInstall();

    const App app_;
    const ui::Button button_;
    Subscription installs_;  // only while a restore is awaited
};
