#pragma once

#include <optional>
#include <string>

// The setup agent's copy of its switches.
struct SetupPreferences {
    static constexpr int scanWithoutLimit = -1, scanSecondsMax = 100000;

    bool clientEnabled = false;
    int scanSeconds = 0;                          // in each period with the screen on; below 1 there is no limit
    std::optional<std::string> bleAuthTagFilter;  // in hexadecimal

    bool pwsGrantingEnabled = false, pwsAutoGrantingEnabled = false;
    bool cuffinSetupEnabled = false, watchMigrationEnabled = false;
    bool serverEnabled = false;

    bool repairEnabled = false, repairSilent = false;
    bool qdpEnabled = false, prefRepairAccounts = false, prefRepairVPN = false, prefRepairWiFi = false;

    void read();
};
