#include "keyrelay/CKPINEntryViewController.h"

#include "keyrelay/KeyrelayLog.h"
#include "platform/crypto/SecureBytes.h"
#include "platform/queues/Program.h"
#include "platform/ui/Bundle.h"
#include "platform/values/Text.h"

namespace {

constexpr std::size_t pinLength = 4;
constexpr const char* trialPIN = "7315";
constexpr Duration trialAnswerTime = 250ms, shakeTime = 700ms;
constexpr ui::Motion checkmarkMotion{.duration = 400ms};

}  // namespace

CKPINEntryViewController::CKPINEntryViewController(ui::Page givenPage, TryPIN tryPIN)
    : ViewController(std::move(givenPage)),
      tryPIN_(std::move(tryPIN)),
      shakeEnd_(Program::current().mainQueue, [this] { showWithFlags(0); }),
      trialTimer_(Program::current().mainQueue, [this] {
          passcodeField_.text() == trialPIN ? _handlePairingSucceededWithCompletion({}) : showWithFlags(SFPINFlagWrong);
      }) {
    passcodeField_.onChange([this] { handlePasscodeFieldTextChanged(); });
}

void CKPINEntryViewController::viewWillAppear() {
    showWithFlags(0);
    page.setFirstResponder(passcodeField_);
}

// No page counts a throttle down.
void CKPINEntryViewController::showWithFlags(std::uint32_t flags) {
    checkmarkView_.setAlpha(0);
    passcodeField_.setAlpha(1);
    if (!(flags & SFPINFlagWrong)) return passcodeField_.setText("");
    infoLabel_.setText(ui::Bundle::main()->localized("REMOTE_PIN_WRONG_LABEL"));
    infoLabel_.setTextColor(ui::Color::red);
    passcodeField_.shake();
    shakeEnd_.arm(shakeTime);
}

void CKPINEntryViewController::handlePasscodeFieldTextChanged() {
    std::string pin = passcodeField_.text();
    if (toCodePoints(pin).size() != pinLength) return;
    keyboardLog.info("PIN entered");
    tryPIN_ ? tryPIN_(pin) : trialTimer_.arm(trialAnswerTime);
    wipe(pin.data(), pin.size());
}

void CKPINEntryViewController::_handlePairingSucceededWithCompletion(Task completion) {
    keyboardLog.info("Pairing succeeded");
    shakeEnd_.cancel();
    page.resignFirstResponder();
    infoLabel_.setText(ui::Bundle::main()->localized("REMOTE_PAIRED_LABEL"));
    infoLabel_.setTextColor(ui::Color::text);
    const auto change = [this] {
        passcodeField_.setAlpha(0);
        checkmarkView_.setAlpha(1);
    };
    ui::animate(checkmarkMotion, change, std::move(completion));
}
