#pragma once

#include "Cardstage/R417Setup/R417SetupBaseViewController.h"
#include "Cardstage/common/CodePage.h"

// The pages that ask for the speaker's code.

// It is printed on the speaker.
using R417SetupAuthViewController = R417SetupPage<CodePage>;

// The speaker did not hear the one that this device has played.
class R417SetupAudioPasscodeViewController final : public R417SetupBaseViewController {
public:
    explicit R417SetupAudioPasscodeViewController(ui::Page page);

    void viewWillAppear() override;
};

// The speaker says it each time that the page appears, and on request.
class R417SetupVexaPasscodeViewController final : public R417SetupPage<CodePage> {
public:
    R417SetupVexaPasscodeViewController(ui::Page page, CodePageValues values);

    void viewWillAppear() override;

private:
    void speak(const std::string& instructions);
    void checkingDidChange() override;

    const ui::Button playButton_{page, "playButton"};
    const ui::Progress progress_{page, "progressSpinner"};
    int timesSpeaking_ = 0;
};
