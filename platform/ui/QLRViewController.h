#pragma once

#include "platform/queues/Timer.h"
#include "platform/ui/Bundle.h"
#include "platform/ui/ViewController.h"

// What is known of an attached stylus.
struct QLRDeviceState {
    std::string name;
    double batteryLevel = 0;  // from 0 to 1
    bool batteryLevelUnknown = true;
    std::uint64_t edge = 0, orientation = 0;  // of the screen where it is attached; the views look the same at each
};

struct QLRViewControllerAppearanceDelegate {
    virtual ~QLRViewControllerAppearanceDelegate() = default;
    virtual void viewControllerDidDismiss() = 0;
};

// A pill or a card about a stylus. Whoever makes it presents it; it takes itself away when it is told to, when its time
// is over, or when the user swipes it off the screen. However it went, its appearance delegate hears of it once, and
// never inside a call. On the main queue.
class QLRViewController : public ui::ViewController {
public:
    virtual void setDeviceState(const QLRDeviceState& state);
    void setAppearanceDelegate(std::weak_ptr<QLRViewControllerAppearanceDelegate> delegate);

    void dismissPill();
    bool isLeaving() const { return isLeaving_; }

protected:
    explicit QLRViewController(std::string_view identifier);

    void setTimeLimit(std::optional<Duration> limit);  // from now on; nothing: it stays
    void setAction(Task tapped);                       // of the whole pill; empty: it takes no tap
    std::string text(std::string_view key) const { return bundle_->localized(key); }

    const ui::Label nameLabel{page, "nameLabel"}, detailLabel{page, "detailLabel"};

private:
    QLRViewController(std::string_view identifier, std::shared_ptr<ui::Bundle> bundle);
    void viewDidDisappear() override;
    void pull(double distance);
    void letGo(double pointsPerSecond);
    void reportDismissal();

    const std::shared_ptr<ui::Bundle> bundle_;
    const double wayOut_;  // -1: up, as pills go; 1: down
    double pulled_ = 0;
    bool isLeaving_ = false, hasReported_ = false;
    std::weak_ptr<QLRViewControllerAppearanceDelegate> appearanceDelegate_;
    Timer timeUp_;
};

// Asks to unlock the device, and stays until it is told to go.
class QLRLockScreenViewController final : public QLRViewController {
public:
    QLRLockScreenViewController();
};

struct QLRAirplaneModeBluetoothDelegate {
    virtual ~QLRAirplaneModeBluetoothDelegate() = default;
    virtual void didRequestEnablingBluetooth() = 0;
};

// Asks to turn Bluetooth on, likewise.
class QLRAirplaneModeViewController final : public QLRViewController {
public:
    explicit QLRAirplaneModeViewController(std::weak_ptr<QLRAirplaneModeBluetoothDelegate> delegate);
};
