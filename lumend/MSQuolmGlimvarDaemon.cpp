/*
 * Runs the photo stream's engine inside lumend and lets clients drive it through a Service object
 * exported on each accepted connection. The constructor opens the doors and hooks up pausing,
 * power and configuration changes; start then sets up pushes and goes on to finishStart, directly
 * or through the tokenWait_ timer. Most outside events, such as unpausing, new authentication or a
 * budget change, end in retryOutstandingActivities. Budget values go through a cache by person ID,
 * backed by a property list file for each person.
 */
#include "lumend/MSQuolmGlimvarDaemon.h"

#include <algorithm>
#include <cmath>

#include "platform/glimvar/MSDaemonProtocols.h"
#include "platform/glimvar/Names.h"
#include "platform/launch/NotifyName.h"
#include "platform/values/PropertyList.h"

using namespace glimvar;

namespace {

constexpr const char *QUOTA_TITLE = "Upload Limit Reached", *QUOTA_BODY_PLURAL = "Uploads will go on in %@ days.",
                     *QUOTA_OK_BUTTON = "OK";

// Reading, saving and deleting a person's budget values all go through this path, so they have to
// agree on it.
Path budgetFileOf(const std::string& personID) { return folderOf(Realm::stream, personID) / "powerBudget.plist"; }

// The outcome travels inside the dictionary: true on success, or false with the archived error
// beside it. That is why the callers leave the reply's own error empty.
Dictionary replyFor(const Result<void>& result) {
    Dictionary reply{{kMSCKonduReplyRetval, !result.error()}};
    if (!result) reply[kMSCKonduReplyError] = archive(result.error());
    return reply;
}

}  // namespace

// The engine is busy during each call, and no longer for its sake when the reply leaves.
class MSQuolmGlimvarDaemon::Service final : public MSDaemonProtocols {
public:
    explicit Service(MSQuolmGlimvarDaemon& daemon) : daemon_(daemon) {}

    // Asked without busyWith, which would hold the engine busy during the very question and so
    // affect the answer.
    void isBusyCompletionBlock(kondu::Reply<bool, Error> reply) override { reply(daemon_.isBusy(), {}); }
    void isFetchingChanges(kondu::Reply<bool, Error> reply) override { reply(daemon_.isFetchingChanges(), {}); }
    void enqueueAssetCollections(std::vector<Item> collections, std::string personID, Answer reply) override {
        reply(replyFor(busyWith([&] { return daemon_.enqueueAssetCollections(collections, personID); })), {});
    }
    void dequeueAssetCollectionWithGUIDs(std::vector<std::string> GUIDs, std::string personID, Answer reply) override {
        reply(replyFor(busyWith([&] { return daemon_.dequeueAssetCollectionWithGUIDs(GUIDs, personID); })), {});
    }
    void deleteAssetCollections(std::vector<Item> collections, std::string personID) override {
        busyWith([&] { daemon_.deleteAssetCollections(collections, personID); });
    }
    void serverSideConfigurationForPersonID(std::string personID, Answer reply) override {
        // A person without a configuration is no error to the client, which gets an empty
        // dictionary.
        const auto configuration = busyWith([&] { return daemon_.serverSideConfigurationForPersonID(personID); });
        reply({{kMSCKonduReplyRetval, configuration.value_or(Dictionary())}}, {});
    }
    void resetServerStateForPersonID(std::string personID) override {
        busyWith([&] { daemon_.resetServer(personID); });
    }
    // Nothing is stopped here directly: the pause manager calls didPause, which leads back to
    // pauseManagerDidPause.
    void pauseForUUID(Uuid uuid) override {
        busyWith([&] { daemon_.pauses_->pingPauseUUID(uuid); });
    }
    void unpauseForUUID(Uuid uuid) override {
        busyWith([&] { daemon_.pauses_->unpauseUUID(uuid); });
    }
    void forgetEverythingForPersonID(std::optional<std::string> personID) override {
        busyWith([&] { daemon_.forgetEverythingForPersonID(personID); });
    }

    // This call and those after it go straight to the daemon, with no busy hold taken here.
    void pollForSubscriptionUpdatesForPersonID(std::string personID) override {
        daemon_.pollForSubscriptionUpdatesForPersonID(personID);
    }
    void pollForSubscriptionUpdatesTriggeredByPushNotificationForPersonID(std::string personID) override {
        daemon_.pollForSubscriptionUpdatesTriggeredByPushNotificationForPersonID(personID);
    }
    void retryOutstandingActivities() override { daemon_.retryOutstandingActivities(); }
    // The configuration is not fetched on its own; this runs the same poll as
    // pollForSubscriptionUpdatesForPersonID.
    void refreshServerSideConfigurationForPersonID(std::string personID) override {
        daemon_.pollForSubscriptionUpdatesForPersonID(personID);
    }
    void abortAllActivityForPersonID(std::string personID) override { daemon_.cancelActivitiesForPersonID(personID); }

private:
    // The hold is a local variable, so it ends after work has produced its result, on every way
    // out. Work that returns void fits too, as a void call may be returned.
    template <class Work>
    std::invoke_result_t<Work> busyWith(Work work) {
        const Subscription busy = daemon_.holdBusy();
        return work();
    }

    // A plain reference, so the daemon has to outlive the calls made on its services.
    MSQuolmGlimvarDaemon& daemon_;
};

MSQuolmGlimvarDaemon::MSQuolmGlimvarDaemon()
    : MSGlimvarDaemon(static_cast<MSEngineHost&>(*this)),
      Adapter(*this, "MSQuolmGlimvarDaemon", "com.velmar.glimvar.lumend", streamPushTopic),
      tokenWait_(queue_, [this] { endWaitForToken(); }) {
    // The doors open here and not in start, so a client may connect before the engine has been
    // started.
    doors_.open({kMSKonduServiceName, kMSNoWakeKonduServiceName},
                std::bind_front(&MSQuolmGlimvarDaemon::shouldAcceptNewConnection, this));
    // The manager is shared by the program and may outlive this object, while the callbacks hold a
    // bare this. The destructor has to clear them, or a later pause would call into a destroyed
    // daemon.
    pauses_->didPause = [this] { pauseManagerDidPause(); };
    pauses_->didUnpause = [this] { pauseManagerDidUnpause(); };
    observe(kMSBatteryPowerMonitorExternalPowerSourceChangedNotification, [this](const Notification&) {
        // Retries only when followExternalPower returns true, and in a later turn of the queue.
        if (followExternalPower()) queue_->async(lifetime_.guard([this] { retryOutstandingActivities(); }));
    });
    observeConfiguration(
        kMSServerSideConfigChangedNotification, kMSSSCCNPersonIDKey, [this](const std::string& personID) {
            lumendLog.notice("%@ Server-side configuration has changed for personID %@. Reading new values.", *this,
                             personID);
            readPowerBudgetParametersForPersonID(personID);
        });
}

MSQuolmGlimvarDaemon::~MSQuolmGlimvarDaemon() { pauses_->didPause = pauses_->didUnpause = nullptr; }

// A number other than 0 counts as true.
bool MSQuolmGlimvarDaemon::shouldAcceptNewConnection(const std::shared_ptr<kondu::Connection>& connection) {
    // true or 1 lets the client in; 0 is refused, and so is a value that does not convert to a
    // number, as it counts as 0.
    const Value& entitlement = connection->peer().entitlements.at(accessEntitlement);
    if (entitlement != Value(true) && entitlement.to<double>().value_or(0) == 0) return false;
    connection->exportObject<MSDaemonProtocols>(std::make_shared<Service>(*this));
    return true;
}

void MSQuolmGlimvarDaemon::pauseManagerDidPause() {
    lumendLog.notice("Paused.");
    stopAllActivities();
}

void MSQuolmGlimvarDaemon::pauseManagerDidUnpause() {
    lumendLog.notice("Unpaused.");
    retryOutstandingActivities();
}

// The task is kept in a member because the wait for a token may outlast this call. All three ways
// on lead to finishStart, which releases the busy retained here.
void MSQuolmGlimvarDaemon::start(Task started) {
    retainBusy();
    started_ = std::move(started);
    PXSConnection* connection = pushes_.updatePushNotificationTopics();
    if (!connection) {
        lumendLog.info("My Pictide not enabled, not listening to any push notifications.");
        return finishStart();
    }
    lumendLog.info("Created PXS connection %{public}@", *connection);
    pushes_.listenOn(*connection, *this);
    if (pushToken_->value) {
        lumendLog.info("Retrieved push tokens %{private}@.", pushToken_->value);
        return finishStart();
    }
    const bool production = pushes_.isProduction(*connection);
    lumendLog.notice("Push tokens not available. Dev: %d, Prod: %d. Waiting...", !production, production);
    // Kept for endWaitForToken, which has no connection at hand when the timer fires.
    environmentName_ = pushes_.nameOf(*connection);
    tokenWait_.arm(pushTokenTimeMax);
}

void MSQuolmGlimvarDaemon::didReceivePublicToken(PXSConnection& connection, const std::string& token) {
    Adapter::didReceivePublicToken(connection, token);
    // A token that comes 1 s into the wait rearms the timer for 0 s, so the start goes on without
    // waiting out pushTokenTimeMax. Going through the timer, rather than calling finishStart,
    // keeps a single way on for a start that waits.
    if (tokenWait_.armed()) tokenWait_.arm(0s);
}

// Reached both by a token and by a timeout; the engine starts either way, if need be without a
// token.
void MSQuolmGlimvarDaemon::endWaitForToken() {
    if (pushToken_->value)
        lumendLog.info("Retrieved push tokens. %{public}@", environmentName_);
    else
        lumendLog.error("Could not retrieve push token even after waiting for it.");
    finishStart();
}

void MSQuolmGlimvarDaemon::finishStart() {
    observe(kMSAuthenticationManagerDidReceiveAuthenticationChangeNotification, [this](const Notification&) {
        reenqueueQuarantinedActivitiesWithReason("Authentication changed");
        retryOutstandingActivities();
    });
    // The engine starts before busy is released, so that the hold covers the start itself.
    MSEngine::start();
    releaseBusy();
    // The member is emptied before the task runs, so it runs once and its captures are freed
    // afterwards. start must therefore be given a task that can be called.
    std::exchange(started_, nullptr)();
}

// Observers and pushes go before the engine, so that neither gives it new work while it stops.
void MSQuolmGlimvarDaemon::stop() {
    observations_.clear();
    pushes_.close();
    MSEngine::stop();
}

// No ID, or an empty one, forgets nobody here and only rearms the alert, whereas the album engine
// takes no ID to mean everybody.
void MSQuolmGlimvarDaemon::forgetEverythingForPersonID(const std::optional<std::string>& personID) {
    if (personID && !personID->empty()) {
        forget(*personID);
        pushes_.updatePushNotificationTopics();
    }
    authentication_->rearmAuthenticationAlert();
}

// Clears memory only. The file stays, and a later budget for the same person reads it again.
void MSQuolmGlimvarDaemon::didDestroyStateMachineForPersonID(const std::string& personID) {
    personIDToPowerBudgetMap_.erase(personID);
    personIDToPowerBudgetPersistedValuesMap_.erase(personID);
}

void MSQuolmGlimvarDaemon::didUnidle() {
    Adapter::didUnidle();
    if (delegate) delegate->glimvarDaemonDidUnidle(*this);
}

void MSQuolmGlimvarDaemon::didIdle() {
    Adapter::didIdle();
    if (delegate) delegate->glimvarDaemonDidIdle(*this);
}

void MSQuolmGlimvarDaemon::logPush(const PXSIncomingMessage& message) const {
    lumendLog.notice("Received push notification for invitations topic: %@ userInfo: %@", message.topic,
                     message.userInfo);
}

void MSQuolmGlimvarDaemon::didReceiveNewServerSideConfigurationForPersonID(const std::string& personID) {
    // This post reaches the observer set up in the constructor, which rereads the person's budget
    // parameters; the one after it names no person.
    NotificationCenter::current()->post(kMSServerSideConfigChangedNotification, this,
                                        {{kMSSSCCNPersonIDKey, personID}});
    NotifyName(kMSServerSideConfigurationDidChangeNotification).post();
}

void MSQuolmGlimvarDaemon::didExceedPublishQuotaForPersonID(const std::string& personID, Date retryDate) {
    // Days are rounded up: with 86400 s to a day, a retry 100000 s away is 1.16 days and gives 2,
    // and one 86400 s away gives 1. One day or less, or a date already past, is only logged, so
    // the alert's text needs no singular.
    const auto days =
        static_cast<std::int64_t>(std::ceil(retryDate.secondsSince(queue_->engine.wallTime()) / Date::secondsPerDay));
    if (days <= 1)
        return lumendLog.error("Received quota excess failure for person ID %@. Next retry date: %{public}@", personID,
                               retryDate);
    const UserAlert alert{QUOTA_TITLE, formatText(QUOTA_BODY_PLURAL, days), QUOTA_OK_BUTTON, "", "quota"};
    if (const Error error = Program::current().shared<MSAlertManager>()->displayAlert(alert).error())
        lumendLog.error("The quota alert cannot be shown: %{public}@", error);
}

// A budget is made only for an enabled person, but one that exists is still returned after the
// person is disabled. Otherwise the result is null.
MSPowerBudget* MSQuolmGlimvarDaemon::powerBudgetForPersonID(const std::string& personID) {
    return isEnabled(personID) || personIDToPowerBudgetMap_.contains(personID) ? &findOrCreateBudget(personID)
                                                                               : nullptr;
}

// The server's value wins over the row in usualConfiguration. The key has to be one of that
// table's rows.
double MSQuolmGlimvarDaemon::timeLimit(const std::string& personID, const char* key) const {
    const auto usual =
        std::ranges::find_if(usualConfiguration, [&](const auto& row) { return std::string_view(row.first) == key; });
    return serverSideConfigurationForPersonID(personID).value_or(Dictionary()).get(key, usual->second);
}

// The file is read until it once succeeds, and the cache answers after that. A failure is not
// cached, so the next request tries the file again.
std::optional<Dictionary> MSQuolmGlimvarDaemon::MSPowerBudgetDidRequestPersistedValues(const Budget& budget) {
    auto& cache = personIDToPowerBudgetPersistedValuesMap_;
    if (cache.contains(budget.personID)) return cache.at(budget.personID);
    const Result<Bytes> data = readFile(budgetFileOf(budget.personID));
    // A read error is carried on as the result, so that one check and one log line cover both
    // reading and parsing.
    const Result<Dictionary> values = data ? plist::readDictionary(*data) : data.error();
    if (values) return cache[budget.personID] = *values;
    lumendLog.error("Unable to unarchive persisted power budget values: %@", values.error());
    return std::nullopt;
}

void MSQuolmGlimvarDaemon::didRequestStorageOfPersistedValues(const Budget& budget, std::optional<Dictionary> values) {
    auto& cache = personIDToPowerBudgetPersistedValuesMap_;
    const Path file = budgetFileOf(budget.personID);
    // No values means that the stored ones are dropped: the cache entry and the file go together,
    // and the result of unlink is ignored, as the file may not exist.
    if (!values) {
        cache.erase(budget.personID);
        return void(unlink(file.c_str()));
    }
    // std::exchange caches the new values and yields the old ones; if both are equal, the file is
    // not written again.
    if (std::exchange(cache[budget.personID], *values) == *values) return;
    const Result<Bytes> data = plist::write(*values);
    if (!data) return lumendLog.error("Unable to archive persisted power budget for personID values: %@", data.error());
    (void)makeFolders(file.parent_path());
    // The result of makeFolders is ignored because a folder that could not be made shows up as an
    // error here.
    if (const Error error = replaceFile(file, *data).error())
        lumendLog.error("Unable to save persisted power budget for personID values: %@", error);
}

void MSQuolmGlimvarDaemon::MSPowerBudgetGotSignificantEvent(const Budget&) {
    // Queued so that the budget can finish the call it is in before the engine reacts. Quarantined
    // work is put back first, so that the retry can take it up.
    queue_->async(lifetime_.guard([this] {
        reenqueueQuarantinedActivitiesWithReason("Power budget got significant change");
        retryOutstandingActivities();
    }));
}
