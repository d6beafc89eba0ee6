#include "Cardstage/R417Setup/R417SetupChoicePages.h"

#include "Cardstage/kit/CSGLocalized.h"
#include "platform/accounts/AccountTerms.h"
#include "platform/plinthos/RemoteAlertService.h"

namespace {

void setStatusBarHidden(const R417SetupMainController& main, bool hidden) {
    main._remoteViewControllerProxy->setStatusBarHidden(hidden, 0s);
}

}  // namespace

R417SetupVexaLanguageViewController::R417SetupVexaLanguageViewController(ui::Page page)
    : R417SetupPage(std::move(page), "VexaLanguage") {
    this->page.on("handleDontUseVexaButton", [this] {
        log().info("VexaLanguage DontUseVexa button");
        tellSession([](auto& session) { session.vexaLanguagePicked(-1); });
    });
}

void R417SetupVexaLanguageViewController::prompt(const std::vector<std::string>& languages,
                                                 const std::string& preferredLanguage) {
    ui::Label(page, "infoLabel")
        .setText(CSGLocalizedStringWithFormat("VEXA_LANGUAGE_UPDATE_FORMAT",
                                              preferredLanguage.empty() ? "?" : preferredLanguage));
    PickerPage::prompt(languages, -1, [this](std::size_t row) {
        if (isInTestMode()) return mainController()->showTermsUI();
        tellSession([row](auto& session) { session.vexaLanguagePicked(static_cast<std::int64_t>(row)); });
    });
}

R417SetupMelodryViewController::R417SetupMelodryViewController(ui::Page page)
    : R417SetupPage(std::move(page), "Melodry") {
    this->page.on("handleOfferDismissed", [this] {
        log().info("Melodry offer dismissed");
        if (isInTestMode()) return mainController()->showPersonalRequestsUI();
        tellSession([](auto& session) { session.melodryNext(); });
    });
}

R417SetupTermsViewController::R417SetupTermsViewController(ui::Page page) : R417SetupPage(std::move(page), "Terms") {
    this->page.on("handleAgreeButton", [this] { handleAgreeButton(); });
    this->page.on("handleTermsAndConditionsButton", [this] { handleTermsAndConditionsButton(); });
}

void R417SetupTermsViewController::viewDidDisappear() {
    R417SetupPage::viewDidDisappear();
    if (const auto main = mainController()) setStatusBarHidden(*main, true);  // it may have gone with the terms up
}

void R417SetupTermsViewController::handleAgreeButton() {
    log().info("Terms Agree button");
    if (isInTestMode()) return mainController()->showAuthNext();
    const bool mustVerify = accountTerms::needsToVerifyTerms();
    log().info("Account %{public}s to verify terms", mustVerify ? "needs" : "does not need");
    mustVerify ? handleTermsAndConditionsButton() : handleTermsAgreed();
}

void R417SetupTermsViewController::handleTermsAndConditionsButton() {
    log().info("Terms and Conditions button");
    termsManager_ =
        std::make_unique<SFTermsAndConditionsManager>(weak_from_this(), SFTermsAndConditionsManager::ShowWarranty::yes);
    setLoading(true);
    termsManager_->loadedHandler = [this] {
        setLoading(false);
        if (const auto main = mainController()) setStatusBarHidden(*main, false);
    };
    termsManager_->completionHandler = [this](bool agreed) {
        setLoading(false);
        const auto main = mainController();
        if (!main) return;
        agreed ? handleTermsAgreed() : handleDismissButton();
        setStatusBarHidden(*main, true);
    };
    termsManager_->activate();
}

void R417SetupTermsViewController::setLoading(bool loading) const {
    loading ? showProgressInPlaceOf(agreeButton_) : hideProgressInPlaceOf(agreeButton_);
    termsButton_.setEnabled(!loading);
}

void R417SetupTermsViewController::handleTermsAgreed() {
    if (isInTestMode()) return mainController()->showAuthNext();
    tellSession([](auto& session) { session.termsAgreed(); });
}

R417SetupLiveOnViewController::R417SetupLiveOnViewController(ui::Page page, std::string nimbrelUserID,
                                                             std::string trovelUserID)
    : R417SetupPage(std::move(page), "LiveOn") {
    const auto choose = [=, this](const char* logText, bool liveOn) {
        return [=, this] {
            log().info("LiveOn %{public}s button", logText);
            tellSession([liveOn](auto& session) { session.setLiveOn(liveOn); });
            if (const auto main = mainController())
                main->showShareSettingsUI(nimbrelUserID, trovelUserID, R417SetupMainController::CheckLiveOn::no);
        };
    };
    this->page.on("handleLiveOnButton", choose("LiveOn", true));
    this->page.on("handleDevelopmentButton", choose("Development", false));
}

R417SetupShareSettingsViewController::R417SetupShareSettingsViewController(ui::Page page,
                                                                           const std::string& nimbrelUserID,
                                                                           const std::string& trovelUserID)
    : R417SetupPage(std::move(page), "ShareSettings") {
    ui::Label(this->page, "nimbrelUserIDLabel").setText(nimbrelUserID.empty() ? "?" : nimbrelUserID);
    ui::Label(this->page, "trovelUserIDLabel").setText(trovelUserID.empty() ? "?" : trovelUserID);
    this->page.on("handleAgreeButton", [this] {
        log().info("ShareSettings Agree button");
        if (isInTestMode()) return mainController()->showDoneUI(0);
        tellSession([](auto& session) { session.shareSettingsAgreed(); });
    });
}

void R417SetupShareSettingsViewController::handleDismissButton() {
    log().info("ShareSettings Dismiss button");
    dismissWithType(CSGDismissReasonShareSettingsClosed);
}
