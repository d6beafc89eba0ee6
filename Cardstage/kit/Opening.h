#pragma once

#include <string>
#include <string_view>

#include "platform/log/Log.h"

// Leaving a card for another app. On the main queue.

// The settings, for a program that has no page of its own there.
inline constexpr std::string_view CSGSettingsURL = "settings:";

// As a sensitive URL. A failure is only logged.
void CSGOpenSettings(const Log& log, const std::string& url);

// What the report app is told of a failure, on internal builds.
struct ProblemReport {
    std::string title;
    std::string componentName;
    std::string componentID = "1001";
    std::string classification = "Major";
    std::string extensionIdentifiers = "com.velmar.DiagnosticExtensions.Bluetooth";
    std::string keywords;  // empty: the report has no such field

    std::string url() const;
    void open(const Log& log) const;  // the card stays up
};
