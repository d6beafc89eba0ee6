#include "Cardstage/PlazettaActivation/PlazettaActivationResultPages.h"

#include "Cardstage/PlazettaActivation/PlazettaActivationMainController.h"
#include "Cardstage/PlazettaActivation/PlazettaCardView.h"
#include "Cardstage/kit/CSGLocalized.h"
#include "platform/apps/Workspace.h"

namespace {

constexpr const char* cardDetailsLink = "wallet://credit/details";

void openInWallet(const Log& log, const std::string& link) {
    log.info("Launching the wallet app");
    Workspace::current()->openURLWithOptions(link, {.promptUnlock = true}, [log, link](const Error& error) {
        if (error) return log.info("Open %@ failed: %@", link, error);
        log.info("Opened %@", link);
    });
}

}  // namespace

PlazettaResultPage::PlazettaResultPage(ui::Page page, std::string logWord, std::initializer_list<ClosingButton> buttons)
    : CSGBaseViewController(std::move(page), std::move(logWord)) {
    for (const ClosingButton& button : buttons)
        this->page.on(button.action, [this, button] { handleClosingButton(button); });
}

void PlazettaResultPage::viewWillAppear() {
    CSGBaseViewController::viewWillAppear();
    containerView.setSwipeDismissible(true);

    const Path still = PlazettaResource("PlazettaAtRest.movie");  // one frame, and its own scene
    const ui::MediaPlayerView cardNameLabel{page, "cardNameLabel"};
    const auto main = mainController<PlazettaActivationMainController>();
    cardNameLabel.setPlayer(std::make_shared<ui::Player>(still));
    cardNameLabel.setPlate(still, main ? main->nameOnCard() : "", 0);
}

void PlazettaResultPage::handleClosingButton(const ClosingButton& button) {
    log().info("%s", button.logText);
    dismissWithType(button.reason, [log = log(), link = button.opens] {
        if (link) openInWallet(log, link);
    });
}

PlazettaActivationDoneViewController::PlazettaActivationDoneViewController(ui::Page page)
    : PlazettaResultPage(
          std::move(page), "Done",
          {{"handleDoneButton", "Done button", "wallet://credit/locationRequest", CSGDismissReasonActivated}}) {
    this->page.outlet("doneButton").setBackgroundColor(ui::Color::fill);
}

void PlazettaActivationFailedViewController::setFailureResult(WalletActivationResult result) const {
    const char* key = "PLAZETTA_ERROR_SERVICES_UNAVAILABLE";
    if (result == WalletActivationResult::incorrectActivationCode) key = "PLAZETTA_ERROR_INCORRECT_ACTIVATION_CODE";
    if (result == WalletActivationResult::notYetShipped) key = "PLAZETTA_ERROR_NOT_YET_SHIPPED";
    ui::Label(page, "subheadLabel").setText(CSGLocalizedString(key));
}

PlazettaActivationFailedNoConnectivityViewController::PlazettaActivationFailedNoConnectivityViewController(
    ui::Page page)
    : PlazettaResultPage(std::move(page), "NoConnectivityVC") {
    this->page.on("handleTryAgainButton", [this] {
        log().info("Try Again button");
        if (const auto main = mainController<PlazettaActivationMainController>()) main->retryActivation();
    });
}

PlazettaActivationNoCardViewController::PlazettaActivationNoCardViewController(ui::Page page)
    : PlazettaResultPage(std::move(page), "NoCardVC",
                         {{"handleOKButton", "OK button"},
                          {"handleOrderPhysicalCardButton", "Order physical card button", cardDetailsLink}}) {}

PlazettaActivationAlreadyActivatedViewController::PlazettaActivationAlreadyActivatedViewController(ui::Page page)
    : PlazettaResultPage(std::move(page), "AlreadyActivatedVC",
                         {{"handleOKButton", "OK button"},
                          {"handleContactSupportButton", "Contact Support button", cardDetailsLink}}) {}
