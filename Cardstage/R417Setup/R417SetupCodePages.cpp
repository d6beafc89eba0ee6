#include "Cardstage/R417Setup/R417SetupCodePages.h"

#include "Cardstage/kit/CSGLocalized.h"
#include "vuvidir/SFDeviceModel.h"

R417SetupAudioPasscodeViewController::R417SetupAudioPasscodeViewController(ui::Page page)
    : R417SetupPage(std::move(page), "AudioPasscode") {
    this->page.on("handleTryAgainButton", [this] {
        log().info("TryAgain button");
        tellSession([](auto& session) { session.playAudioPasscodeAgain(); });
        if (const auto main = mainController()) main->showProgressUI();
    });
    this->page.on("handleManualButton", [this] {
        log().info("Manual button");
        tellSession([](auto& session) { session.skipAudioPasscode(); });
        if (const auto main = mainController()) main->showVexaPasscodeUI(0, -1);
    });
}

void R417SetupAudioPasscodeViewController::viewWillAppear() {
    CSGBaseViewController::viewWillAppear();
    const auto main = mainController();
    if (!main || !main->assetBundle) return;
    const auto beside = main->assetBundle->pathForResource(SFDeviceClassCodeGet() == SFDeviceClassTablet
                                                               ? "ProxCard_Lockup-Tabrin@2x.png"
                                                               : "ProxCard_Lockup-PellixQ2@3x.png");
    if (beside) ui::ImageView(page, "imageView").setImage(ui::Image::named(beside->native()));
}

R417SetupVexaPasscodeViewController::R417SetupVexaPasscodeViewController(ui::Page page, CodePageValues values)
    : R417SetupPage(std::move(page), std::move(values)) {
    this->page.on("handlePlayButton", [this] {
        log().info("Play button");
        speak("");
    });
}

void R417SetupVexaPasscodeViewController::viewWillAppear() {
    CodePage::viewWillAppear();
    speak(CSGLocalizedString("AS_AUTH_VEXA_PASSCODE_INSTRUCTIONS"));
}

void R417SetupVexaPasscodeViewController::speak(const std::string& instructions) {
    const auto main = mainController();
    if (!main) return;
    ++timesSpeaking_;
    checkingDidChange();
    const Task spoken = guard([this] {
        --timesSpeaking_;
        checkingDidChange();
    });
    SFDeviceSetupR417Session& session = main->setupSession;
    if (instructions.empty())
        session.speakPasscodeWithLanguageCode(session.selectedVexaLanguage(), spoken);
    else
        session.speakPasscodeWithInstructions(instructions, session.selectedVexaLanguage(), spoken);
}

void R417SetupVexaPasscodeViewController::checkingDidChange() {
    const bool isBusy = isChecking() || timesSpeaking_ > 0;
    progress_.setText(CSGLocalizedString(isChecking() ? "AUTH_CHECKING" : "AS_AUTH_VEXA_SPEAKING"));
    progress_.setHidden(!isBusy);
    playButton_.setHidden(isBusy);
}
