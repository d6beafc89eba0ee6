#pragma once

#include "Cardstage/ProximityPairing/AccessoryTracker.h"
#include "Cardstage/ProximityPairing/ProductMovie.h"
#include "Cardstage/ProximityPairing/ProximityPage.h"
#include "Cardstage/ProximityPairing/ProximityViewType.h"
#include "vuvidir/SFBluetoothPairingSession.h"

class ProximityPairingViewControllerProxy;
struct CSGBluetoothDeviceUIInfo;

// The page that offers an accessory and pairs it, one attempt at a time; with films it then shows the batteries too.
// It is also the two pages that lead up to that when the accessory belongs to another device. On the main queue.
class ProximityPairingViewController final : public ProximityPage {
public:
    ProximityPairingViewController(ui::Page page, ProximityViewType type, AccessoryCardUserInfo userInfo);

    void viewWillAppear() override;
    void viewDidDisappear() override;
    void detach() override;

private:
    // `failing`: the attempt is over, but the failure shows only when the card is no longer dragged.
    enum class State { idle, connecting, failing, failed, done };
    enum class Sender { button, none };
    using Main = ProximityPairingViewControllerProxy;

    std::shared_ptr<Main> card() const;
    bool takesTapOutside() const override { return state_ != State::connecting; }
    void handleTapOutsideView() override;
    void handleDismissButton() override;
    void handleReportBugButton() const;

    void _showStart(bool autoStart);
    void startMovie(const CSGBluetoothDeviceUIInfo& info);
    void showTexts(const CSGBluetoothDeviceUIInfo& info) const;

    void _handleConnectButton(Sender sender);
    void startPairing();
    void _pairingComplete(const Error& error);
    void _showFailed();

    void _transitionToPostPair();
    void _transitionToTraining();
    void _transitionToStatusStart();
    void _transitionToStatusFadeIn();
    void fadeMovieOut(Task completion);
    Task whileAttached(Task step);

    void _deviceFound(const SFDevice& device);
    void considerForRepair(const SFDevice& device);
    void _updateBatteryUI() const;

    const ProximityViewType type_;
    const AccessoryCardUserInfo userInfo_;
    const ui::Label titleLabel_{page, "titleLabel"}, infoLabel_{page, "infoLabel"};
    const ui::ImageView imageView_{page, "imageView"}, errorImageView_{page, "errorImageView"};
    const ui::MediaPlayerView avView_{page, "avView"};
    const ui::Button connectButton_{page, "connectButton"}, reportBugButton_{page, "reportBugButton"};
    const ui::Progress connectingLabel_{page, "connectingLabel"};

    State state_ = State::idle;
    std::optional<AccessoryTracker> tracker_;
    std::optional<SFDevice> pairingDevice_;
    std::optional<SFBluetoothPairingSession> pairingSession_;
    std::optional<ProductMovie> movie_;
};
