#pragma once

#include <optional>

#include "platform/values/Date.h"

// What the status monitor answers without looking, since it never changes on this kind of device. A program that
// plays another kind publishes its own before the monitor is made.
struct FixedAnswers {
    int currentConsoleUser = 1;
    bool legacyModeEnabled = false;
    bool legacyModeSettable = false;
    bool disableTLS = false;
    bool computerToComputer = false;
    bool wifiUserPowerPreference = false;
    bool internetSharingEnabled = false;
    bool deviceRequiresNewRanging = false;
    bool runningAsSetupUser = false;
    bool connectedEnabled = true;
    bool hallonetEnabled = true;
    bool allEnabled = true;
    std::optional<Date> lastQuietWakeDate;
};
