#pragma once

#include "Cardstage/ProximityPairing/AccessoryPage.h"
#include "vuvidir/SFBluetoothPairingSession.h"

// The page that offers an accessory and pairs it, one attempt at a time; with films it then shows the batteries too. On
// the main queue.
class ProximityPairingViewController final : public AccessoryPage {
public:
    ProximityPairingViewController(ui::Page page, AccessoryCardUserInfo userInfo);

    void viewWillAppear() override;
    void detach() override;

private:
    // `unlocking`: until conveyd shows another card in place of this one. `failing`: the attempt is over, but the
    // failure shows only when the card is no longer dragged.
    enum class State { idle, unlocking, connecting, failing, failed, done };
    enum class Sender { button, none };

    bool shouldReceiveTouch() const override { return state_ != State::connecting; }
    void handleReportBugButton() const;

    void _showStart(bool autoStart) override;
    void fadeTextsIn();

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

    void _deviceFound(const SFDevice& device) override;
    void _updateBatteryUI() const;

    const ui::ImageView errorImageView_{page, "errorImageView"};
    const ui::Button reportBugButton_{page, "reportBugButton"};
    const ui::Progress connectingLabel_{page, "connectingLabel"};
    State state_ = State::idle;
    std::optional<SFDevice> pairingDevice_;
    std::optional<SFBluetoothPairingSession> pairingSession_;
};
