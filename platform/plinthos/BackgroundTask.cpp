#include "platform/plinthos/BackgroundTask.h"

#include "platform/kondu/LauncherLine.h"
#include "platform/plinthos/HomeLog.h"
#include "platform/queues/Program.h"
#include "platform/queues/Timer.h"

namespace {
constexpr Duration backgroundTaskLimit = 30s;
}

Subscription beginBackgroundTask(std::string name, Task expired) {
    const auto transaction = std::make_shared<Subscription>(kondu::LauncherLine::current()->beginTransaction());
    const auto timer = std::make_shared<Timer>(Program::current().mainQueue, [name, expired, transaction] {
        const Subscription untilHandled = std::move(*transaction);
        home_log.notice("The background task \"%{public}s\" has expired", name);
        if (expired) expired();
    });
    timer->arm(backgroundTaskLimit);
    return Subscription([timer, transaction] {
        timer->cancel();
        transaction->cancel();
    });
}
