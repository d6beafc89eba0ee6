/*
 * Moves the daemon from the unprotected database file to the real store and keeps the loaded chats
 * in step with what the helpers change. `start` sets up the observers and makes the first attempt;
 * then a reply or the timer `patience_` lets the daemon go on through `tellReady`. News of a
 * finished switch, or finding the file gone, leads to `storeWasSwitched`. All of them share
 * `awaitsSwitch_`, which decides whether the job is held and whether early messages may be
 * announced.
 */
#include "platform/chatter/StoreUpkeep.h"

#include "platform/chatter/ChatterLog.h"
#include "platform/chatter/Chatterhub.h"
#include "platform/chatter/store/KeepwellProtocol.h"
#include "platform/chatter/store/ProtectionMerge.h"
#include "platform/chatterbase/MessageSettings.h"
#include "platform/jobs/Activity.h"
#include "platform/launch/NotifyName.h"
#include "platform/queues/Program.h"

namespace {

constexpr Duration switchWaitMax = 10s;

// At check-in the activity only wants its criteria; in any other state the run is due, and the
// posted name passes it on.
void wakeScythewell(const std::shared_ptr<jobs::Activity>& activity) {
    if (activity->state() != jobs::Activity::State::checkIn) return NotifyName(keepMessagesChangedName).post();
    activity->setCriteria(
        {.repeating = true, .interval = jobs::oneDayInterval, .allowBattery = true, .requiresClassC = true});
}

}  // namespace

StoreUpkeep::StoreUpkeep(Chatterhub& hub)
    : hub_(hub),
      retry_(hub.program.mainQueue, [this] { switchIfDue(); }),
      patience_(hub.program.mainQueue, [this] { tellReady(); }) {}

void StoreUpkeep::start(Task ready) {
    const std::shared_ptr<Queue>& queue = hub_.program.mainQueue;
    ready_ = std::move(ready);
    // The observers come before the first look at the file, so that a switch finished in between
    // is not missed.
    observations_.push_back(IMSystemMonitor::sharedInstance().addListener(*this));
    observations_.push_back(NotifyName(storeSwitchCompletedName).observe(queue, [this] { storeWasSwitched(); }));
    observations_.push_back(NotifyName(oldMessagesDeletedName).observe(queue, [this] { hub_.chats.reload(); }));
    observations_.push_back(jobs::Activity::registerActivity(dailyJobName, queue, wakeScythewell));

    awaitsSwitch_ = hub_.store.file.isUnprotected().valueOr(unprotectedDatabaseExists(hub_.program.device));
    if (awaitsSwitch_) updateSwitchJob();
    switchIfDue();
    // Without a request there is nothing to wait for, but `ready` still goes through the timer
    // instead of being called from here.
    patience_.arm(request_ ? switchWaitMax : 0s);
}

// Any request of a client sets the switch off.
void StoreUpkeep::switchIfDue() {
    if (request_ || IMSystemMonitor::sharedInstance().isUnderFirstDataProtectionLock()) return;
    // With the file gone the retries end, as nothing arms `retry_` again. If the switch was still
    // awaited, this stands in for the missed news.
    if (!unprotectedDatabaseExists(hub_.program.device)) return awaitsSwitch_ ? storeWasSwitched() : void();
    request_ = std::make_unique<AgentRequest>(keepwell::serviceName, Dictionary{{"request", keepwell::greatestRow}},
                                              AgentRequest::Handlers{[this](const auto&) { keepwellReplied(); }});
}

// Keepwell may not have heard of the unlock yet, may have failed, or may have died before it could post.
void StoreUpkeep::keepwellReplied() {
    request_.reset();
    // Even a good reply counts as a failure, so that `switchIfDue` looks again and sees for itself
    // whether the file is gone.
    retry_.failed();
    tellReady();
}

void StoreUpkeep::storeWasSwitched() {
    const bool wasAwaited = awaitsSwitch_;
    awaitsSwitch_ = hub_.store.file.isUnprotected().valueOr(wasAwaited);  // anybody may post the name
    // Until the chats are loaded there is nothing to reload; `tellReady` sees to the job and the
    // early news.
    if (!hub_.chats.isLoaded()) return;
    if (wasAwaited && !awaitsSwitch_)
        for (IMDServiceSession* session : hub_.accounts.activeSessions()) session->storeWasSwitched();
    hub_.chats.reload();
    updateSwitchJob();
    tellEarlyNews();
}

// Of what came before the first unlock, and has been neither read nor deleted since.
void StoreUpkeep::tellEarlyNews() {
    Chatterstore& store = hub_.store;
    if (awaitsSwitch_) return;
    for (const DeferredLetters::Deferred& deferred : orEmpty(store.deferred.all())) {
        const std::string guid = DeferredLetters::newsIn(deferred);
        if (guid.empty()) continue;
        const auto message = store.messages.messageWithGUID(guid);
        const auto chat = store.messages.chatForMessageGUID(guid);
        // Removing the entry first keeps a message from being announced twice. After an error the
        // entry stays for another try; if its message is gone, it is removed without news.
        if (!succeeded(message) || !succeeded(chat) || !succeeded(store.deferred.remove(deferred))) continue;
        if (*message && *chat && (*message)->timeRead == 0)
            hub_.herald.received(**message, **chat, Herald::Wakes::onlyMessagesApp);
    }
}

void StoreUpkeep::tellReady() {
    patience_.cancel();
    // The reply and the timer both end here: the first takes the task, the second finds none and
    // returns.
    const Task ready = std::exchange(ready_, nullptr);
    if (!ready) return;
    awaitsSwitch_ = hub_.store.file.isUnprotected().valueOr(awaitsSwitch_);
    ready();
    updateSwitchJob();
    tellEarlyNews();
}

// It goes only when the real store has been looked at, and has its own job if it needs one.
void StoreUpkeep::updateSwitchJob() const {
    if (awaitsSwitch_ == jobs::find(switchJobName).has_value()) return;
    const jobs::Job job{.name = switchJobName, .conditions = {.unlockedSinceBoot = true}, .standing = true};
    if (const Result<void> done = awaitsSwitch_ ? jobs::add(job) : jobs::remove(job.name); !done)
        chatter_log.error("Could not change the job %{public}s: %{public}@", job.name, done.error());
}
