#include "platform/chatter/Relaymoor.h"

#include "platform/chatter/ChatterLog.h"
#include "platform/chatter/Chatterhub.h"
#include "platform/chatter/Verdicts.h"
#include "platform/chatterbase/MessageSettings.h"
#include "platform/chatterbase/RelaymoorProtocol.h"
#include "platform/jobs/Jobs.h"
#include "platform/launch/NotifyName.h"
#include "platform/queues/Program.h"

namespace {

constexpr Duration checkDelay = 1s;
constexpr double secondsUntilNextTry = 60;
constexpr double secondsForACheck = 5;  // until then the job stands for one that is to come, should the daemon die
// At the very instant of its limit a message is not yet due, and has no time left to name either.
constexpr double secondsPastTheLimit = 0.037;

Result<bool> hasRouteCandidate(IMDMessageStore& messages) {
    return !TRY(messages.undeliveredOneToOneQuillets(0, 1)).empty();
}

}  // namespace

struct Relaymoor::Command {
    const char *name, *resultKey;
    std::function<Result<bool>(IMDMessageStore&)> hasCandidate;
    Result<void> (*carryOut)(Chatterhub&, const Dictionary& entries);
};

Relaymoor::Relaymoor(Chatterhub& hub) : hub_(hub), checking_(hub.program.mainQueue, [this] { check(); }) {}

// No run is ended: each check replaces the job or removes it.
void Relaymoor::start() {
    if (const std::optional<jobs::Job> job = jobs::find(jobName)) jobDue_ = job->start.value_or(Date());
    jobRuns_ = jobs::handle(jobName, hub_.program.mainQueue, [this](const jobs::Run&) { check(); });
    settingChanges_ = NotifyName(smsFallbackChangedName).observe(hub_.program.mainQueue, [this] { checkSoon(); });
    check();
}

void Relaymoor::checkSoon() {
    if (checking_.armed()) return;
    checking_.arm(checkDelay);
    const Date atTheLatest = hub_.program.engine.wallTime().plusSeconds(secondsForACheck);
    if (!jobDue_ || *jobDue_ > atTheLatest) setJob(atTheLatest);
}

void Relaymoor::checkSoonIfDue() {
    IMDMessageStore& messages = hub_.store.messages;
    if (!checking_.armed() &&
        (messages.hasUnsentMessages().valueOr(true) || messages.hasExpiringMessages().valueOr(true)))
        checkSoon();
}

void Relaymoor::check() {
    static const Command commands[] = {
        {"route", RelaymoorRoutingDictionaryKey, hasRouteCandidate, applyPendingRoutes},
        {"expire", RelaymoorExpireStateDictionaryKey, &IMDMessageStore::hasExpiringMessages, applyExpiry},
        {"watchdog", RelaymoorWatchdogDictionaryKey, &IMDMessageStore::hasUnsentMessages, applyWatchdog}};
    checking_.cancel();
    checksAgain_ = unanswered_ > 0;
    if (checksAgain_) return;

    callBack_.reset();
    noteUnsent();
    for (const Command& command : commands) {
        const Result<bool> hasCandidate = command.hasCandidate(hub_.store.messages);
        if (!succeeded(hasCandidate)) callBackIn(secondsUntilNextTry);
        if (!hasCandidate.valueOr(false)) continue;
        ++unanswered_;
        requests_.push_back(std::make_unique<AgentRequest>(
            postwrightServiceName, Dictionary{{"command", command.name}},
            AgentRequest::Handlers{[this, &command](const Result<Dictionary>& reply) { replied(command, reply); }}));
    }
    if (unanswered_ == 0) finishCheck();
}

void Relaymoor::noteUnsent() {
    const auto unsent = hub_.store.messages.unsentMessages();
    if (!succeeded(unsent)) return;
    const Instant now = hub_.program.engine.now();
    decltype(waitUntil_) stillUnsent;
    for (const IMItem& item : *unsent) {
        if (!item.isMessage()) continue;  // else a group's change would be given up on a device without a network
        const std::pair key(item.guid, item.time);
        const auto known = waitUntil_.find(key);
        const Instant until = known != waitUntil_.end() ? known->second : now + 1s * messageWatchdogDuration();
        stillUnsent.emplace(key, until);
        if (until > now) callBackIn(toSeconds(until - now));
    }
    waitUntil_ = std::move(stillUnsent);
}

bool Relaymoor::hasWaitedLong(const IMItem& unsent) const {
    const auto until = waitUntil_.find({unsent.guid, unsent.time});
    return until != waitUntil_.end() && hub_.program.engine.now() >= until->second;
}

void Relaymoor::replied(const Command& command, const Result<Dictionary>& reply) {
    if (reply) {
        if (const double seconds = reply->get(RelaymoorCallbackIntervalKey, 0.0); seconds > 0) callBackIn(seconds);
        const Dictionary* entries = reply->find<Dictionary>(command.resultKey);
        if (entries && !succeeded(command.carryOut(hub_, *entries))) callBackIn(secondsUntilNextTry);
    } else {
        chatter_log.error("Postwright has not answered \"%{public}s\": %{public}@", command.name, reply.error());
        if (!kondu::isFailure(reply.error(), kondu::Failure::invalid)) callBackIn(secondsUntilNextTry);
    }
    if (--unanswered_ == 0) finishCheck();
}

void Relaymoor::callBackIn(double seconds) {
    const Date due = hub_.program.engine.wallTime().plusSeconds(seconds + secondsPastTheLimit);
    callBack_ = std::min(due, callBack_.value_or(due));
}

void Relaymoor::finishCheck() {
    requests_.clear();
    if (checksAgain_) return check();
    if (checking_.armed()) callBackIn(secondsForACheck);
    if (callBack_ || jobDue_) setJob(callBack_);
}

void Relaymoor::setJob(std::optional<Date> due) {
    const Result<void> set = due ? jobs::add({.name = jobName, .start = due}) : jobs::remove(jobName);
    if (set) return void(jobDue_ = due);
    chatter_log.error("Could not keep the next check of messages as a job: %{public}@", set.error());
    if (!checking_.armed()) checking_.arm(fromSeconds(secondsUntilNextTry));
}

std::unique_ptr<AgentRequest> Relaymoor::askForRoute(const IMItem& message, const IMDChat& chat, SendError error,
                                                     Task noRoute) {
    const Dictionary request{
        {"command", "route"}, {"GUID", message.guid}, {"chatGUID", chat.guid}, {"error", static_cast<unsigned>(error)}};
    const auto replied = [this, error, noRoute = std::move(noRoute)](const Result<Dictionary>& reply) {
        if (!reply) chatter_log.error("Postwright has not answered \"route\": %{public}@", reply.error());
        const Dictionary entries = reply.valueOr({}).get(RelaymoorRoutingDictionaryKey, Dictionary());
        if (entries.empty() || !orEmpty(applyRoutes(hub_, entries, error))) noRoute();
    };
    return std::make_unique<AgentRequest>(postwrightServiceName, request, AgentRequest::Handlers{replied});
}
