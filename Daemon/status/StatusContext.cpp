#include "Daemon/status/StatusContext.h"

#include "Daemon/status/SDStatusMonitor.h"

Task StatusContext::whileAlive(Task task) const {
    return weakly(&monitor, [task = std::move(task)](SDStatusMonitor&) { task(); });
}

void StatusContext::keep(Subscription subscription) {
    const std::lock_guard lock(mutex_);
    subscriptions_.push_back(std::move(subscription));
}

void StatusContext::watch(const FactInfo& fact, Task changed) {
    keep(facts.observe(fact, program.mainQueue, whileAlive(std::move(changed))));
}

void StatusContext::announceChanges(const FactInfo& fact, std::string_view notification) {
    watch(fact, [this, notification] { center->post(notification); });
}

std::optional<std::string> StatusContext::textFact(const Fact<std::string>& fact) const {
    std::string text = facts.get(fact);
    return text.empty() ? std::nullopt : std::optional(std::move(text));
}
