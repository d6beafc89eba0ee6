#pragma once

#include "keyrelay/CRSessionInfo.h"
#include "platform/textinput/RemoteTextInputSystemSourceSession.h"
#include "platform/ui/ViewController.h"

// A text field that mirrors the far one; what is typed goes there through the source session. On the main queue.
class CKKeyboardViewController final : public ui::ViewController {
public:
    CKKeyboardViewController(ui::Page page, const CRSessionInfo& sessionInfo,
                             std::shared_ptr<RemoteTextInputSystemSourceSession> sourceSession);

    void remoteFieldDidChange(const TextFieldState& state);
    void viewWillAppear() override { page.setFirstResponder(textField_); }

private:
    const ui::TextField textField_{page, "textField"};
    const std::string placeholder_;  // for a field that says nothing of itself
};
