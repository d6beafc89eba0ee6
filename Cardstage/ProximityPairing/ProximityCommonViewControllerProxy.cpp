/*
 * Keeps one page on an accessory card and swaps it as the battery levels change. Levels are mapped
 * to a view type, a changed type yields a new status page, and showing that page goes through
 * takeOver, which hands it this controller and detaches the page before it. viewType and page_
 * carry the state between these steps.
 */
#include "Cardstage/ProximityPairing/ProximityCommonViewControllerProxy.h"

#include "Cardstage/ProximityPairing/ProximityStatusViewController.h"
#include "platform/notices/DistributedCenter.h"

void ProximityCommonViewControllerProxy::configure(const PLSRemoteAlertConfigurationContext& context) {
    accessory = AccessoryCardUserInfo::from(context.userInfo);
}

void ProximityCommonViewControllerProxy::viewDidAppear() {
    didDisappear = false;
    CSGBaseMainController::viewDidAppear();
    // The callback captures this, so its subscription is held in a member that stop() cancels.
    testNotifications_ =
        DistributedCenter::current()->observe("com.velmar.Cardstage.test", [this](const DistributedNotification& test) {
            if (!dismissed()) _testHandler(test.userInfo);
        });
}

void ProximityCommonViewControllerProxy::viewDidDisappear() {
    didDisappear = true;
    CSGBaseMainController::viewDidDisappear();
}

void ProximityCommonViewControllerProxy::willDismiss(CSGDismissReason) {
    flow.log.info(vcNav ? "Dismissing navigation controller" : "Dismissing proxy without navigation");
}

void ProximityCommonViewControllerProxy::stop() {
    testNotifications_.cancel();
    // page_ is emptied before detach runs, so a second stop() finds nothing to detach.
    if (const auto page = std::exchange(page_, nullptr)) page->detach();
}

bool ProximityCommonViewControllerProxy::updateViewForLevels(const BatteryLevels& levels) {
    const auto page = statusPageFor(levels);
    if (page) showPage(page);
    return page != nullptr;
}

std::shared_ptr<ProximityPage> ProximityCommonViewControllerProxy::statusPageFor(const BatteryLevels& levels) {
    const ProximityViewType type = statusViewTypeFor(levels, viewType);
    // The new type is stored even as it is compared with the old one: the same type twice in a row
    // gives a page once, then nullptr. A caller that drops the page will not get it by asking
    // again.
    if (std::exchange(viewType, type) == type) return nullptr;
    AccessoryCardUserInfo shown = accessory;
    shown.levels = levels;
    return std::make_shared<ProximityStatusViewController>(loadPage("ProximityStatus-Y613", pageIdentifierOf(type)),
                                                           std::move(shown), statusPagesFollow);
}

std::shared_ptr<ProximityPage> ProximityCommonViewControllerProxy::takeOver(std::shared_ptr<ProximityPage> page) {
    page->setMainController(std::static_pointer_cast<CSGBaseMainController>(shared_from_this()));
    // The page passed in must not be the one already up, or it would be detached here just after
    // getting its controller.
    if (const auto previous = std::exchange(page_, page)) previous->detach();
    return page;
}

void ProximityCommonViewControllerProxy::showPage(std::shared_ptr<ProximityPage> page, ui::Animated fades) {
    if (!dismissed()) show(takeOver(std::move(page)), fades);
}

ui::Page ProximityCommonViewControllerProxy::loadPage(const char* pagebook, const char* identifier) const {
    const std::string variant = compactVariant(identifier);
    flow.log.info("Show view %{public}@", variant);
    return ui::Pagebook(pagebook).load(variant);
}

std::shared_ptr<ProximityStatusViewController> ProximityCommonViewControllerProxy::statusViewController() const {
    return std::dynamic_pointer_cast<ProximityStatusViewController>(page_);
}
