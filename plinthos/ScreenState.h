#pragma once

#include "platform/settings/Facts.h"

// Whether the screen is on and whether it is locked, from the facts. Main queue, like all of the home process.
class ScreenState {
public:
    struct Change {
        bool wentDark;  // it went off, or got locked
        bool unlocked;
    };

    explicit ScreenState(std::function<void(Change)> changed);

    bool on() const { return on_; }
    bool locked() const { return locked_; }

    // Catches up at once with a change that has yet to be announced, so that it cannot hit what is asked for after it.
    void refresh();

private:
    void observe();

    const Facts facts_;
    const std::function<void(Change)> changed_;
    bool on_, locked_;
    Subscription onChanges_, lockChanges_;
    Lifetime lifetime_;
};
