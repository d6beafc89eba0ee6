#pragma once

#include <string>

// What the home process knows of an app, or of any program that was suspended.
struct ApplicationInfo {
    enum class State { gone = 1, suspended = 2, background = 4, frontmost = 8 };

    std::string bundleIdentifier;
    int process = 0;  // 0: the app has no program, and is only a page
    State state = State::gone;

    bool operator==(const ApplicationInfo&) const = default;
    static void fields(auto& info, auto field) {
        field("bundleIdentifier", info.bundleIdentifier);
        field("process", info.process);
        field("state", info.state);
    }
};

// An app's state as it sees it itself. It is inactive in front of a screen that is locked or off.
enum class ApplicationState { background, inactive, active };

enum class LaunchInto { foreground, background };
