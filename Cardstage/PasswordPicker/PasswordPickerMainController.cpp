/*
 * Presents the password picker once the user has authenticated, and reports the outcome through
 * helper_. start() builds the picker and asks it to authenticate; the picker then answers through
 * the delegate methods, with a credential or with its end. A dismissal passes through willDismiss,
 * which sends the cancellation unless passwordPicked_ is set.
 */
#include "Cardstage/PasswordPicker/PasswordPickerMainController.h"

#include "Cardstage/PasswordPicker/PasswordPickerViewController.h"
#include "Cardstage/kit/CSGBaseMainController.h"
#include "platform/values/RecordFields.h"
#include "vuvidir/Errors.h"
#include "vuvidir/SFRemoteAutoFillSessionHelper.h"
#include "vuvidir/SFUtilities.h"

namespace {

// Has no page of its own: it presents the picker, and tells conveyd exactly one outcome, a credential or the
// cancellation.
class PasswordPickerMainController final : public CSGBaseMainController, public PasswordPickerDelegate {
public:
    PasswordPickerMainController()
        : CSGBaseMainController({.log = {"PasswordPickerController"}, .animatesSwipedAway = true}) {}

private:
    void configure(const PLSRemoteAlertConfigurationContext&) override {
        helper_.activateWithCompletion([this](const Error& error) {
            error ? flow.log.error("### Helper activate: %@", error) : flow.log.info("Helper activated");
        });
    }

    void _willAppearInRemoteViewController() override {
        CSGBaseMainController::_willAppearInRemoteViewController();
        _remoteViewControllerProxy->setAllowsAlertItems(true);
        _remoteViewControllerProxy->setAllowsAlertStacking(true);
        _remoteViewControllerProxy->setStatusBarHidden(false, 0s);
    }

    void start() override {
        // The aliasing constructor makes a pointer to the delegate base that shares ownership of
        // the whole card.
        vcPicker_ =
            PasswordPickerViewController::make(recordFields::decode<SFAutoFillContext>(userInfo),
                                               {std::shared_ptr<PasswordPickerDelegate>(shared_from_this(), this)});
        if (!vcPicker_) return dismiss(CSGDismissReasonNone);
        vcPicker_->authenticate(guard([this](bool success) {
            flow.log.info("Password picker authenticate to present: %s", success);
            // Authenticating takes the user's time, so the card may have been dismissed before the
            // answer; then the picker must not be presented.
            if (!success || dismissed()) return dismiss(CSGDismissReasonNone);
            // The log is copied so that the completion needs no card.
            presentViewController(vcPicker_, ui::Animated::yes,
                                  [log = flow.log] { log.info("Password picker completed presentation"); });
        }));
    }

    void passwordViewController(const PasswordPickerViewController& picker,
                                const std::optional<PickedCredential>& credential) override {
        if (&picker != vcPicker_.get()) return flow.log.error("Received credential from unknown VC?");
        // After a dismissal the cancellation has gone out already, and a credential would be a
        // second outcome.
        if (credential && !dismissed()) handlePasswordPicked(*credential);
    }

    void handlePasswordPicked(const PickedCredential& credential) {
        flow.log.info("Password picked");
        // Set before the dismissal that follows, or willDismiss would send a cancellation after
        // the credential.
        passwordPicked_ = true;
        helper_.serverDidPickUsername(credential.user, std::string(asText(credential.password)));
    }

    void passwordViewControllerDidFinish(const PasswordPickerViewController&) override {
        flow.log.info("Password picker VC finished");
        dismiss(CSGDismissReasonNone);
    }

    void willDismiss(CSGDismissReason reason) override {
        flow.log.info("Dismiss: %d", reason);
        if (passwordPicked_) return;
        // The empty user and password carry nothing; the error makes this a cancellation.
        helper_.serverDidPickUsername("", "",
                                      ErrorWithSystemStatusF(kSFStatusCancelled, "User did not select a credential"));
    }

    void stop() override {
        // willDismiss may still have to send through the helper, so it is invalidated here and not
        // there.
        helper_.invalidate();
        vcPicker_ = nullptr;
        _remoteViewControllerProxy->setStatusBarHidden(false, 0s);
    }

    SFRemoteAutoFillSessionHelper helper_;
    std::shared_ptr<PasswordPickerViewController> vcPicker_;
    bool passwordPicked_ = false;
};

}  // namespace

ui::CardClasses passwordPickerCards() {
    return {ui::CardClasses::row<PasswordPickerMainController>("PasswordPickerMainController")};
}
