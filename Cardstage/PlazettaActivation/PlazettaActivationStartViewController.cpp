#include "Cardstage/PlazettaActivation/PlazettaActivationStartViewController.h"

#include "Cardstage/PlazettaActivation/PlazettaActivationMainController.h"
#include "platform/queues/Program.h"
#include "platform/ui/Animation.h"

namespace {

constexpr Duration forcedResultDelay = 1s;
constexpr ui::Motion titleFadeIn{.duration = 1500ms, .delay = 700ms, .curve = ui::Curve::easeIn};

Value codeForLog(const Dictionary& userInfo) { return CSGWithoutSecrets(userInfo).at("activationCode"); }

}  // namespace

PlazettaActivationStartViewController::PlazettaActivationStartViewController(ui::Page page)
    : StartPage(std::move(page),
                {.button = "activateButton", .action = "handleActivateButton", .buttonLogText = "Activate button"}) {}

void PlazettaActivationStartViewController::viewWillAppear() {
    StartPage::viewWillAppear();
    if (isRetry_) return;
    activateButton_.setBackgroundColor(ui::Color::fill);
    titleLabel_.setAlpha(0);
    activateButton_.setAlpha(0);
    cardView_.addAnimationObserver(std::static_pointer_cast<PlazettaActivationStartViewController>(shared_from_this()));
    cardView_.setVideoURL(PlazettaResource("Plazetta.movie"), PlazettaResource("Plazetta.film"));
    cardView_.setPaused(false);
    log().info("Movie start");
}

void PlazettaActivationStartViewController::viewDidAppear() {
    StartPage::viewDidAppear();
    if (isRetry_) return handleStartButton();
    if (const auto main = mainController<PlazettaActivationMainController>(); main && !main->nameOnCard().empty())
        cardView_.setModelContents(main->nameOnCard());
    ui::animate(titleFadeIn, [&] {
        titleLabel_.setAlpha(1);
        activateButton_.setAlpha(1);
    });
}

void PlazettaActivationStartViewController::viewDidDisappear() {
    StartPage::viewDidDisappear();
    cardView_.removeAnimationObserver(*this);
}

void PlazettaActivationStartViewController::prepareForRetry() {
    isRetry_ = true;
    completedStarted_ = false;
    activationResult_.reset();
    armAgain();
    showProgressInPlaceOf(activateButton_);
}

void PlazettaActivationStartViewController::start() {
    const auto main = mainController<PlazettaActivationMainController>();
    if (!main || !main->physicalCard) return;
    log().info("Start activation with activation code %@", codeForLog(main->userInfo));

    const auto queue = Program::current().mainQueue;
    if (const auto forced = main->forcedActivationResult) {
        queue->after(forcedResultDelay, guard([this, forced] {
                         activationResult_ = forced;
                         handleCompletedIfReady();
                     }));
        return;
    }
    const auto ended = guard([this](WalletActivationResult result) { activationDidEnd(result); });
    WalletAccountService::sharedInstance()->activatePhysicalCard(
        *main->physicalCard, main->userInfo.get("activationCode", ""), WalletFeature::card,
        [queue, ended](WalletActivationResult result) { queue->async(std::bind_front(ended, result)); });
}

void PlazettaActivationStartViewController::activationDidEnd(WalletActivationResult result) {
    const auto main = mainController();
    const Value code = main ? codeForLog(main->userInfo) : Value();
    if (result == WalletActivationResult::success)
        log().info("Completed activation with activation code %@", code);
    else
        log().fault("Failed activation with activation code %@ with result %s", code, PlazettaResultName(result));
    activationResult_ = result;
    handleCompletedIfReady();
}

void PlazettaActivationStartViewController::animationDidStart() { log().info("Card animation did start"); }

void PlazettaActivationStartViewController::animationDidComplete() {
    log().info("Card animation did complete");
    animationCompleted_ = true;
    handleCompletedIfReady();
}

void PlazettaActivationStartViewController::handleCompletedIfReady() {
    if (completedStarted_) return;
    if (!activationResult_ || !animationCompleted_)
        return log().info("Not ready to transition to done yet due to activateInProgress: %s, animationCompleted: %s",
                          !activationResult_, animationCompleted_);
    log().info("Done started");
    completedStarted_ = true;
    if (const auto main = mainController<PlazettaActivationMainController>()) main->showCompletedUI(*activationResult_);
}
