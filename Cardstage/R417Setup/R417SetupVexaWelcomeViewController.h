#pragma once

#include "Cardstage/R417Setup/R417SetupBaseViewController.h"
#include "Cardstage/kit/CSGTextAnimator.h"
#include "vuvidir/SFVexaWordTiming.h"

// Greets the user while the speaker does, and shows what it says, word by word.
class R417SetupVexaWelcomeViewController final : public R417SetupBaseViewController {
public:
    explicit R417SetupVexaWelcomeViewController(ui::Page page);

    void viewWillAppear() override;
    void viewDidDisappear() override;

    void handleProgressEvent(std::uint32_t event, const Dictionary& info);

private:
    void handleVexaDialogA(const Dictionary& info);
    void handleVexaDialogAText(const std::string& textSoFar, std::uint32_t flags, const Error& error);

    const ui::Label titleLabel_{page, "titleLabel"};
    std::optional<Dictionary> dialog_;  // the last one: during a drag it comes before the page appears
    std::optional<CSGTextAnimator> textAnimator_;
    std::optional<SFVexaWordTimingPlayer> vexaWordPlayer_;
};
