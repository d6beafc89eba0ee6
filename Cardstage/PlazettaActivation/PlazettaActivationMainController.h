#pragma once

#include "Cardstage/kit/CSGBaseMainController.h"
#include "platform/passes/WalletAccountService.h"

// Activates the user's physical payment card with the "activationCode" that its tag has given. With the test flag 1,
// "activationResult" takes the place of the issuer's answer, and bit 32 plays a user without a card. "physicalCard"
// takes the place of the card's state.
class PlazettaActivationMainController final : public CSGBaseMainController {
public:
    PlazettaActivationMainController();

    void showCompletedUI(WalletActivationResult result);
    void retryActivation();
    std::string nameOnCard() const { return physicalCard ? physicalCard->nameOnCard : ""; }

    std::optional<WalletPhysicalCard> physicalCard;
    std::optional<WalletActivationResult> forcedActivationResult;

private:
    void configure(const PLSRemoteAlertConfigurationContext& context) override;

    std::shared_ptr<ui::ViewController> firstPage() override;
    void lookUpDidEnd(std::optional<WalletPhysicalCard> card);

    bool test_ = false, noCardTest_ = false, lookedUp_ = false;
};

const char* PlazettaResultName(WalletActivationResult result);  // for logs

ui::CardClasses cardActivationCards();
