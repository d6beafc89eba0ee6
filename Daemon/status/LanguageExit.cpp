#include "Daemon/status/LanguageExit.h"

#include "platform/queues/Program.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/values/Text.h"
#include "vuvidir/Logs.h"

namespace {

std::string listed(const std::set<std::string>& reasons) {
    return "(" + join({reasons.begin(), reasons.end()}, ", ") + ")";
}

}  // namespace

void LanguageExit::watchLanguage() {
    context_.watch(facts::language, [this] { languageChanged(); });
}

void LanguageExit::languageChanged() {
    std::unique_lock lock(mutex_);
    const auto reasons = preventExitReasons_;
    exitPending_ = !reasons.empty();
    lock.unlock();

    if (!reasons.empty())
        return daemon_log.notice("Delaying exit for language change (reasons %{public}@)", listed(reasons));
    daemon_log.notice("Exiting for language change");
    context_.program.exit(0);
}

void LanguageExit::addPreventExitForLocaleReason(const std::string& reason) {
    std::unique_lock lock(mutex_);
    preventExitReasons_.insert(reason);
    const std::string reasons = listed(preventExitReasons_);
    lock.unlock();

    daemon_log.notice("Added reason to prevent locale change exit (reason %{public}@, reasons %{public}@)", reason,
                      reasons);
}

void LanguageExit::removePreventExitForLocaleReason(const std::string& reason) {
    std::unique_lock lock(mutex_);
    preventExitReasons_.erase(reason);
    const std::string reasons = listed(preventExitReasons_);
    const bool exits = preventExitReasons_.empty() && std::exchange(exitPending_, false);
    lock.unlock();

    daemon_log.notice("Removed reason to prevent locale change exit (reason %{public}@, reasons %{public}@)", reason,
                      reasons);
    if (!exits) return;
    daemon_log.notice("Exiting for language change -- delayed");
    context_.program.exit(0);
}
