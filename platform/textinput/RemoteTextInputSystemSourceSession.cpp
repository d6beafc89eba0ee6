/*
 * Turns each new whole text of the local field into one edit for the far field, and takes the far
 * field's states in. Both directions meet in text_, against which the next edit is computed.
 */
#include "platform/textinput/RemoteTextInputSystemSourceSession.h"

#include "platform/textinput/Graphemes.h"

namespace {

TextEdit editBetween(std::string_view before, std::string_view after) {
    // From "ab" to "abc" this inserts "c". Equal texts would give an empty insert, but
    // textDidChange() has returned by then.
    if (after.starts_with(before)) return {TextOperation::insert, std::string(after.substr(before.size()))};
    if (after == withoutLastGrapheme(before)) return {TextOperation::backspace};
    return after.empty() ? TextEdit{TextOperation::clear} : TextEdit{TextOperation::set, std::string(after)};
}

}  // namespace

void RemoteTextInputSystemSourceSession::textDidChange(std::string text) {
    if (text == text_ || !TextEdit{TextOperation::set, text}.isValid()) return;
    const TextEdit edit = editBetween(text_, text);
    // Stored before the handler runs, so that a state which comes back from inside it is not
    // overwritten.
    text_ = std::move(text);
    if (const auto handler = editHandler) handler(edit);
}

void RemoteTextInputSystemSourceSession::returnPressed() {
    if (const auto handler = editHandler) handler({TextOperation::commit});
}

void RemoteTextInputSystemSourceSession::handleState(const TextFieldState& state) {
    if (state.text) text_ = *state.text;
    if (const auto handler = stateHandler) handler(state);
}
