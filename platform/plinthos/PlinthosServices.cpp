/*
 * Reads the lock state and the last input on the spot, and puts the remaining questions to the
 * home process over a connection made for that one call. The asynchronous requests share askHome,
 * which checks for a home screen, connects, makes the call and hands back a task that cuts the
 * connection. The liveness check blocks its caller instead and makes its own connection.
 */
#include "platform/plinthos/PlinthosServices.h"

#include "platform/keystore/DeviceLock.h"
#include "platform/kondu/LauncherLine.h"
#include "platform/launch/NotifyName.h"
#include "platform/plinthos/HomeLog.h"
#include "platform/plinthos/HomeProcess.h"
#include "platform/plinthos/HomeProtocol.h"
#include "platform/queues/Program.h"
#include "platform/settings/ScreenFacts.h"

using plinthos::HomeRequests;

namespace {

constexpr Duration livenessLimit = 15s;

// Makes one call, with a connection and a transaction that last until it is answered or withdrawn.
Task askHome(const std::function<void(HomeRequests&, kondu::Reply<Error>)>& call, std::function<void(Error)> done) {
    const auto queue = Program::current().mainQueue;
    // The refusal goes through the queue like an answer would, so done does not run inside the
    // caller's own call.
    if (const Error refusal = plinthos::checkHomeScreen().error()) {
        queue->async([done, refusal] { done(refusal); });
        return [] {};
    }

    const auto connection = plinthos::connectOnce(HomeRequests::service, queue);
    const auto transaction = std::make_shared<Subscription>(kondu::LauncherLine::current()->beginTransaction());
    // The reply handler's captures are what keep the connection and the transaction after this
    // function has returned; without them both would end before the answer.
    call(*connection->remote<HomeRequests>(),
         [connection, transaction, done](const Error& error) { done(plinthos::explainLoss(error)); });
    // Held weakly, so keeping this task does not prolong the connection, and calling it after the
    // connection has gone does nothing.
    return [weak = std::weak_ptr(connection)] {
        if (const auto open = weak.lock()) open->invalidate();
    };
}

}  // namespace

ScreenLockStatus PLSGetScreenLockStatus() {
    // When the keystore cannot tell, a passcode counts as set.
    return {Facts().get(facts::uiLocked), DeviceLock().hasPasscode().valueOr(true)};
}

std::optional<Instant> BLXHIDServicesLastUserEventTime() {
    const std::uint64_t state = NotifyName(plinthos::lastInputName).state();
    if (state == 0) return {};
    return Instant(Duration(state));
}

void PLSUndimScreen() {
    if (const Error error = Facts().set(facts::screenOn, true).error())
        home_log.error("Cannot turn the screen on: %{public}@", error);
}

Result<void> PLSCheckHomeScreenIsAlive() {
    TRY(plinthos::checkHomeScreen());
    // Stays empty, which means success, unless the handler writes an error. It is captured by
    // reference, so the call must remain a synchronous one.
    Error answer;
    plinthos::connectOnce(HomeRequests::service, Program::current().mainQueue)
        ->synchronousRemote<HomeRequests>(livenessLimit)
        ->isAlive([&](const Error& error) { answer = plinthos::explainLoss(error); });
    return answer;
}

Task PLSRequestPasscodeUnlockUI(std::function<void(bool unlocked)> done) {
    // Withdrawing cuts the connection, which must not be taken for a lost home process and lead to
    // a restart. So the flag is shared with the handler and set before the cut. The handler looks
    // at the underlying error because askHome has already passed it through explainLoss.
    const auto withdrawn = std::make_shared<bool>();
    const Task withdraw = askHome(&HomeRequests::requestPasscodeUnlock, [done, withdrawn](const Error& error) {
        if (error) home_log.info("Not unlocked: %{public}@", error);
        if (!*withdrawn && error.underlying().domain == kondu::errorDomain)
            plinthos::restartToTidyUp(Program::current().mainQueue);
        done(!error);
    });
    return [withdraw, withdrawn] {
        *withdrawn = true;
        withdraw();
    };
}

void PLSLaunchApplicationWithIdentifier(std::string bundleIdentifier, LaunchInto where,
                                        std::function<void(Error)> done) {
    // Capturing by reference works because askHome makes the call before it returns. The task it
    // answers is dropped, so a launch cannot be withdrawn.
    askHome([&](HomeRequests& home, auto reply) { home.launchApplication(bundleIdentifier, where, reply); },
            std::move(done));
}

void PLSOpenURLInApplication(std::string bundleIdentifier, std::string url, std::function<void(Error)> done) {
    askHome([&](HomeRequests& home, auto reply) { home.openURL(bundleIdentifier, url, reply); }, std::move(done));
}
