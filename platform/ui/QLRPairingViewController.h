#pragma once

#include "platform/ui/Player.h"
#include "platform/ui/QLRViewController.h"

struct QLRPairingViewControllerDelegate {
    virtual ~QLRPairingViewControllerDelegate() = default;
    virtual void didTapToPairQuillo() = 0;
    virtual void didTapCancelPairing() {}                       // the card's cross; it goes
    virtual void didCompleteOneRevolutionOfSpinningQuillo() {}  // the first one
};

// A stylus is being paired, or shows its charge. As a card it has a picture of the turning stylus and says how it
// ended; as a pill it is one line, and with its charge it goes by itself.
class QLRPairingViewController final : public QLRViewController {
public:
    enum class Form { pill, card };
    static constexpr Duration chargeTime = 3s, resultTime = 1600ms, oneRevolution = 1s;

    explicit QLRPairingViewController(Form form);

    void setDeviceState(const QLRDeviceState& state) override;
    void setDelegate(std::weak_ptr<QLRPairingViewControllerDelegate> delegate) { delegate_ = std::move(delegate); }

    void pairingStarted() { show(Step::connecting); }
    void showPairingPrompt() { show(Step::asking); }
    void showGenericBatteryUI() { show(Step::connecting, chargeTime); }  // the charge is not known yet
    void pairingSucceeded() { show(Step::paired, form_ == Form::card ? resultTime : chargeTime); }
    void pairingFailed();  // a pill just goes

private:
    enum class Step { connecting, asking, paired, failed };

    void viewWillAppear() override;
    // A card says nothing after its end. A pill may be needed again.
    bool isOver() const { return form_ == Form::card && (step_ == Step::paired || step_ == Step::failed); }
    void show(Step step, std::optional<Duration> timeLimit = {});
    void update() const;
    void updatePill(const std::string& charge) const;
    void updateCard(const std::string& charge) const;
    void cancel();
    void tapToPair();

    const Form form_;
    Step step_ = Step::connecting;
    QLRDeviceState state_;
    std::weak_ptr<QLRPairingViewControllerDelegate> delegate_;
    const ui::Label titleLabel_{page, "titleLabel"}, infoLabel_{page, "infoLabel"};
    const ui::Button pairButton_{page, "pairButton"};
    const ui::Progress progressView_{page, "progressView"};
    const ui::MediaPlayerView stylusView_{page, "stylusView"};
    std::optional<ui::PlayerLooper> turning_;
};
