#pragma once

#include <set>

#include "Daemon/status/StatusContext.h"

// Ends the daemon when the language changes, but not while a reason stands. For any queue.
class LanguageExit {
public:
    explicit LanguageExit(StatusContext& context) : context_(context) {}

    void watchLanguage();
    void addPreventExitForLocaleReason(const std::string& reason);
    void removePreventExitForLocaleReason(const std::string& reason);

private:
    void languageChanged();

    StatusContext& context_;
    std::mutex mutex_;
    std::set<std::string> preventExitReasons_;
    bool exitPending_ = false;
};
