#include "Cardstage/kit/CSGBaseMainController.h"

#include "platform/plinthos/Display.h"
#include "platform/plinthos/HomeFacts.h"
#include "platform/plinthos/PlinthosServices.h"
#include "platform/settings/Defaults.h"
#include "vuvidir/SFTestFlags.h"

namespace {

// 0 for any other device, and for a test device that the card has no mode for.
int numberOfTestDevice(const Dictionary& userInfo, int lastMode) {
    for (int mode = 1; mode <= lastMode; ++mode)
        if (userInfo.get("deviceIdentifier", "") == formatText("00000000-0000-0000-0000-0000000000%02X", mode))
            return mode;
    return 0;
}

}  // namespace

void CSGBaseMainController::configureWithContext(const PLSRemoteAlertConfigurationContext& context, Task completion) {
    userInfo = context.userInfo;
    flow.log.info("%{public}s configuration: %@", flow.logWord, CSGWithoutSecrets(userInfo));
    deviceIdentifier = Uuid::parse(userInfo.get("deviceIdentifier", ""));
    testMode = {.number = numberOfTestDevice(userInfo, flow.testModes),
                .flags = SFTestFlagsFromString(userInfo.get("testParams", ""))};
    configure(context);
    if (completion) completion();
}

std::uint64_t CSGBaseMainController::desiredHomeButtonEvents() const {
    return Facts().get(facts::homeButtonType) == 3 ? 0 : PLUIRemoteAlertButtonAction::homeButton;
}

void CSGBaseMainController::_willAppearInRemoteViewController() {
    gLogCategory_CSGCommon.info("Proxy WillAppearInRemoteViewController");
    _remoteViewControllerProxy->setAllowsBanners(true);
    _remoteViewControllerProxy->setDesiredHardwareButtonEvents(desiredHomeButtonEvents());
}

void CSGBaseMainController::viewDidAppear() {
    flow.log.info("%{public}s ViewDidAppear", flow.logWord);
    if (dismissed_) return;
    presentAppropriateViewControllerIfReady();
    start();
}

void CSGBaseMainController::presentAppropriateViewControllerIfReady(Task completion) {
    if (vcNav || dismissed_ || !isInWindow()) return;
    const auto first = firstPage();
    if (!first) return;
    vcNav = CSGCommonNavController::withFirstPage(first);
    presentViewController(vcNav, ui::Animated::yes, std::move(completion));
}

void CSGBaseMainController::viewDidDisappear() {
    flow.log.info("%{public}s ViewDidDisappear", flow.logWord);
    if (!flow.name.empty()) setIdleTimerDisabled(false);
    if (!dismissed_) {
        flow.log.info("%{public}s disappeared without dismiss (device locked?)...dismissing UI", flow.logWord);
        dismiss(CSGDismissReasonDisappeared);
    }
    stop();
    releasePages();
}

void CSGBaseMainController::handleButtonActions(const std::vector<PLUIRemoteAlertButtonAction>& actions) {
    for (const PLUIRemoteAlertButtonAction& action : actions) {
        if (!(action.events & PLUIRemoteAlertButtonAction::homeButton)) continue;
        flow.log.info("Home button");
        if (isPressToUnlock())
            flow.log.info("Ignoring first home button press to unlock");
        else
            _handleHomeButtonPressed();
    }
}

bool CSGBaseMainController::isPressToUnlock() {
    if (!flow.ignoresFirstHomePress || homePressed_) return false;
    const auto [locked, hasPasscode] = PLSGetScreenLockStatus();
    return homePressed_ = locked && hasPasscode;
}

ui::OrientationMask CSGBaseMainController::supportedInterfaceOrientations() const {
    if (!isInWindow()) return ui::allOrientations;
    if (flow.orientations == CardFlow::Orientations::portraitOnPhones && !screen::isTablet()) return ui::portraitOnly;
    return 1u << static_cast<int>(screen::orientation());
}

void CSGBaseMainController::dismiss(CSGDismissReason reason, Task completion) {
    if (std::exchange(dismissed_, true)) return;
    willDismiss(reason);
    const auto endAlert = [proxy = _remoteViewControllerProxy, order = flow.completion, completion] {
        if (completion && order == CardFlow::Completion::beforeAlertEnds) completion();
        proxy->dismiss();
        if (completion && order == CardFlow::Completion::afterAlertEnds) completion();
    };
    const bool animated = reason != CSGDismissReasonSwipedAway || flow.animatesSwipedAway;
    if (const auto presented = presentedViewController())
        presented->dismissViewController(animated ? ui::Animated::yes : ui::Animated::no, endAlert);
    else
        endAlert();
}

void CSGBaseMainController::dismissWhatLiesOverPages() const {
    if (const auto above = vcNav ? vcNav->presentedViewController() : nullptr)
        above->dismissViewController(ui::Animated::yes);
}

void CSGBaseMainController::setIdleTimerDisabled(bool disabled) {
    _remoteViewControllerProxy->setIdleTimerDisabled(disabled, "com.velmar.Cardstage." + std::string(flow.name));
}

ui::Page CSGBaseMainController::load(std::string_view identifier) const {
    return ui::Pagebook(std::string(flow.pagebook)).load(identifier);
}

void CSGBaseMainController::adopt(std::string_view identifier, std::shared_ptr<CSGBaseViewController> page) {
    page->setMainController(std::static_pointer_cast<CSGBaseMainController>(shared_from_this()));
    pages_[std::string(identifier)] = std::move(page);
}

void CSGBaseMainController::releasePages() {
    for (const auto& [identifier, page] : std::exchange(pages_, {})) page->setMainController(nullptr);
    vcNav = nullptr;
}

std::string CSGBaseMainController::compactVariant(std::string identifier) {
    const bool isCompact = screen::size().width < 375 || screen::isLandscape(screen::orientation());
    return isCompact ? identifier + "Small" : identifier;
}

std::string CSGTestPIN(std::string_view preference, std::int64_t unlessSet) {
    const Defaults preferences(sharingPreferencesDomain);
    return preferences.text(preference).value_or(std::to_string(preferences.integer(preference).value_or(unlessSet)));
}
