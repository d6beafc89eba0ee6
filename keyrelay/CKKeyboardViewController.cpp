#include "keyrelay/CKKeyboardViewController.h"

#include <algorithm>

#include "keyrelay/KeyrelayLog.h"
#include "platform/ui/Bundle.h"

namespace {

// The pads for numbers, phone numbers, decimals and plain digits. They have no Return.
constexpr std::int64_t padTypes[] = {TextFieldTraits::keyboardNumberPad, 5, 8, 9};

// Empty for a plain Return, and for a type that has no name here.
std::string returnKeyTitle(std::int64_t type) {
    const std::string key = formatText("RETURN_KEY_%d", type), title = ui::Bundle::main()->localized(key);
    return title == key ? "" : title;
}

}  // namespace

CKKeyboardViewController::CKKeyboardViewController(ui::Page givenPage, const CRSessionInfo& sessionInfo,
                                                   std::shared_ptr<RemoteTextInputSystemSourceSession> sourceSession)
    : ViewController(std::move(givenPage)),
      placeholder_(sessionInfo.placeholderText.empty() ? ui::Bundle::main()->localized("REMOTE_KEYBOARD_PLACEHOLDER")
                                                       : sessionInfo.placeholderText) {
    const ui::ImageView appImageView(page, "appImageView");
    appImageView.setImage(sessionInfo.appImage);
    appImageView.setHidden(!sessionInfo.appImage);
    textField_.setPlaceholder(placeholder_);
    textField_.onChange([this, sourceSession] { sourceSession->textDidChange(textField_.text()); });
    page.on("doneButtonPressed", [sourceSession] {
        keyboardLog.info("Done button pressed");
        sourceSession->returnPressed();
    });
}

void CKKeyboardViewController::remoteFieldDidChange(const TextFieldState& state) {
    const TextFieldTraits& traits = state.documentTraits;
    const bool needsPad = std::ranges::count(padTypes, traits.keyboardType);
    textField_.setKeyboard(needsPad ? ui::TextField::Keyboard::digits : ui::TextField::Keyboard::letters);
    textField_.setAccessoryButton(needsPad ? ui::Bundle::main()->localized("DONE")
                                           : returnKeyTitle(traits.returnKeyType));
    textField_.setSecure(traits.secureTextEntry);
    if (state.text) textField_.setText(*state.text);
    textField_.setPlaceholder(traits.prompt.value_or(traits.title.value_or(placeholder_)));
}
