#include "Cardstage/common/CodePage.h"

#include "Cardstage/kit/CSGBaseMainController.h"
#include "Cardstage/kit/CSGLocalized.h"
#include "platform/queues/Program.h"
#include "vuvidir/nearby/SessionTypes.h"

CodePage::CodePage(ui::Page page, CodePageValues values)
    : CSGBaseViewController(std::move(page), values.logWord),
      values_(std::move(values)),
      testTimer_(Program::current().mainQueue, [this] { checkTestCode(); }) {
    infoLabel_.setText(CSGLocalizedString(values_.instructions));
    pinEntryView_.textChangedHandler = [this] {
        if (pinEntryView_.isFull()) _handlePINEntered();
    };
}

void CodePage::showWithFlags(std::uint32_t flags, std::int32_t) {
    const bool wasWrong = flags & SFPINFlagWrong;
    infoLabel_.setText(CSGLocalizedString(wasWrong ? values_.incorrect : values_.instructions));
    infoLabel_.setTextColor(wasWrong ? ui::Color::red : ui::Color::text);
    infoLabel_.setAlpha(1);
    pinEntryView_.setText("");
    pinEntryView_.takesInput = true;
    checkingDidChange();
    if (wasWrong && values_.codeWasWrong) values_.codeWasWrong();
}

void CodePage::viewWillAppear() {
    CSGBaseViewController::viewWillAppear();
    showKeyboard();
}

void CodePage::viewDidDisappear() {
    CSGBaseViewController::viewDidDisappear();
    testTimer_.cancel();
    pinEntryView_.setText("");
}

void CodePage::handleDismissButton() {
    pinEntryView_.setDisabled(true);
    CSGBaseViewController::handleDismissButton();
}

void CodePage::_handlePINEntered() {
    const auto main = mainController();
    if (!main) return;
    pinEntryView_.takesInput = false;
    if (values_.hidesInfoWhileChecking) infoLabel_.setAlpha(0);
    checkingDidChange();
    main->isInTestMode() ? testTimer_.arm(1s) : values_.tryCode(pinEntryView_.text());
}

void CodePage::checkTestCode() {
    const bool isRight = pinEntryView_.text() == (values_.testCode.empty() ? CSGTestPIN() : values_.testCode);
    isRight ? values_.testCodeAccepted() : showWithFlags(SFPINFlagWrong, -1);
}
