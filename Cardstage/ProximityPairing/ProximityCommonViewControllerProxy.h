#pragma once

#include "Cardstage/ProximityPairing/AccessoryTracker.h"
#include "Cardstage/ProximityPairing/ProximityPage.h"
#include "Cardstage/ProximityPairing/ProximityViewType.h"
#include "Cardstage/kit/CSGBaseMainController.h"
#include "vuvidir/SFDeviceAssetManager.h"

class ProximityStatusViewController;

// The base of the two accessory cards: one page at a time, and the status page that fits the batteries. On the main
// queue.
class ProximityCommonViewControllerProxy : public CSGBaseMainController {
public:
    using CSGBaseMainController::CSGBaseMainController;

    void viewDidAppear() override;
    void viewDidDisappear() override;

    // False: the page stays, and is the caller's to update.
    bool updateViewForLevels(const BatteryLevels& levels);

    AccessoryCardUserInfo accessory;
    ProximityViewType viewType = ProximityViewType::None;
    std::optional<SFDeviceAssetBundle> assetBundle;  // with its product's name, for the pages that follow
    std::string localizedName;
    bool didDisappear = false, statusBarHidden = false;

protected:
    void configure(const PLSRemoteAlertConfigurationContext& context) override;
    void willDismiss(CSGDismissReason reason) override;
    void stop() override;
    virtual void _testHandler(const Dictionary& words) = 0;

    // nullptr: the one that fits is up.
    std::shared_ptr<ProximityPage> statusPageFor(const BatteryLevels& levels);
    // It is the card's page from now on, and the one before is detached.
    std::shared_ptr<ProximityPage> takeOver(std::shared_ptr<ProximityPage> page);
    void showPage(std::shared_ptr<ProximityPage> page, ui::Animated fades = ui::Animated::yes);
    ui::Page loadPage(const char* pagebook, const char* identifier) const;  // its compact variant where that is due
    std::shared_ptr<ProximityStatusViewController> statusViewController() const;

    AccessoryTracker::Follows statusPagesFollow = AccessoryTracker::Follows::thisOne;

private:
    std::shared_ptr<ProximityPage> page_;
    Subscription testNotifications_;
};
