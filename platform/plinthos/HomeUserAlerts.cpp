#include "platform/plinthos/HomeUserAlerts.h"

#include "platform/plinthos/HomeLog.h"
#include "platform/plinthos/HomeProcess.h"
#include "platform/plinthos/HomeProtocol.h"
#include "platform/queues/Program.h"

Result<void> HomeUserAlerts::show(const UserAlert& alert, UserAlert::Answered answered) {
    const auto queue = Program::current().mainQueue;
    queue->assertCurrent();
    if (!plinthos::checkHomeScreen() || (starts_ == StartsHomeProcess::no && !plinthos::isRunning()))
        return posixError(posix::notSupported, "Nothing shows alerts on this device");

    const auto shown =
        shown_.insert(shown_.end(), {alert.identifier, plinthos::connectOnce(plinthos::AlertRequests::service, queue)});
    shown->connection->remote<plinthos::AlertRequests>()->showUserAlert(
        alert, lifetime_.guard([this, shown, answered](UserAlert::Answer answer, const Error& error) {
            if (error.domain == plinthos::errorDomain) home_log.error("An alert was refused: %{public}@", error);
            shown_.erase(shown);
            answered(error ? UserAlert::Answer::dismissed : answer);
        }));
    return {};
}

void HomeUserAlerts::withdraw(std::string_view identifier) {
    for (const Shown& shown : shown_)
        if (shown.identifier == identifier) shown.connection->invalidate();
}
