#pragma once

#include "Cardstage/kit/CSGBaseViewController.h"
#include "platform/passes/WalletAccountService.h"

// A page on which the activation card ends. It shows the card at rest with its holder's name, and can be swiped away.
class PlazettaResultPage : public CSGBaseViewController {
public:
    void viewWillAppear() override;

protected:
    struct ClosingButton {
        const char *action, *logText;
        const char* opens = nullptr;  // in the wallet, once the card has gone
        CSGDismissReason reason = CSGDismissReasonUserClosed;
    };

    PlazettaResultPage(ui::Page page, std::string logWord, std::initializer_list<ClosingButton> buttons = {});

private:
    void handleClosingButton(const ClosingButton& button);
};

struct PlazettaActivationDoneViewController final : PlazettaResultPage {
    explicit PlazettaActivationDoneViewController(ui::Page page);
};

struct PlazettaActivationFailedViewController final : PlazettaResultPage {
    explicit PlazettaActivationFailedViewController(ui::Page page) : PlazettaResultPage(std::move(page), "FailedVC") {}

    void setFailureResult(WalletActivationResult result) const;
};

struct PlazettaActivationFailedNoConnectivityViewController final : PlazettaResultPage {
    explicit PlazettaActivationFailedNoConnectivityViewController(ui::Page page);
};

struct PlazettaActivationNoCardViewController final : PlazettaResultPage {
    explicit PlazettaActivationNoCardViewController(ui::Page page);
};

struct PlazettaActivationAlreadyActivatedViewController final : PlazettaResultPage {
    explicit PlazettaActivationAlreadyActivatedViewController(ui::Page page);
};
