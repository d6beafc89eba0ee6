#pragma once

#include "Cardstage/ProximityPairing/AccessoryTracker.h"
#include "Cardstage/ProximityPairing/ProductMovie.h"
#include "Cardstage/ProximityPairing/ProximityPage.h"
#include "Cardstage/kit/CSGDeviceInfo.h"

class ProximityPairingViewControllerProxy;

// A page of the pairing card about one accessory: its picture or film, a title, a text, and often a Connect button. It
// closes the card with the accessory's lid, or when the accessory has gone. On the main queue.
class AccessoryPage : public ProximityPage {
public:
    void viewWillAppear() override;
    void viewDidDisappear() override;
    void detach() override;

protected:
    // The flags choose the picture, and are CSGBluetoothDeviceInfoFlags.
    AccessoryPage(ui::Page page, AccessoryCardUserInfo userInfo, std::uint32_t infoFlags,
                  AccessoryTracker::Follows follows = AccessoryTracker::Follows::thisOne);

    // nullptr once it is detached.
    std::shared_ptr<ProximityPairingViewControllerProxy> card() const;

    virtual void _showStart(bool autoStart);  // shows the product; a page adds its texts
    void titleConnectButton();                // until unlocks_ is cancelled
    void follow(AccessoryTracker::Follows follows);
    virtual void _deviceFound(const SFDevice& device);
    void handleDismissButton() override;
    void handleTapOutsideView() override;

    const AccessoryCardUserInfo userInfo;
    const ui::Label titleLabel{page, "titleLabel"}, infoLabel{page, "infoLabel"};
    const ui::ImageView imageView{page, "imageView"};
    const ui::MediaPlayerView avView{page, "avView"};
    const ui::Button connectButton{page, "connectButton"};
    CSGBluetoothDeviceUIInfo product_;
    std::optional<ProductMovie> movie_;
    std::optional<AccessoryTracker> tracker_;
    Subscription unlocks_;

private:
    const std::uint32_t infoFlags_;
    const AccessoryTracker::Follows follows_;
};
