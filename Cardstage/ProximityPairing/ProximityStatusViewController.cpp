/*
 * Shows the batteries of one accessory and keeps them current while the page is up. Each sighting
 * from the tracker may close the card, if the lid was shut, or refresh the title and yield new
 * levels. The levels go first to the main controller, which may put another page in place of this
 * one; only if it does not are the gauges here updated. The page closes itself through
 * dismissWithType, which records the reason and the visible time before the controller is told to
 * dismiss. The tracker exists from viewWillAppear until detach.
 */
#include "Cardstage/ProximityPairing/ProximityStatusViewController.h"

#include <cmath>

#include "Cardstage/ProximityPairing/ProximityCommonViewControllerProxy.h"
#include "Cardstage/ProximityPairing/ProximityLogs.h"
#include "Cardstage/common/CardRecords.h"
#include "Cardstage/kit/CSGDeviceInfo.h"
#include "platform/metrics/Metrics.h"
#include "platform/queues/Program.h"
#include "platform/values/Text.h"
#include "vuvidir/HeadphoneProducts.h"

namespace {

constexpr const Log& statusLog = gLogCategory_ProxStatusUI;

// Turns the colour of the case's light into flags for the product's pictures. Colour 2 gives
// Movies and Amber, colour 4 gives Movies and Charging, and any other value gives Movies alone.
std::uint32_t statusInfoFlags(std::uint8_t caseLEDColor) {
    using namespace CSGBluetoothDeviceInfoFlags;
    return Movies | (caseLEDColor == 2 ? Amber : 0u) | (caseLEDColor == 4 ? Charging : 0u);
}

}  // namespace

ProximityStatusViewController::ProximityStatusViewController(ui::Page page, AccessoryCardUserInfo userInfo,
                                                             AccessoryTracker::Follows follows)
    : ProximityPage(std::move(page), "Main"), userInfo_(std::move(userInfo)), follows_(follows) {}

void ProximityStatusViewController::viewWillAppear() {
    const auto main = mainController<ProximityCommonViewControllerProxy>();
    if (!main) return;
    logAppearanceAndHideStatusBar();
    // The handlers capture a bare `this`, so the tracker must not outlive the page; detach resets
    // it, also when the page disappears.
    tracker_.emplace(
        statusLog, userInfo_,
        AccessoryTracker::Handlers{.sighted = [this](const SFDevice& device) { _deviceFound(device); },
                                   .lost = [this](const SFDevice&) { dismissWithType(CSGDismissReasonDeviceLost); }},
        follows_);
    showProduct(*main);
    _updateBatteryLevels(userInfo_.levels);
}

void ProximityStatusViewController::showProduct(ProximityCommonViewControllerProxy& main) {
    using namespace CSGBluetoothDeviceInfoFlags;
    const std::uint32_t product = userInfo_.shownProduct();
    std::uint32_t flags = statusInfoFlags(userInfo_.caseLEDColor);
    const bool sharesBundle = product == headphones::sportEarbuds;
    // For this product amber also counts as charging: light colour 2 ends up as Movies, Amber and
    // Charging.
    if (sharesBundle && (flags & Amber)) flags |= Charging;
    // The first page finds no bundle in the main controller and looks the product up without one.
    // The bundle it gets is stored there below, so that later status pages of the same card can
    // reuse it.
    const CSGBluetoothDeviceUIInfo info =
        sharesBundle && main.assetBundle
            ? CSGBluetoothDeviceUIInfoWithBundle(product, userInfo_.colorCode, flags, main.assetBundle)
            : CSGBluetoothDeviceInfoToUIInfoEx(product, userInfo_.colorCode, flags);

    const ui::ImageView caseImageView(page, "caseImageView");
    caseImageView.setImage(info.image());
    if (sharesBundle) {
        main.assetBundle = info.assetBundle;
        main.localizedName = info.productName;
        showPicturesOfBundle(caseImageView);
    }
    titleLabel_.setText(userInfo_.name.empty() ? info.productName : userInfo_.name);

    const ui::MediaPlayerView avView(page, "avView");
    // The film needs both a player view on this page and a path for this product; otherwise the
    // still pictures remain visible.
    if (!avView || info.loopMoviePath.empty()) return;
    avView.setHidden(false);
    page.outlet("picturesView").setHidden(true);
    movie_.emplace(statusLog, avView, ProductMovie::Files{.statusLoop = info.loopMoviePath});
}

void ProximityStatusViewController::viewDidAppear() {
    ProximityPage::viewDidAppear();
    // Set before the early return and the dismissal below, since reportResult measures the visible
    // time from here.
    viewAppearedTime_ = Program::current().engine.now();
    const auto main = mainController<ProximityCommonViewControllerProxy>();
    // The card may have gone while this page was still on its way in. CSGDismissReasonFinished is
    // the one reason that dismissWithType accepts once the controller is dismissed.
    if (!main || !main->didDisappear) return;
    statusLog.info("Force dismissing Main because Proxy disappeared");
    dismissWithType(CSGDismissReasonFinished);
}

void ProximityStatusViewController::viewDidDisappear() {
    ProximityPage::viewDidDisappear();
    movie_.reset();
    detach();
}

void ProximityStatusViewController::detach() {
    ProximityPage::detach();
    tracker_.reset();
}

void ProximityStatusViewController::_deviceFound(const SFDevice& device) {
    statusLog.info("Found %@", device);
    if (lidIsClosed(device)) {
        statusLog.info("Auto-dismiss on lid close: %@", device.bleDevice);
        return dismissWithType(CSGDismissReasonLidClosed);
    }
    // A strength of 0 is taken as no reading, so the last real value is kept for the record.
    if (device.bleDevice.rssi != 0) lastRSSI_ = device.bleDevice.rssi;
    if (device.bleDevice.smoothedRSSI != 0) lastSmoothedRSSI_ = device.bleDevice.smoothedRSSI;
    if (!device.name.empty()) titleLabel_.setText(device.name);
    takeLevels(BatteryLevels::of(device));
}

// Takes levels as fractions: "l" 0.5 with "c" 1 stands for a left bud at 50 % and a case at 100 %.
// The words may be in either case, and a value that is not a number counts as 0.
void ProximityStatusViewController::_testHandler(const Dictionary& words) {
    BatteryLevels levels;
    for (const auto& [word, value] : words) {
        const std::string place = lowerAscii(word);
        const double level = value.to<double>().value_or(0);
        if (place == "l" || place == "b") levels.left = level;
        if (place == "r" || place == "b") levels.right = level;
        if (place == "c") levels.ofCase = level;
    }
    takeLevels(levels);
}

// updateViewForLevels returns true when it has dealt with the levels itself; the gauges of this
// page are then left alone.
void ProximityStatusViewController::takeLevels(const BatteryLevels& levels) {
    const auto main = mainController<ProximityCommonViewControllerProxy>();
    if (main && !main->updateViewForLevels(levels)) _updateBatteryLevels(levels);
}

void ProximityStatusViewController::_updateBatteryLevels(const BatteryLevels& levels) {
    // Binds by position, so BatteryLevels must keep its members in the order left, right, case.
    const auto [left, right, ofCase] = levels;
    if (budsAreSplit(levels)) {
        statusLog.info("Update battery split: L %+.0f%%, R %+.0f%%, C %+.0f%%", 100 * left, 100 * right, 100 * ofCase);
        updateGauge("left", left);
        updateGauge("right", right);
        updateIndicator("left", left == 0);
        updateIndicator("right", right == 0);
    } else if (left == 0 && right == 0) {
        statusLog.info("Update battery main: C %+.0f%%", 100 * ofCase);
    } else {
        // Buds that are not split share one gauge, which shows the weaker: 0.82 and 0.78 give
        // 0.78, and -0.82 and -0.78 give -0.78. Taking the sign from the left bud is enough,
        // because budsAreSplit has ruled out buds of different signs.
        const double lower = std::min(std::abs(left), std::abs(right));
        statusLog.info("Update battery combined: B %.0f%%, C %.0f%%", 100 * lower, 100 * ofCase);
        updateGauge("both", std::copysign(lower, left));
    }
    updateGauge("case", ofCase);
}

// Once the controller is dismissed, further reasons are ignored, so that a late sighting or loss
// adds no second record. The actual reason goes only into the record; the controller is told
// CSGDismissReasonFinished whatever it was.
void ProximityStatusViewController::dismissWithType(CSGDismissReason reason, Task completion) {
    const auto main = mainController();
    if (!main) return statusLog.fault("### Dismiss without MainController?");
    if (main->dismissed() && reason != CSGDismissReasonFinished) return;
    reportResult(reason);
    main->dismiss(CSGDismissReasonFinished, std::move(completion));
}

void ProximityStatusViewController::reportResult(CSGDismissReason reason) const {
    const Instant now = Program::current().engine.now();
    // A page that never appeared counts as visible for 0 ms.
    const auto visibleMs = metrics::milliseconds<std::uint32_t>(toSeconds(now - viewAppearedTime_.value_or(now)));
    const auto dismissType = static_cast<std::uint32_t>(reason);
    const std::string session = userInfo_.sessionUUID.value_or("");

    QMTSharingProximityStatusResult record;
    record.sessionUUID = userInfo_.sessionUUID;
    record.rssi = lastRSSI_;
    record.smoothedRSSI = lastSmoothedRSSI_;
    record.dismissType = dismissType;
    record.visibleMs = visibleMs;
    SFQMTSubmit(metricID::proximityStatusResult, record);
    SFDashboardLogJSON({{"_cat", "PP"},
                        {"_op", "StatusResult"},
                        {"sid", session},
                        {"rssi", lastSmoothedRSSI_},
                        {"dismissType", dismissType},
                        {"visibleMs", visibleMs}});
    statusLog.warning("PP: StatusResult, ID %{public}@, RSSI %ld, dismissType %d, visibleMs %u", session,
                      lastSmoothedRSSI_, dismissType, visibleMs);
}
