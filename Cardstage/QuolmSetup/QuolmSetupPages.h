#pragma once

#include "Cardstage/common/setup/ExitConfirmation.h"
#include "Cardstage/common/setup/ProgressPage.h"
#include "Cardstage/kit/CSGBaseMainController.h"
#include "Cardstage/kit/ResultPage.h"
#include "Cardstage/kit/StartPage.h"

// The new device, as conveyd has seen it. It chooses pictures and words.
struct OtherDevice {
    std::uint8_t otherDeviceClassCode = 0, otherDeviceModelCode = 0, otherDeviceColorCode = 0;

    // In a text "{device}" is the new device; in the second one it is this device, and "{other}" the new one.
    std::string text(std::string_view key) const;
    std::string textForBoth(std::string_view key) const;
    ui::Image image() const;
};

// A page that asks before it ends the card.
template <class Base>
class QuolmSetupBaseViewController : public Base {
public:
    using Base::Base;

    void dismissWithType(CSGDismissReason reason, Task completion = {}) override {
        confirmExit(*this, "EXIT_SETUP_MESSAGE", this->guard([=, this] { Base::dismissWithType(reason, completion); }));
    }
};

class QuolmSetupStartViewController final : public StartPage {
public:
    QuolmSetupStartViewController(ui::Page page, OtherDevice other, Task showWiFi, Task sessionStart);

    bool autoStart = false;  // at the next appearance, and whether Wi-Fi is on or not
    const std::string& myVelmarID() const { return myVelmarID_; }  // the account that it has named; empty: none

    void viewWillAppear() override;

private:
    void start() override;
    void showWhatLockAllows();

    const OtherDevice other_;
    const Task showWiFi_, sessionStart_;
    std::string myVelmarID_;
    Subscription unlocks_;
};

class QuolmSetupWiFiViewController final : public QuolmSetupBaseViewController<CSGBaseViewController> {
public:
    QuolmSetupWiFiViewController(ui::Page page, Task turnedOn);

private:
    void handleContinueButton();

    const Task turnedOn_;
    const ui::Button continueButton_{page, "continueButton"};
};

// Shows while the new device works by itself. Until it goes, no hardware button counts.
class QuolmSetupFinishViewController final : public QuolmSetupBaseViewController<ProgressPage> {
public:
    QuolmSetupFinishViewController(ui::Page page, const OtherDevice& other);

    void viewWillAppear() override;
    void viewDidDisappear() override;
};

class QuolmSetupBackupSyncViewController final : public CSGBaseViewController {
public:
    QuolmSetupBackupSyncViewController(ui::Page page, const OtherDevice& other, Task willHide);

    void handleProgressEvent(std::uint32_t event, const Dictionary& info);

private:
    void showTexts(const std::string& title, const std::string& info) const;

    const OtherDevice other_;
    std::uint32_t lastProgressEvent_ = 0;
};

class QuolmSetupDoneViewController final : public ResultPage {
public:
    QuolmSetupDoneViewController(ui::Page page, const OtherDevice& other, bool namesAccount);

private:
    void fill() override;

    const std::string successTitle_, successInfo_;
};
