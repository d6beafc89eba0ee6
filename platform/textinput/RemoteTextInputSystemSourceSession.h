#pragma once

#include <functional>

#include "platform/textinput/RemoteTextInputSystemDataPayload.h"

// Stands between a local text field and the far one that it mirrors: it makes edits of the user's typing, and passes
// the far field's state back. For one queue; its handlers run inside its functions.
class RemoteTextInputSystemSourceSession {
public:
    // The local field's end
    std::function<void(const TextFieldState&)> stateHandler;  // where the state has a text, show that
    void textDidChange(std::string text);                     // all of it; one beyond the bound is not sent
    void returnPressed();

    // The end of whoever carries the payloads
    std::function<void(const TextEdit&)> editHandler;
    void handleState(const TextFieldState& state);

private:
    std::string text_;  // what the far field has once all edits have arrived
};
