#include "Cardstage/kit/StartPage.h"

#include "Cardstage/kit/CSGBaseMainController.h"
#include "platform/notices/DistributedCenter.h"

using StaysClosable = StartPageValues::StaysClosable;

StartPage::StartPage(ui::Page page, StartPageValues values)
    : CSGBaseViewController(std::move(page), values.logWord), values_(std::move(values)) {
    this->page.on(values_.action, [this] { handleStartButton(); });
}

void StartPage::viewWillAppear() {
    CSGBaseViewController::viewWillAppear();
    if (const auto main = mainController()) main->_remoteViewControllerProxy->setStatusBarHidden(true, 0s);
    containerView.setSwipeDismissible(true);
    if (!values_.whenSetupStartsElsewhere) return;
    deviceSetup_ = DistributedCenter::current()->observe(
        {.name = "com.velmar.sharing.DeviceSetup", .behaviour = DistributedCenter::WhileSuspended::deliverImmediately},
        [this](const DistributedNotification& notification) { handleDeviceSetupNotification(notification.userInfo); });
}

void StartPage::viewDidDisappear() {
    CSGBaseViewController::viewDidDisappear();
    deviceSetup_.cancel();
}

void StartPage::handleStartButton() {
    if (std::exchange(started_, true)) return;
    log().info("%{public}s", values_.buttonLogText);
    containerView.setSwipeDismissible(values_.staysClosable == StaysClosable::byTapOutsideOrSwipe);
    showProgressInPlaceOf(startButton_);
    start();
}

void StartPage::armAgain() {
    started_ = false;
    containerView.setSwipeDismissible(true);
    hideProgressInPlaceOf(startButton_);
}

void StartPage::start() {
    if (values_.started) values_.started();
}

bool StartPage::shouldReceiveTouch() const { return !started_ || values_.staysClosable != StaysClosable::no; }

void StartPage::handleDeviceSetupNotification(const Dictionary& userInfo) {
    const auto main = mainController();
    if (started_ || !main) return;
    log().info("DeviceSetup notification 'com.velmar.sharing.DeviceSetup', %@", CSGWithoutSecrets(userInfo));
    if (userInfo.get("needsSetup", 0) != 0) return;
    if (!main->deviceIdentifier || main->deviceIdentifier != Uuid::parse(userInfo.get("deviceID", ""))) return;
    log().info("Auto-dismissing on setup started");
    main->dismiss(*values_.whenSetupStartsElsewhere);
}
