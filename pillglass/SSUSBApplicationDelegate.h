#pragma once

#include "platform/ui/QLRPairingViewController.h"
#include "vuvidir/SFR509SetupObserver.h"

// Shows one pill at a time, as conveyd says, and sends the user's taps back. A pill that was told to go is up until it
// reports that it has gone; what is asked for meanwhile follows then, and of several things the last. The program's one
// delegate; on the main queue.
class SSUSBApplicationDelegate final : public std::enable_shared_from_this<SSUSBApplicationDelegate>,
                                       public SFR509UIProtocol,
                                       public QLRViewControllerAppearanceDelegate,
                                       public QLRAirplaneModeBluetoothDelegate,
                                       public QLRPairingViewControllerDelegate {
public:
    SSUSBApplicationDelegate();  // from here on the program is not idle

    void getGoing();

private:
    enum class Operation { none, unlockPrompt, chargingStatus, pairingStarted, pairConsentPrompt };

    void updateDeviceInfoWithName(std::string name, double batteryLevel, bool batteryLevelKnown, std::uint64_t edge,
                                  std::uint64_t orientation) override;
    void showPairingStarted() override;
    void showEnableBluetoothPill() override;
    void showPairingFailure() override;
    void showSubsequentPairSuccess() override;
    void showChargingStatus() override;
    void dismissChargingStatus() override;
    void showUnlockPrompt() override;
    void showPairConsentPrompt() override;
    void dismissUnlockPrompt() override;
    void dismissBTPrompt() override;
    void dismissUIAnimated(bool animated) override;
    void stopUIService() override;

    void viewControllerDidDismiss() override;
    void didRequestEnablingBluetooth() override;
    void didTapToPairQuillo() override;

    // False: another pill is up.
    bool present(const std::shared_ptr<QLRViewController>& pill, ui::Animated animated);
    // The one that is up, or a new one; nullptr if another pill is, or if it is just going.
    std::shared_ptr<QLRPairingViewController> pairingView(ui::Animated animated);
    void setPendingOperation(Operation operation);
    void forgetPendingOperation(Operation operation);

    Subscription transaction_, service_;
    SFR509SetupObserver r509Observer_{*this};
    Subscription r509ChargingWindow_;
    std::weak_ptr<QLRViewController> pill_;  // what the window shows: one of these three
    std::weak_ptr<QLRPairingViewController> displayViewController_;
    std::weak_ptr<QLRLockScreenViewController> lockVC_;
    std::weak_ptr<QLRAirplaneModeViewController> enableBluetoothVC_;
    QLRDeviceState deviceState_;
    Operation currentOperation_ = Operation::none, pendingOperation_ = Operation::none;
};
