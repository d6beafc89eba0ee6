/*
 * Passes alerts to the UserAlerts that the running program has published, and implements the
 * scripted one, which keeps each answer callback in a list until answer() or withdraw() takes it
 * out.
 */
#include "platform/alerts/UserAlerts.h"

#include "platform/queues/Program.h"

Result<void> showUserAlert(const UserAlert& alert, UserAlert::Answered answered) {
    const auto alerts = Program::current().find<UserAlerts>();
    if (!alerts) return posixError(posix::notSupported, "Nothing shows alerts on this device");
    return alerts->show(alert, std::move(answered));
}

void withdrawUserAlert(std::string_view identifier) {
    if (const auto alerts = Program::current().find<UserAlerts>()) alerts->withdraw(identifier);
}

Result<void> ScriptedAlerts::show(const UserAlert& alert, UserAlert::Answered answered) {
    shown.push_back(alert);
    // The main queue is captured now, so the answer goes to the program that asked, whichever is
    // current later.
    waiting_.emplace_back(alert.identifier, [queue = Program::current().mainQueue, answered](UserAlert::Answer answer) {
        queue->async([answered, answer] { answered(answer); });
    });
    return {};
}

void ScriptedAlerts::withdraw(std::string_view identifier) {
    std::erase_if(waiting_, [&](const auto& waiting) {
        // This only queues the callback, so it cannot change the list while erase_if walks it.
        if (waiting.first == identifier) waiting.second(UserAlert::Answer::dismissed);
        return waiting.first == identifier;
    });
}

void ScriptedAlerts::answer(UserAlert::Answer answer) {
    CHECK(!waiting_.empty());
    waiting_.front().second(answer);
    waiting_.erase(waiting_.begin());
}
