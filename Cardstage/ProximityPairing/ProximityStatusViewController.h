#pragma once

#include "Cardstage/ProximityPairing/AccessoryTracker.h"
#include "Cardstage/ProximityPairing/ProductMovie.h"
#include "Cardstage/ProximityPairing/ProximityPage.h"

class ProximityCommonViewControllerProxy;

// One of the pages that show an accessory's batteries. It follows the accessory, has the main controller change the
// page when the levels need another, and records how it was closed. On the main queue.
class ProximityStatusViewController final : public ProximityPage {
public:
    ProximityStatusViewController(ui::Page page, AccessoryCardUserInfo userInfo, AccessoryTracker::Follows follows);

    void viewWillAppear() override;
    void viewDidAppear() override;
    void viewDidDisappear() override;
    void detach() override;
    void dismissWithType(CSGDismissReason reason, Task completion = {}) override;

    void _testHandler(const Dictionary& words);  // "l", "r", "b" and "c" are levels

private:
    void showProduct(ProximityCommonViewControllerProxy& main);
    void _deviceFound(const SFDevice& device);
    void takeLevels(const BatteryLevels& levels);
    void _updateBatteryLevels(const BatteryLevels& levels);
    void reportResult(CSGDismissReason reason) const;

    const AccessoryCardUserInfo userInfo_;
    const AccessoryTracker::Follows follows_;
    const ui::Label titleLabel_{page, "titleLabel"};
    std::optional<AccessoryTracker> tracker_;
    std::optional<ProductMovie> movie_;
    int lastRSSI_ = 0, lastSmoothedRSSI_ = 0;
    std::optional<Instant> viewAppearedTime_;
};
