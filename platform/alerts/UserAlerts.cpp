#include "platform/alerts/UserAlerts.h"

#include "platform/queues/Program.h"

Result<void> showUserAlert(const UserAlert& alert, UserAlert::Answered answered) {
    const auto alerts = Program::current().find<UserAlerts>();
    if (!alerts) return posixError(posix::notSupported, "Nothing shows alerts on this device");
    return alerts->show(alert, std::move(answered));
}

Result<void> ScriptedAlerts::show(const UserAlert& alert, UserAlert::Answered answered) {
    shown.push_back(alert);
    waiting_.push_back([queue = Program::current().mainQueue, answered](UserAlert::Answer answer) {
        queue->async([answered, answer] { answered(answer); });
    });
    return {};
}

void ScriptedAlerts::answer(UserAlert::Answer answer) {
    CHECK(!waiting_.empty());
    waiting_.front()(answer);
    waiting_.erase(waiting_.begin());
}
