#pragma once

#include "platform/plinthos/Screen.h"

// Turns what a person says into an action on a screen. An error says what is there instead.
namespace screen {

struct Gesture {
    LayerNumber layer = 0;
    Action action;
};

// On a button or a picker's row or a field, by its text or outlet. The uppermost that is within reach wins.
Result<Gesture> tapOn(const Screen& screen, std::string_view name);
// Type, backspace or submit, in the field that has the focus.
Result<Gesture> inFocusedField(const Screen& screen, Action::Kind kind, std::string text = {});
// Holds a code to the scanner that is up.
Result<Gesture> showToScanner(const Screen& screen, std::string code);
// Tap beside, drag or drop, on the uppermost page that covers the screen.
Result<Gesture> onTopPage(const Screen& screen, Action::Kind kind, double number = 0);

// What a screen reader calls an element that takes taps.
std::string nameOfButton(const Element& button);
// The button over the keyboard of a field that has the focus, which submits it. Empty where there is none.
std::string accessoryOf(const Element& element);

}  // namespace screen
