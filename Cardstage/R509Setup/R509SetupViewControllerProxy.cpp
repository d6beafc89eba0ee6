#include "Cardstage/R509Setup/R509SetupViewControllerProxy.h"

#include "Cardstage/kit/CSGBaseMainController.h"
#include "platform/queues/Program.h"
#include "platform/ui/QLRPairingViewController.h"
#include "vuvidir/Logs.h"
#include "vuvidir/SFR509SetupObserver.h"

namespace {

void note(std::string_view message) { r509_log.notice("CSG: %{public}@", message); }

class R509SetupViewControllerProxy final : public CSGBaseMainController,
                                           public SFR509UIProtocol,
                                           public QLRPairingViewControllerDelegate,
                                           public QLRViewControllerAppearanceDelegate {
public:
    R509SetupViewControllerProxy() : CSGBaseMainController({.log = r509_log, .logWord = "CSG: Proxy"}) {}

private:
    std::uint64_t desiredHomeButtonEvents() const override { return PLUIRemoteAlertButtonAction::homeButton; }
    ui::OrientationMask supportedInterfaceOrientations() const override { return ui::allOrientations; }

    void start() override { pairingAgentObserver_.activate(); }
    void stop() override { pairingAgentObserver_.invalidate(); }

    // From conveyd.

    void updateDeviceInfoWithName(std::string name, double batteryLevel, bool batteryLevelKnown, std::uint64_t edge,
                                  std::uint64_t orientation) override {
        note(formatText("updateDeviceInfo. batteryLevel: %g. name: %@", batteryLevel, name));
        const bool isFirst = !presentedPairingVC_;
        if (isFirst) {
            presentedPairingVC_ = std::make_shared<QLRPairingViewController>(QLRPairingViewController::Form::card);
            const auto self = std::static_pointer_cast<R509SetupViewControllerProxy>(shared_from_this());
            presentedPairingVC_->setAppearanceDelegate(self);
            presentedPairingVC_->setDelegate(self);
        }
        presentedPairingVC_->setDeviceState({std::move(name), batteryLevel, !batteryLevelKnown, edge, orientation});
        if (isFirst && presented_) present();
    }

    void showPairingStarted() override {
        note("showPairingStarted");
        if (!std::exchange(presented_, true)) present();
        if (presentedPairingVC_) presentedPairingVC_->pairingStarted();
    }

    // It has its own ways out.
    void present() {
        if (!presentedPairingVC_) return;
        _remoteViewControllerProxy->setStatusBarHidden(true, {});
        _remoteViewControllerProxy->setDesiredHardwareButtonEvents(0);
        presentViewController(presentedPairingVC_, ui::Animated::yes);
    }

    void showPairConsentPrompt() override {
        note("showPairConsentPrompt");
        daemonAskedForAlert_ = true;
        showAlertIfNeeded();
    }

    void showPairingSuccess() override {
        note("showPairingSuccess");
        if (presentedPairingVC_) presentedPairingVC_->pairingSucceeded();
    }
    void showSubsequentPairSuccess() override {
        note("showSubsequentPairingSuccess");
        if (presentedPairingVC_) presentedPairingVC_->pairingSucceeded();
    }
    void showPairingFailure() override {
        note("showPairingFailure");
        if (presentedPairingVC_) presentedPairingVC_->pairingFailed();
    }

    void dismissUIAnimated(bool) override {
        note("dismissUI");
        dismiss(CSGDismissReasonNone);
    }
    void stopUIService() override { Program::current().exit(0); }

    // From the pairing view.

    void didTapToPairQuillo() override {
        note("didTapToPairQuillo");
        pairingAgentObserver_.pairTapped();
    }
    void didTapCancelPairing() override {
        note("didTapCancelPairing");
        showPairingFailure();
    }
    void didCompleteOneRevolutionOfSpinningQuillo() override {
        didCompleteOneRotation_ = true;
        showAlertIfNeeded();
    }
    void viewControllerDidDismiss() override {
        dismiss(CSGDismissReasonNone);
        note("viewControllerDidDismiss");
    }

    // Once, when conveyd has asked and the stylus has turned.
    void showAlertIfNeeded() {
        if (showedAlert_) return;
        if (!daemonAskedForAlert_) return note("showAlertIfNeeded - daemonAskedForAlert is false.");
        if (!didCompleteOneRotation_) return note("showAlertIfNeeded - didCompleteOneRotation is false.");
        note("showAlertIfNeeded - showing alert");
        showedAlert_ = true;
        if (presentedPairingVC_) presentedPairingVC_->showPairingPrompt();
    }

    bool presented_ = false, showedAlert_ = false, daemonAskedForAlert_ = false, didCompleteOneRotation_ = false;
    std::shared_ptr<QLRPairingViewController> presentedPairingVC_;
    SFR509SetupObserver pairingAgentObserver_{*this};
};

}  // namespace

ui::CardClasses stylusCards() {
    return {ui::CardClasses::row<R509SetupViewControllerProxy>("Cardstage.R509SetupViewControllerProxy")};
}
