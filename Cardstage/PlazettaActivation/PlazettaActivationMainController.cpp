#include "Cardstage/PlazettaActivation/PlazettaActivationMainController.h"

#include "Cardstage/PlazettaActivation/PlazettaActivationResultPages.h"
#include "Cardstage/PlazettaActivation/PlazettaActivationStartViewController.h"
#include "platform/queues/Program.h"

namespace {

constexpr std::uint64_t plazettaTestFlag = 1, plazettaNoCardFlag = std::uint64_t{1} << 32;
constexpr std::int64_t uninitializedResult = 999;

}  // namespace

PlazettaActivationMainController::PlazettaActivationMainController()
    : CSGBaseMainController({.log = Log{"PlazettaActivationViewController"},
                             .logWord = "Proxy",
                             .pagebook = "PlazettaActivation",
                             .orientations = CardFlow::Orientations::current,
                             .completion = CardFlow::Completion::afterAlertEnds}) {}

void PlazettaActivationMainController::configure(const PLSRemoteAlertConfigurationContext&) {
    test_ = testMode.flags & plazettaTestFlag;
    noCardTest_ = test_ && (testMode.flags & plazettaNoCardFlag);
    if (const std::int64_t forced = userInfo.get("activationResult", uninitializedResult);
        test_ && forced != uninitializedResult)
        forcedActivationResult = WalletActivationResult{forced};

    const auto ended = guard([this](std::optional<WalletPhysicalCard> card) { lookUpDidEnd(std::move(card)); });
    WalletAccountService::sharedInstance()->inactivePhysicalCardForFeatureIdentifier(
        WalletFeature::card, [queue = Program::current().mainQueue, ended](std::optional<WalletPhysicalCard> card) {
            queue->async(std::bind_front(ended, std::move(card)));
        });
}

void PlazettaActivationMainController::lookUpDidEnd(std::optional<WalletPhysicalCard> card) {
    if (!card && test_) card.emplace();
    if (!noCardTest_) physicalCard = std::move(card);
    lookedUp_ = true;
    presentAppropriateViewControllerIfReady();
}

std::shared_ptr<ui::ViewController> PlazettaActivationMainController::firstPage() {
    using State = WalletPhysicalCard::State;
    if (!lookedUp_) return nullptr;
    if (!physicalCard) return newPage<PlazettaActivationNoCardViewController>("NoCard");
    switch (static_cast<State>(userInfo.get("physicalCard", static_cast<std::int64_t>(physicalCard->state)))) {
        case State::issued: return newPage<PlazettaActivationStartViewController>(ui::Pagebook::startPage);
        case State::activated:
        case State::locked:
        case State::replaced: return newPage<PlazettaActivationAlreadyActivatedViewController>("AlreadyActivated");
        default:
            flow.log.error("Failed to load initial view controller");
            dismiss(CSGDismissReasonNone);
            return nullptr;
    }
}

void PlazettaActivationMainController::showCompletedUI(WalletActivationResult result) {
    flow.log.info("Show completed UI: %s", PlazettaResultName(result));
    if (dismissed()) return;
    if (result == WalletActivationResult::success) return show(pageNamed<PlazettaActivationDoneViewController>("Done"));
    if (result == WalletActivationResult::noInternetConnection)
        return show(pageNamed<PlazettaActivationFailedNoConnectivityViewController>("NoConnectivity"));
    const auto failed = pageNamed<PlazettaActivationFailedViewController>("Failed");
    failed->setFailureResult(result);
    show(failed);
}

void PlazettaActivationMainController::retryActivation() {
    flow.log.info("Show retry UI");
    const auto vcStart = existingPage<PlazettaActivationStartViewController>(ui::Pagebook::startPage);
    if (!vcStart || dismissed()) return;
    vcStart->prepareForRetry();
    if (forcedActivationResult) forcedActivationResult = WalletActivationResult::success;
    show(vcStart);
}

const char* PlazettaResultName(WalletActivationResult result) {
    constexpr const char* names[] = {"Success",
                                     "UnknownError",
                                     "NoPhysicalCardError",
                                     "ServicesUnavailableError",
                                     "NoInternetConnectionError",
                                     "NotYetShippedError",
                                     "AlreadyActivatedError",
                                     "IncorrectActivationCodeError"};
    const auto number = static_cast<std::size_t>(result);
    return number < std::size(names) ? names[number] : "?";
}

ui::CardClasses cardActivationCards() {
    return {ui::CardClasses::row<PlazettaActivationMainController>("PlazettaActivationMainController")};
}
