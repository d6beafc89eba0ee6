#pragma once

#include <set>

#include "platform/queues/Timer.h"
#include "platform/settings/Facts.h"
#include "platform/settings/SettingsFile.h"

// The home process's share of the fact `display-layout`. It notes which elements are its own, so that its next life
// can remove them; those that somebody else has put there are never touched.
class DisplayLayout {
public:
    DisplayLayout();

    Subscription hold(std::string element);

private:
    void write();
    Result<void> store();

    Program& program_;
    const SettingsFile notes_;
    Timer retry_;
    std::multiset<std::string> wanted_;
    std::optional<std::vector<std::string>> own_;  // once the notes could be read
};
