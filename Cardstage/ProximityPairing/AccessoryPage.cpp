/*
 * Runs an accessory page from its appearance to its end. Appearing starts a tracker and shows the
 * product; from then on sightings, a loss or an unlock call back into the page. The tracker and
 * the unlock observer both hold `this`, so neither may outlive it.
 */
#include "Cardstage/ProximityPairing/AccessoryPage.h"

#include "Cardstage/ProximityPairing/ProximityPairingViewControllerProxy.h"
#include "Cardstage/common/UnlockRequest.h"
#include "Cardstage/kit/CSGLocalized.h"
#include "vuvidir/Errors.h"
#include "vuvidir/HeadphoneProducts.h"
#include "vuvidir/SFUtilities.h"

AccessoryPage::AccessoryPage(ui::Page page, AccessoryCardUserInfo userInfo, std::uint32_t infoFlags,
                             AccessoryTracker::Follows follows)
    : ProximityPage(std::move(page), "Pair"),
      userInfo(std::move(userInfo)),
      infoFlags_(infoFlags | CSGBluetoothDeviceInfoFlags::Movies),
      follows_(follows) {}

std::shared_ptr<ProximityPairingViewControllerProxy> AccessoryPage::card() const {
    return mainController<ProximityPairingViewControllerProxy>();
}

void AccessoryPage::viewWillAppear() {
    // _showStart uses card() without a test, so a detached page must turn back here.
    if (!card()) return;
    logAppearanceAndHideStatusBar();
    follow(follows_);
    // Repair pages only lead to the page that pairs.
    _showStart(userInfo.autoStart && !userInfo.repairMode);
}

void AccessoryPage::viewDidDisappear() {
    ProximityPage::viewDidDisappear();
    movie_.reset();
    detach();
}

void AccessoryPage::detach() {
    ProximityPage::detach();
    // Without the tracker no sighting or loss can reach a page that has no card any more.
    tracker_.reset();
}

void AccessoryPage::_showStart(bool autoStart) {
    log().info("Showing start view: type %d %{public}s", static_cast<int>(card()->viewType),
               autoStart ? "(auto-start)" : "");
    product_ = CSGBluetoothDeviceInfoToUIInfoEx(userInfo.shownProduct(), userInfo.colorCode, infoFlags_);
    card()->localizedName = product_.productName;
    imageView.setImage(product_.image());
    if (userInfo.pid == headphones::sportEarbuds) {
        card()->assetBundle = product_.assetBundle;
        showPicturesOfBundle(imageView);
    }
    // A film is made once, so showing the start again does not interrupt it. Both paths must be
    // there, even in repair mode, where the intro is then left out and the loop begins at once.
    if (!movie_ && avView && !product_.introMoviePath.empty() && !product_.connectLoopMoviePath.empty())
        movie_.emplace(log(), avView,
                       ProductMovie::Files{userInfo.repairMode ? "" : product_.introMoviePath,
                                           product_.connectLoopMoviePath, product_.loopMoviePath});
    avView.setHidden(!movie_);
    imageView.setHidden(movie_.has_value());
    titleConnectButton();
    // The device may be unlocked without this button, and its title must follow.
    unlocks_ = observeUnlock([this] { titleConnectButton(); });
}

void AccessoryPage::titleConnectButton() {
    const std::string connect = isLockedWithPasscode() ? "UNLOCK_TO_CONNECT" : "CONNECT";
    // A locked Fennamoor device, for example, gets "UNLOCK_TO_CONNECT_FENNAMOOR".
    connectButton.setTitle(CSGLocalizedString(SFIsFennamoorDevice() ? connect + "_FENNAMOOR" : connect));
}

void AccessoryPage::follow(AccessoryTracker::Follows follows) {
    // Emplacing ends an earlier tracker first, so a page can change whom it follows at any time.
    tracker_.emplace(
        log(), userInfo,
        AccessoryTracker::Handlers{.sighted = [this](const SFDevice& device) { _deviceFound(device); },
                                   .lost = [this](const SFDevice&) { dismissWithType(CSGDismissReasonDeviceLost); }},
        follows);
}

void AccessoryPage::_deviceFound(const SFDevice& device) {
    if (!lidIsClosed(device)) return;
    log().info("Auto-dismiss on lid close: %@", device.bleDevice);
    dismissWithType(CSGDismissReasonLidClosed);
}

void AccessoryPage::handleDismissButton() {
    // The outcome is settled before the base class acts. An earlier one stays, so closing a failed
    // card keeps the code of the failure.
    if (card()) card()->result.userLeft(kSFStatusCancelled);
    ProximityPage::handleDismissButton();
}

void AccessoryPage::handleTapOutsideView() {
    if (card()) card()->result.userLeft(kSFStatusCancelled);
    ProximityPage::handleTapOutsideView();
}
