#include "Cardstage/common/PINEntryView.h"

#include "platform/crypto/SecureBytes.h"
#include "platform/ui/Locale.h"
#include "platform/values/Text.h"

PINEntryView::PINEntryView(ui::Page& page, std::size_t length, bool alphaNumeric) : page_(page), length_(length) {
    boxes_.setLength(length);
    boxes_.setKeyboard(alphaNumeric ? ui::TextField::Keyboard::letters : ui::TextField::Keyboard::digits);
    boxes_.setKeyInput([this](const std::string& text) { insertText(text); }, [this] { deleteBackward(); });
}

PINEntryView::~PINEntryView() { wipe(text_.data(), text_.size()); }

void PINEntryView::setText(const std::string& text) {
    replaceText(toUtf8(toCodePoints(ui::upperCased(text)).substr(0, length_)));
}

bool PINEntryView::isFull() const { return toCodePoints(text_).size() == length_; }

void PINEntryView::insertText(const std::string& text) {
    if (takesInput && !isFull()) setText(text_ + text);
}

void PINEntryView::deleteBackward() {
    if (takesInput && !text_.empty()) replaceText(ui::withoutLastCharacter(text_));
}

void PINEntryView::setDisabled(bool disabled) {
    boxes_.setEnabled(!disabled);
    disabled ? page_.resignFirstResponder() : page_.setFirstResponder(boxes_);
}

void PINEntryView::replaceText(std::string text) {
    wipe(text_.data(), text_.size());
    text_ = std::move(text);
    boxes_.setText(text_);
    if (textChangedHandler) textChangedHandler();
}
