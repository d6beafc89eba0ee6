#pragma once

#include "Cardstage/common/PINEntryView.h"
#include "Cardstage/kit/CSGBaseViewController.h"
#include "platform/queues/Timer.h"

struct CodePageValues {
    std::string logWord = "Auth";
    std::size_t length = 4;
    bool alphaNumeric = false;
    std::string instructions = "AUTH_INSTRUCTIONS_TELVANE", incorrect = "AUTH_INCORRECT";  // keys
    bool hidesInfoWhileChecking = false;
    std::string testCode;  // empty: CSGTestPIN()

    std::function<void(const std::string& code)> tryCode;  // outside test modes
    Task testCodeAccepted;                                 // in a test mode, a second after the test code
    Task codeWasWrong;                                     // once for each prompt that says so; may be absent
};

// Asks for a code, and sends it when it is complete. Until the next prompt it then takes no input. Its outlets are
// infoLabel, pinEntryView and a spinner under any of the kit's names. See CSGBaseMainController::promptForCode().
class CodePage : public CSGBaseViewController {
public:
    CodePage(ui::Page page, CodePageValues values);

    // It acts at once, whether the page shows or not. No page counts a throttle down.
    void showWithFlags(std::uint32_t flags, std::int32_t throttleSeconds);
    void showKeyboard() { pinEntryView_.becomeFirstResponder(); }

    void viewWillAppear() override;
    void viewDidDisappear() override;

protected:
    bool isChecking() const { return !pinEntryView_.takesInput; }
    virtual void checkingDidChange() { setProgressHidden(!isChecking()); }  // also at each prompt
    void handleDismissButton() override;

private:
    void _handlePINEntered();
    void checkTestCode();

    const CodePageValues values_;
    const ui::Label infoLabel_{page, "infoLabel"};
    PINEntryView pinEntryView_{page, values_.length, values_.alphaNumeric};
    Timer testTimer_;
};
