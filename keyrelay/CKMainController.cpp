#include "keyrelay/CKMainController.h"

#include "keyrelay/KeyrelayLog.h"
#include "platform/queues/Program.h"

namespace {
constexpr Duration uiLockTime = 400ms, trialStep = 250ms, dismissalDelay = 1s;
constexpr ui::Motion pageFade{.duration = 500ms};
}  // namespace

CKMainController::CKMainController(std::shared_ptr<NotificationExtensionContext> context)
    : context_(std::move(context)),
      uiLockTimer_(Program::current().mainQueue,
                   [this] {
                       keyboardLog.info("UI lock timer firing");
                       uiLockActive_ = false;
                       if (vcDeferred_) showDeferred();
                   }),
      trialTimer_(Program::current().mainQueue,
                  [this] { trial_ == Trial::keyboard ? showKinvaleKeyboardUI() : showPINEntryUIWithFlags(0); }),
      dismissTimer_(Program::current().mainQueue,
                    [this] {
                        keyboardLog.info("Dismiss timer firing");
                        context_->dismissNotificationContentExtension();
                    }),
      reconnection_(Program::current().mainQueue, [this] { connectKeyboard(); }) {}

// It comes again whenever conveyd changes the notification, and may then be of the other kind.
void CKMainController::didReceiveNotification(const NotificationRequest& notification) {
    const bool isAutoFill = notification.content.userInfo.get("af", 0) != 0;
    const DisplayMode mode = isAutoFill ? DisplayMode::autoFill : DisplayMode::keyboard;
    if (mode != displayMode_) endSessions();
    displayMode_ = mode;

    sessionInfo_ = CRSessionInfo::withNotification(notification);
    const std::string& identifier = sessionInfo_.deviceIdentifier;
    keyboardLog.info("Did receive notification with deviceID: %@", identifier);
    deviceID_ = Uuid::parse(identifier);
    const bool isFirstTrial = identifier == CRSessionInfo::trialIdentifier;
    const bool isTrial = isFirstTrial || identifier == CRSessionInfo::secondTrialIdentifier;
    trial_ = isFirstTrial && !isAutoFill ? Trial::keyboard : isTrial ? Trial::pin : Trial::none;

    keyboardLog.info("Updating with display mode: %{public}s", isAutoFill ? "AutoFill" : "Keyboard");
    isAutoFill ? autoFillEnsureActive() : keyboardEnsureActive();
}

void CKMainController::viewDidAppear() {
    keyboardLog.info("Main ViewDidAppear");
    vcNav_ = std::make_shared<ui::NavigationController>();
    vcNav_->pushViewController(mainPagebook_.instantiate<ViewController>(ui::Pagebook::startPage), ui::Animated::no);
    setChildViewController(vcNav_);
    uiLockTimer_.arm(uiLockTime);
    if (trial_ != Trial::none) trialTimer_.arm(trialStep);
}

void CKMainController::viewWillDisappear() {
    keyboardLog.info("Main ViewWillDisappear");
    endSessions();
    for (Timer* timer : {&uiLockTimer_, &trialTimer_, &dismissTimer_}) timer->cancel();
}

void CKMainController::endSessions() {
    reconnection_.cancel();
    rtiClient_.reset();
    riSession_.reset();
    if (rafHelper_ && deviceID_ && !paired_) rafHelper_->serverUserNotificationDidDismiss(*deviceID_);
    rafHelper_.reset();
    paired_ = false;
    vcKeyboard_.reset();  // each page belongs to its session
    vcPINEntry_.reset();
}

void CKMainController::keyboardEnsureActive() {
    if (riSession_) return;
    if (!deviceID_) return keyboardLog.error("### Bad device ID?");
    keyboardLog.info("Activating...");
    rtiClient_.emplace();
    rtiClient_->eventHandler = [this](const Dictionary& data) {
        keyboardLog.info("RTI Client event fired (%{public}@)", SFTextInputDataLogString(data));
        riSession_->sendPayload(data);
    };
    rtiClient_->activate();
    rtiClient_->sourceSession()->stateHandler = guard([this](const auto& state) { remoteFieldDidChange(state); });
    connectKeyboard();
}

void CKMainController::connectKeyboard() {
    riSession_.emplace();
    riSession_->peerDevice.emplace().identifier = *deviceID_;
    riSession_->remoteTextEventHandler = [this](const Dictionary& data) { rtiClient_->handleTextInputData(data); };
    riSession_->textSessionDidEnd = [this](const auto&) {
        if (trial_ != Trial::none) return;  // its device is never found
        keyboardLog.info("TextSessionDidEnd, requesting notification dismiss");
        dismissWithDeferral();
    };
    riSession_->errorHandler = [this](const Error& error) {
        keyboardLog.info("RemoteInteractionSession lost: %@", error);
        dismissTimer_.cancel();  // its field may still have the focus
        if (trial_ == Trial::none) reconnection_.failed();
    };
    riSession_->activateWithCompletion([](const Error& error) {
        error ? keyboardLog.error("### Error activating RemoteInteractionSession: %@", error)
              : keyboardLog.info("RemoteInteractionSession activated");
    });
}

// The state of a field that has lost the focus says nothing of the text that still shows, not even that it is secret.
void CKMainController::remoteFieldDidChange(const TextFieldState& state) {
    if (state.phase == TextFieldState::Phase::ended) return;
    dismissTimer_.cancel();
    reconnection_.succeeded();
    if (!vcKeyboard_) showKinvaleKeyboardUI();
    vcKeyboard_->remoteFieldDidChange(state);
}

void CKMainController::autoFillEnsureActive() {
    if (rafHelper_) return;
    rafHelper_.emplace();
    rafHelper_->interruptionHandler = [] { keyboardLog.info("### AutoFillHelper interrupted"); };
    rafHelper_->dismissUserNotificationHandler = [this] { dismissWithDeferral(); };
    rafHelper_->promptForPINHandler = [this](std::uint32_t flags, std::int32_t) { showPINEntryUIWithFlags(flags); };
    rafHelper_->pairingResponseHandler = std::bind_front(&CKMainController::pairingDidRespond, this);
    rafHelper_->activateWithCompletion([this](const Error& error) {
        if (error) keyboardLog.error("### AutoFillHelper activate: %@", error);
        rafHelper_->serverUserNotificationDidActivate(deviceID_);
    });
}

void CKMainController::pairingDidRespond(bool succeeded, const kondu::Reply<Error>& completion) {
    paired_ = succeeded;
    if (!succeeded) {
        if (vcPINEntry_) vcPINEntry_->showWithFlags(SFPINFlagWrong);
        return completion({});
    }
    const Task finish = [context = context_, completion] {
        context->dismissNotificationContentExtension();
        completion({});
    };
    // Devices that know each other need no PIN.
    vcPINEntry_ ? vcPINEntry_->_handlePairingSucceededWithCompletion(finish) : finish();
}

void CKMainController::showKinvaleKeyboardUI() {
    if (!vcKeyboard_)
        vcKeyboard_ =
            mainPagebook_.instantiate<CKKeyboardViewController>("Keyboard", sessionInfo_, rtiClient_->sourceSession());
    transitionToViewControllerWhenReady(vcKeyboard_);
}

void CKMainController::showPINEntryUIWithFlags(std::uint32_t flags) {
    if (vcPINEntry_) return vcPINEntry_->showWithFlags(flags);
    const auto tryPIN = guard([this](const std::string& pin) {
        if (rafHelper_) rafHelper_->serverTryPIN(pin);
    });
    vcPINEntry_ = mainPagebook_.instantiate<CKPINEntryViewController>(
        "AuthEntry", trial_ == Trial::none ? CKPINEntryViewController::TryPIN(tryPIN) : nullptr);
    transitionToViewControllerWhenReady(vcPINEntry_);
}

void CKMainController::transitionToViewControllerWhenReady(std::shared_ptr<ViewController> controller) {
    vcDeferred_ = std::move(controller);
    uiLockActive_ ? keyboardLog.info("UI transition lock active, deferring display of view controller")
                  : showDeferred();
}

void CKMainController::showDeferred() {
    vcNav_->addFadeTransition(pageFade);
    vcNav_->pushViewController(std::exchange(vcDeferred_, nullptr), ui::Animated::no);
}

void CKMainController::dismissWithDeferral() {
    keyboardLog.info("Dismiss with deferral");
    dismissTimer_.arm(dismissalDelay);
}
