/*
 * Leads the user from a start page through pairing and a password picker to a result page. The
 * card's appearance starts the discovery, and continuing from the start page starts the session;
 * after that the session's callbacks choose the next page. Codes go back through link_, and the
 * chosen password through credentialsHandler_. pickerState_ remembers how the picker ended, so
 * that a late error from the session can be told from the user's own cancellation. Dismissal drops
 * the link first, which silences those callbacks.
 */
#include "Cardstage/ProximityAutoFill/ProximityAutoFillMainController.h"

#include "Cardstage/PasswordPicker/PasswordPickerViewController.h"
#include "Cardstage/ProximityAutoFill/AutoFillLink.h"
#include "Cardstage/ProximityAutoFill/ProximityAutoFillPages.h"
#include "Cardstage/common/CodePage.h"
#include "Cardstage/common/KnownCode.h"
#include "Cardstage/common/scanner/VisualAuth.h"
#include "Cardstage/common/setup/SetupCards.h"
#include "Cardstage/kit/CSGLocalized.h"
#include "vuvidir/Errors.h"
#include "vuvidir/SFUtilities.h"

namespace {

using ProximityAutoFillAuthViewController = CodePage;

// Start page, the code, the picker, Done page. The link exists from the card's appearance until it is dismissed.
class ProximityAutoFillMainController final : public CSGBaseMainController, public PasswordPickerDelegate {
public:
    ProximityAutoFillMainController()
        : CSGBaseMainController({.log = proximityAutoFillLog,
                                 .pagebook = "ProximityAutoFill",
                                 .name = "ProximityAutoFill",
                                 .testModes = 3}) {}

private:
    // Moves from none to inProgress once and then to one of the two results; nothing sets it back,
    // so a card offers one picker at most. The order must match the names in showPasswordPickerUI,
    // which are indexed by it.
    enum class PickerState { none, inProgress, succeeded, canceled };

    void configure(const PLSRemoteAlertConfigurationContext&) override {
        _remoteViewControllerProxy->setAllowsAlertStacking(true);
        // The PIN is only stored here and waits for the session's first prompt. Without one pin_
        // stays empty, and the prompts go to the user.
        if (const SecureBytes pin = takeSecret(userInfo, "pin"); !pin.empty())
            pin_.emplace(asText(pin), [this](std::string code) {
                flow.log.info("Trying pre-supplied PIN");
                _tryPIN(code);
            });
    }

    void viewWillAppear() override {
        // The view can appear more than once, so an existing link is kept. After dismissal none is
        // made, or a discovery would run for a card that has ended.
        if (!link_ && !dismissed()) link_.emplace().deviceDiscoveryStart(userInfo.get("deviceAddress", ""));
    }

    std::shared_ptr<ui::ViewController> firstPage() override {
        return newPage<ProximityAutoFillStartViewController>(
            ui::Pagebook::startPage, guard([this] {
                // A test mode needs no peer: the code page comes after a second, with the same 0
                // and -1 that manual pairing uses.
                isInTestMode() ? afterTestDelay(*this, 1s, [this] { showPairingUIWithFlags(0, -1); }) : sessionStart();
            }));
    }

    // A given identifier wins and needs no discovery. Otherwise the result is empty until the
    // discovery has matched the address. The caller must have checked link_.
    std::optional<SFDevice> deviceForSession() const {
        if (!deviceIdentifier) return link_->device();
        SFDevice peer;
        peer.identifier = *deviceIdentifier;
        peer.contactIdentifier = userInfo.get("peerContactID", "");
        return peer;
    }

    void sessionStart() {
        if (!link_) return;
        const std::optional<SFDevice> peer = deviceForSession();
        // Nothing waits for the discovery here: if the device is not known when the user
        // continues, the card goes to the Done page with kSFStatusNotFound.
        if (!peer) {
            flow.log.error("### No device found to start session");
            return showDoneUI(ErrorWithSystemStatusF(kSFStatusNotFound, "No device found to start session"));
        }
        using Self = ProximityAutoFillMainController;
        // A plain this is enough, because link_ is a member and runs no handler after its own end.
        link_->sessionStart(*peer, {.promptForPIN = std::bind_front(&Self::_handlePromptForPINWithFlags, this),
                                    .pairingFinished = [this] { _handlePairingFinished(); },
                                    .promptForPicker = std::bind_front(&Self::showPasswordPickerUI, this),
                                    .completed = std::bind_front(&Self::sessionCompleted, this)});
    }

    // When the given PIN has failed, the user types one.
    void _handlePromptForPINWithFlags(std::uint32_t flags, std::int32_t throttleSeconds) {
        // A prompt with the wrong flag means the code was refused, so the given PIN is not offered
        // again. When answer returns true it has taken care of the prompt and no page is shown.
        if (pin_ && !(flags & SFPINFlagWrong) && pin_->answer(throttleSeconds)) return;
        // Clearing the offered bit sends a card that came with a PIN to the typing page, even if
        // the peer could be scanned.
        showPairingUIWithFlags(pin_ ? flags & ~VisualAuth::offeredFlag : flags, throttleSeconds);
    }

    void showPairingUIWithFlags(std::uint32_t flags, std::int32_t throttleSeconds) {
        flow.log.info("Prompt for PIN: 0x%X, %d throttle seconds", flags, throttleSeconds);
        // The scanner comes up only while there is no typing page. Once the user has turned to
        // typing, a later prompt stays there, although the peer still offers a scan.
        if ((flags & VisualAuth::offeredFlag) && !existingPage<ProximityAutoFillAuthViewController>("PINAuth"))
            return visualAuth_.prompt(vcNav, CSGLocalizedString("PROX_AUTOFILL_VISUAL_PAIRING_TITLE_PELLIX"),
                                      throttleSeconds);
        visualAuth_.dismissScanner();
        // The accepted test code opens the picker with an empty handler, as no session is waiting
        // for the password.
        promptForCode<ProximityAutoFillAuthViewController>(
            "PINAuth", flags, throttleSeconds,
            CodePageValues{.instructions = "PROX_AUTOFILL_PIN_INFO_TV",
                           .incorrect = "PROX_AUTOFILL_PIN_INCORRECT",
                           .hidesInfoWhileChecking = true,
                           .testCode = "7315",
                           .tryCode = guard([this](const std::string& pin) { _tryPIN(pin); }),
                           .testCodeAccepted = guard([this] { showPasswordPickerUI({}, {}); })});
    }

    void _tryPIN(const std::string& pin) {
        if (link_) link_->_tryPIN(pin);
    }

    void _handlePairingFinished() {
        visualAuth_.finish(guard([this] {
            if (const auto vcStart = existingPage<StartPage>(ui::Pagebook::startPage))
                vcStart->containerView.reactivate();
        }));
    }

    void showPasswordPickerUI(const SFAutoFillContext& asker, SFCredentialsHandler credentialsHandler) {
        if (dismissed()) return;
        // A second request on the same card, even after a finished picker, is a failure and not a
        // new choice.
        if (pickerState_ != PickerState::none) {
            constexpr std::string_view names[] = {"Invalid", "InProgress", "Succeeded", "Canceled"};
            flow.log.error("### Show picker UI with pickerState: %s", names[static_cast<int>(pickerState_)]);
            return showDoneUI(ErrorWithSystemStatusF(kSFStatusWrongState, "Password Picker state"));
        }
        // State and handler are stored before the picker is made, because the early exits below go
        // to handlePasswordPicked, which uses both.
        pickerState_ = PickerState::inProgress;
        credentialsHandler_ = std::move(credentialsHandler);
        // The delegate pointer shares ownership with the controller but points at its delegate
        // part.
        vcPicker_ = PasswordPickerViewController::make(
            asker, std::shared_ptr<PasswordPickerDelegate>(shared_from_this(), this));
        if (!vcPicker_) return handlePasswordPicked({});
        // The picker is presented only after authentication. A refusal counts as a cancellation,
        // so the peer is answered in either case.
        vcPicker_->authenticate(guard([this](bool success) {
            flow.log.info("Password picker authenticate to present: %s", success);
            if (!success) return handlePasswordPicked({});
            vcNav->presentViewController(vcPicker_, ui::Animated::yes,
                                         [log = flow.log] { log.info("Password picker completed presentation"); });
        }));
    }

    void passwordViewController(const PasswordPickerViewController& picker,
                                const std::optional<PickedCredential>& credential) override {
        flow.log.info("Selected credential: %@", credential ? "credential present" : "nil");
        // vcPicker_ is cleared when the Done page comes, so a late answer from a picker that has
        // been put away stops here.
        if (&picker != vcPicker_.get()) return flow.log.error("Received credential from unknown VC?");
        handlePasswordPicked(credential);
    }

    void passwordViewControllerDidFinish(const PasswordPickerViewController&) override {
        flow.log.info("Password picker VC finished");
    }

    // The peer hears of a cancellation too.
    void handlePasswordPicked(const std::optional<PickedCredential>& credential) {
        // On a cancellation the state becomes canceled, the handler gets an empty user, an empty
        // password and kSFStatusCancelled, and the Done page shows that same error.
        pickerState_ = credential ? PickerState::succeeded : PickerState::canceled;
        const Error error =
            credential ? Error() : ErrorWithSystemStatusF(kSFStatusCancelled, "User canceled from password picker");
        const PickedCredential picked = credential.value_or(PickedCredential());
        if (credential) flow.log.info("Passing selected credentials to session");
        // The member is emptied before the call, so the peer gets one answer at most.
        if (const auto handler = std::exchange(credentialsHandler_, nullptr))
            handler(picked.user, std::string(asText(picked.password)), error);
        else
            flow.log.error("### No handler for credentials?");
        showDoneUI(error);
    }

    // The Done page comes before the peer has confirmed the password, so this may still turn it into a failure.
    void sessionCompleted(const Error& error) {
        // After a cancellation the session may end with an error of its own, which would replace
        // the message already shown. A completion without an error changes nothing.
        if (error && pickerState_ != PickerState::canceled) showDoneUI(error);
    }

    void showDoneUI(Error error) {
        flow.log.info("Show Done UI with error: %@", error);
        // Only a success is turned into the test error; a real error keeps its own text.
        if (testMode.number == 2 && !error) error = ErrorWithSystemStatusF(-6700, "Test error case");
        visualAuth_.dismissScanner();
        // This can run twice on a card, after the picker and again when the session fails, so the
        // picker is taken out of the member and dismissed once.
        if (const auto picker = std::exchange(vcPicker_, nullptr)) picker->dismissViewController(ui::Animated::yes);
        const auto vcDone = pageNamed<ProximityAutoFillDoneViewController>("Done");
        vcDone->setError(error);
        show(vcDone);
    }

    void willDismiss(CSGDismissReason reason) override {
        flow.log.info("Ensuring stopped with dismiss: %s reason: %d", true, reason);
        // The link goes first, so that no session callback can ask for a page while the pages are
        // being released.
        link_.reset();
        visualAuth_.dismissScanner();
        vcPicker_ = nullptr;
        releasePages();
    }

    std::optional<AutoFillLink> link_;
    // Stays set after its code has failed, which is how later prompts know to leave the scanner
    // out.
    std::optional<KnownCode> pin_;
    // All three callbacks hold this, which works because the scanner is a member. Manual pairing
    // passes no flags, so the offered bit is clear and the typing page opens.
    VisualAuth visualAuth_{flow.log,
                           {.tryCode = [this](const std::string& code) { _tryPIN(code); },
                            .pairManually = [this] { showPairingUIWithFlags(0, -1); },
                            .cancel = [this](bool) { dismiss(CSGDismissReasonUserClosed); }}};
    PickerState pickerState_ = PickerState::none;
    std::shared_ptr<PasswordPickerViewController> vcPicker_;
    SFCredentialsHandler credentialsHandler_;
};

}  // namespace

ui::CardClasses proximityAutoFillCards() {
    return {ui::CardClasses::row<ProximityAutoFillMainController>("ProximityAutoFillMainController")};
}
