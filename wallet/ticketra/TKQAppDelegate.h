/*
 * Takes in the app's life events, links, shortcuts and state restoration, and holds what has to
 * outlast a single event. TKQApplication's tests reach the card list through
 * cardsViewController(). The foreground gate keeps the resources and waiting work of the active
 * period, and registers this object for side button presses. The notification, arbiter and button
 * interfaces are inherited privately, so only the class itself can hand the delegate out in those
 * roles.
 */
#pragma once

#include "platform/plinthos/Application.h"
#include "platform/plinthos/Display.h"
#include "platform/usernotes/UserNotificationCenter.h"
#include "platform/walletui/WalletLocationManager.h"
#include "platform/walletui/WalletUIForegroundActiveArbiter.h"
#include "wallet/ticketra/TKQForegroundGate.h"
#include "wallet/ticketra/TKQRouter.h"

// The wallet app's answers to the events of its life. All screens are the frameworks'. Lives on the main queue, as long
// as the process.
class TKQAppDelegate final : public ApplicationDelegate,
                             private UserNotificationCenterDelegate,
                             private WalletForegroundActiveArbiterObserver,
                             private PLSHardwareButtonEventConsumer {
public:
    TKQAppDelegate();
    ~TKQAppDelegate() override;

    // From the launch on, which comes before all other events.
    const std::shared_ptr<WalletPassGroupsViewController>& cardsViewController() const { return cardsViewController_; }
    static Path applicationDocumentsDirectory();

    void applicationWillFinishLaunching() override;
    void applicationDidFinishLaunching() override;
    void applicationWillEnterForeground() override;
    void applicationDidBecomeActive() override;
    void applicationWillResignActive() override { arbiter_->willResignActive(); }
    void applicationDidEnterBackground() override;
    void applicationWillTerminate() override;
    void applicationPerformFetch(std::function<void(BackgroundFetchResult)> completion) override;

    bool applicationOpenURL(const std::string& url) override;
    bool applicationContinueUserActivity(const std::string& type, const Dictionary& userInfo) override;
    void applicationPerformActionForShortcutItem(const std::string& type, const Dictionary& userInfo,
                                                 std::function<void(bool)> completion) override;

    bool applicationShouldSaveApplicationState(Dictionary& coder) override;
    void applicationWillEncodeRestorableState(Dictionary& coder) override;
    bool applicationShouldRestoreApplicationState(const Dictionary& coder) override;
    void applicationDidDecodeRestorableState(const Dictionary& coder) override;

private:
    void didReceiveResponse(const NotificationResponse&) override {}
    void openSettingsForNotification(const NotificationRequest& request) override;
    void foregroundActiveArbiterDidUpdateForegroundActiveState(WalletForegroundActiveState state) override;
    // Presses can come while the gate holds its observer, which it registers with this object as
    // consumer and for the side button kind alone.
    void consumeDoublePressUpForButtonKind(int kind) override;

    TKQRouter router();
    void routeWhenActiveAndUpToDate(Task route);
    void presentInitialStateIfNeeded();
    void checkLocationAuthorization();

    const std::shared_ptr<Queue> queue_;
    const std::shared_ptr<WalletUIForegroundActiveArbiter> arbiter_;
    // The gate's constructor stores this reference and makes a queue but calls nothing on the
    // consumer, so *this can be given before the delegate is fully built.
    TKQForegroundGate gate_{*this};
    bool needsOnScreenPresentation_ = false, needsRegionSupportUpdate_ = false, locationAuthorizationNotNeeded_ = false;
    // Starts empty, as does the notification center below, so code that uses either must have
    // filled it first.
    std::optional<WalletLocationManager> requestManager_;
    std::optional<UserNotificationCenter> notificationCenter_;
    std::optional<Date> lastTimeAppWasDismissed_;
    // Null at first. TKQApplication's tests follow it without a check, so they need the launch to
    // have set it.
    std::shared_ptr<WalletPassGroupsViewController> cardsViewController_;
    // Declared last and so destroyed first, while the members above still exist.
    Lifetime lifetime_;
};

// How a peer payment's quote is shown: on a tablet as the screen is held, elsewhere upright.
screen::Orientation performQuoteOrientation();
