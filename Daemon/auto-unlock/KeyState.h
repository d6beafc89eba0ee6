#pragma once

#include "platform/values/Error.h"

// What decides whether a watch may unlock a computer, as it is at this moment: the status monitor lags behind.
struct KeyState {
    static KeyState current();

    bool hasPasscode = false, unlocked = false, onWrist = false, wristDetectDisabled = false, lost = false;

    Error refusal() const;  // no error while it may; managed configuration has a say too
    bool operator==(const KeyState&) const = default;
};
