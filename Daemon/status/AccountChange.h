#pragma once

#include "platform/notices/NotificationCenter.h"

// What kStatusVelmarIDChanged says: the name of the account before and after the change, empty where nobody was signed
// in. They are equal when only something about the account has changed.
struct AccountChange {
    std::string before, after;
    bool signsIn = false;  // also the same account again, perhaps with a new password

    bool signsOut() const { return !before.empty() && after != before; }

    Dictionary userInfo() const { return {{"before", before}, {"after", after}, {"signsIn", signsIn}}; }
    static AccountChange in(const Notification& notification) {
        const Dictionary& info = notification.userInfo;
        return {info.get("before", ""), info.get("after", ""), info.get("signsIn", false)};
    }
};
