#pragma once

#include "Cardstage/R417Setup/R417SetupBaseViewController.h"
#include "Cardstage/Terms/SFTermsAndConditionsManager.h"
#include "Cardstage/kit/PickerPage.h"

// The pages on which the user decides what the speaker may do and know.

// In which language its voice assistant speaks, if it is to have one.
class R417SetupVexaLanguageViewController final : public R417SetupPage<PickerPage> {
public:
    explicit R417SetupVexaLanguageViewController(ui::Page page);

    void prompt(const std::vector<std::string>& languages, const std::string& preferredLanguage);
};

// The offer of a music subscription.
class R417SetupMelodryViewController final : public R417SetupBaseViewController {
public:
    explicit R417SetupMelodryViewController(ui::Page page);
};

class R417SetupTermsViewController final : public R417SetupBaseViewController {
public:
    explicit R417SetupTermsViewController(ui::Page page);

    void viewDidDisappear() override;

private:
    void handleAgreeButton();
    void handleTermsAndConditionsButton();
    void handleTermsAgreed();
    void setLoading(bool loading) const;

    const ui::Button agreeButton_{page, "agreeButton"}, termsButton_{page, "termsButton"};
    std::unique_ptr<SFTermsAndConditionsManager> termsManager_;
};

// Which of the maker's services the speaker uses.
class R417SetupLiveOnViewController final : public R417SetupBaseViewController {
public:
    R417SetupLiveOnViewController(ui::Page page, std::string nimbrelUserID, std::string trovelUserID);
};

// What it is told of this device's settings and accounts.
class R417SetupShareSettingsViewController final : public R417SetupBaseViewController {
public:
    R417SetupShareSettingsViewController(ui::Page page, const std::string& nimbrelUserID,
                                         const std::string& trovelUserID);

private:
    void handleDismissButton() override;
};
