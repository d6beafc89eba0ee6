#pragma once

#include "Cardstage/PlazettaActivation/PlazettaCardView.h"
#include "Cardstage/kit/StartPage.h"
#include "platform/passes/WalletAccountService.h"

// Plays the card's film and activates the card. It hands the result on only when both have ended.
class PlazettaActivationStartViewController final : public StartPage, public AnimationObserver {
public:
    explicit PlazettaActivationStartViewController(ui::Page page);

    void viewWillAppear() override;
    void viewDidAppear() override;
    void viewDidDisappear() override;

    void prepareForRetry();  // at its next appearance it starts without a tap

private:
    void start() override;
    void animationDidStart() override;
    void animationDidComplete() override;
    void activationDidEnd(WalletActivationResult result);
    void handleCompletedIfReady();

    PlazettaCardView cardView_{{page, "cardView"}};
    const ui::Label titleLabel_{page, "titleLabel"};
    const ui::Button activateButton_{page, "activateButton"};
    std::optional<WalletActivationResult> activationResult_;
    bool isRetry_ = false, animationCompleted_ = false, completedStarted_ = false;
};
