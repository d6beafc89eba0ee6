/*
 * Registers the repeating background activities of cloud sync and runs them when they come due.
 * The table syncActivities describes each activity by its identifier, criteria, run function, log
 * lines and an optional test whether to register it. registerForNimbaseSyncing walks the table and
 * binds each accepted row to handleActivity, which supplies criteria at check-in and calls the
 * row's function at run. The longer work is passed to the engine, whose completion marks the
 * activity as done, while the short runs mark it themselves.
 */
#include "messaging/parleyd/nimbase/SyncActivities.h"

#include "messaging/parleyd/DaemonProperties.h"
#include "messaging/parleyd/nimbase/NimbaseEngine.h"
#include "messaging/parleyd/standins/NimbaseSettings.h"
#include "messaging/parleyd/standins/RecordedCalls.h"
#include "platform/chatterbase/MessagingLog.h"
#include "platform/jobs/Activity.h"
#include "platform/qdn/QDNServerBag.h"
#include "platform/queues/Program.h"
#include "platform/settings/Defaults.h"
#include "platform/settings/DeviceFacts.h"

namespace {

using jobs::Activity;
using jobs::Criteria;
using RunningActivity = const std::shared_ptr<Activity>&;

// Anything not above zero counts as unset: with a fallback of 86400 seconds, a bag value of 0 or
// -1 gives 86400, while 7200 is taken as it is.
std::int64_t IMBagIntValueWithDefault(std::string_view key, std::int64_t fallback) {
    const std::int64_t seconds = integerValueOf(QDNServerBag::sharedInstance().objectForKey(key));
    return seconds > 0 ? seconds : fallback;
}

// Criteria

Criteria chatSyncingCriteria() {
    // Four hours apply unless the bag sets a positive interval.
    return {.interval = IMBagIntValueWithDefault("quillet-chat-sync-interval", 4 * jobs::oneHourInterval),
            .allowBattery = true,
            .requireNetworkConnectivity = true,
            .requiresClassC = true};
}

Criteria messageSyncingCriteria() {
    // Interval and delay have bag keys of their own, so the server can change one and leave the
    // other at a day.
    return {.interval = IMBagIntValueWithDefault("quillet-message-sync-interval", jobs::oneDayInterval),
            .delay = IMBagIntValueWithDefault("quillet-message-sync-delay", jobs::oneDayInterval),
            .requireInexpensiveNetworkConnectivity = true,
            .requiresClassC = true,
            .hints = {{"grace-period", jobs::oneHourInterval},
                      {"require-screen-sleep", false},
                      {"transfer-direction", "bidirectional"},
                      {"require-user-inactivity", false}}};
}

Criteria fileSizeUpdateCriteria() {
    return {.interval = IMBagIntValueWithDefault("quillet-attachment-filesize-update-interval", jobs::oneDayInterval),
            .requiresClassC = true,
            .hints = {{"require-user-inactivity", false}}};
}

Criteria metricsLoggingCriteria() {
    return {.interval = IMBagIntValueWithDefault("quillet-chat-sync-interval", jobs::oneDayInterval),
            .allowBattery = true,
            .requireNetworkConnectivity = true};
}

// The interval is fixed here and does not depend on the server bag.
Criteria logDumpCriteria() { return {.interval = jobs::oneHourInterval, .allowBattery = true}; }

// Runs

// The engine ends the activity when its work is done.
void handToEngine(NimbaseEngine& engine, RunningActivity activity, const char* work, const char* receiver,
                  const char* call) {
    // Continuing must be set before the engine starts: if the work ended at once, the other order
    // could put continuing over done. A refusal is only logged, and the work runs all the same.
    if (!activity->setState(Activity::State::continuing))
        warning_log.warning(
            "We did not set the state of kondu_activity from core brennick to continue successfully for %{public}s",
            work);
    // The lambda holds its own shared pointer, which keeps the activity alive until the engine has
    // finished, long after the handler's reference has ended.
    engine.run(receiver, call, {}, [activity] { activity->setState(Activity::State::done); });
}

void runChatSyncing(NimbaseEngine& engine, RunningActivity activity) {
    // The setting is tested at each run and not at registration, so the activity stays registered
    // while syncing is off and works again once it is on.
    if (!nimbaseSyncingEnabled())
        return nimbase_log.info("Ignoring activity request to sync chats, as syncing is disabled");
    recordCall("IMLogDump", "dumpZEVLoggingMetaData");
    handToEngine(engine, activity, "chat sync", "IMDNimbaseSyncController", "beginChatSyncPeriodic:YES activity:");
}

void runMessageSyncing(NimbaseEngine& engine, RunningActivity activity) {
    if (!nimbaseSyncingEnabled())
        return nimbase_log.info("Ignoring activity request to sync messages, as syncing is disabled");
    // The date is stored before the work begins, so it records the attempt whether or not the sync
    // succeeds.
    setNimbaseDefault(IMNimbaseCorebrennickLastFullSyncAttemptDate, Program::current().engine.wallTime());
    recordCall("IMMetricsCollector",
               "trackEvent:", {"IMMetricsCollectorEventNimbaseCalledByCorebrennickForPeriodicSync"});
    recordCall("IMLogDump", "dumpZEVLoggingMetaData");
    handToEngine(engine, activity, "message syncing", "IMDNimbaseSyncController",
                 "beginFullSyncPeriodic:YES deviceConditionsToCheck:0 activity:");
}

void runFileSizeUpdate(NimbaseEngine& engine, RunningActivity activity) {
    if (!nimbaseSyncingEnabled())
        return nimbase_log.info("Ignoring activity request to sync attachment file sizes, as syncing is disabled");
    handToEngine(engine, activity, "attachment file size updating", "IMDNimbaseSpillbinManager",
                 "updateAttachmentFileSizesWithActivity:");
}

void runMetricsLogging(NimbaseEngine& engine, RunningActivity activity) {
    // This run does not ask whether syncing is enabled, and it marks the activity as done right
    // after the call, without a completion from the engine.
    engine.uploadDailyAnalyticstoNimbase();
    nimbase_log.info("Set log Nimbase metrics activity %{public}@",
                     flagText(activity->setState(Activity::State::done)));
}

// Takes the engine only to fit the function type in the table.
void runLogDump(NimbaseEngine&, RunningActivity activity) {
    recordCall("IMDNimbaseSyncController", "collectLogsIfNeeded");
    recordCall("IMDNimbaseSyncController", "sendRestoreFailuresLogDumpsIfNeeded");
    nimbase_log.info("Set log dump activity %{public}@", flagText(activity->setState(Activity::State::done)));
}

// Whether to register

bool preparesMessageSyncing() {
    // All three conditions must hold to suppress the activity: an internal build, a run in
    // automation and the default set to true. An absent default counts as false, so message
    // syncing is normally registered.
    const bool suppressed = Facts().get(facts::internalBuild) && IMIsRunningInAutomation() &&
                            Defaults(IMNimbaseDefinesDomain).boolean("disableCoreBrennickSync").value_or(false);
    if (suppressed) Log{"IMDNimbaseUtilities"}.info("**** Not doing Core Brennick for message syncing");
    return !suppressed;
}

bool preparesLogDump() {
    if (!Facts().get(facts::internalBuild)) return false;
    // The test has a side effect: on an internal build it also sees to today's statistics, before
    // the activity is registered.
    recordCall("IMLogDump", "createTodaysStatisticDictionaryIfNeeded");
    return true;
}

// One row per activity. The criteria are a function and not a value, so that the server bag is
// read when they are needed and not when the table is built. A null registrationLine means that
// registering is not logged.
struct SyncActivity {
    const char* identifier;
    Criteria (*criteria)();
    void (*run)(NimbaseEngine&, RunningActivity);
    bool (*prepare)();  // none: it is always registered
    const char *registrationLine, *checkInLine, *runLine;
};

// clang-format off
constexpr SyncActivity syncActivities[] = {
    {"com.velmar.messages.chatSyncing", chatSyncingCriteria, runChatSyncing, nullptr,
     "Registering for chat syncing using identifier %{public}s interval %lld",
     "Got called to sync chats in check in state",
     "Got called to sync chats in check in run state with non null activity %{public}@"},
    {"com.velmar.messages.messageSyncing", messageSyncingCriteria, runMessageSyncing, preparesMessageSyncing,
     "Registering for message syncing using identifier %{public}s interval %lld",
     "Got called to sync message in check in state",
     "Got called to sync message in run state with non null activity %{public}@"},
    {"com.velmar.messages.attachmentFileSizeUpdate", fileSizeUpdateCriteria, runFileSizeUpdate, nullptr,
     nullptr,
     "Got called to update attachment file sizes in check in state",
     "Got called to update attachment file sizes with non null activity %{public}@"},
    {"com.velmar.messages.nimbaseMetricsLogging", metricsLoggingCriteria, runMetricsLogging, nullptr,
     "Registering for metrics logging using identifier %{public}s",
     "Got called to log Nimbase metrics in state",
     "Got called to log Nimbase metrics in run state with non null activity %{public}@"},
    {"com.velmar.messages.nimbaseLogDumping", logDumpCriteria, runLogDump, preparesLogDump,
     "Registering for auto log dumping using identifier %{public}s",
     "Got called to do log dump check in state",
     "Got called to do log dump in run state with non null activity %{public}@"},
};
// clang-format on

void handleActivity(const SyncActivity& row, NimbaseEngine& engine, RunningActivity activity) {
    // Check-in comes before the runs and only sets the criteria. They are built anew each time, so
    // a changed bag value takes effect at the next check-in. States other than check-in and run
    // are ignored.
    if (activity->state() == Activity::State::checkIn) {
        Criteria criteria = row.criteria();
        // Repetition and priority are the same for all rows and are set here, so a new criteria
        // function need not mention them.
        criteria.repeating = true;
        criteria.hints["priority"] = "utility";
        activity->setCriteria(criteria);
        nimbase_log.info(row.checkInLine);
    } else if (activity->state() == Activity::State::run) {
        nimbase_log.info(row.runLine, "YES");
        row.run(engine, activity);
    }
}

void unregisterActivity(const SyncActivity& row) {
    // Removes only what is found, so calling it for an activity that was never registered does
    // nothing.
    if (jobs::find(row.identifier)) (void)jobs::remove(row.identifier);
}

}  // namespace

std::vector<Subscription> registerForNimbaseSyncing(NimbaseEngine& engine) {
    nimbase_log.info("Registering for nimbaseSyncing");
    recordCall("IMDNimbaseBackupController", "registerForDistributedNotifications");
    // The record key and the ramp state are requested before any activity is registered, but their
    // answers are not waited for.
    engine.fetchLatestRecordKeyFromNimbaseAndCreateIfKeyDoesNotExist();
    engine.fetchLatestRampStateFromNimbase();

    std::vector<Subscription> registrations;
    for (const SyncActivity& row : syncActivities) {
        // Refusing is not enough, because a registration from an earlier life of the daemon may
        // remain; it is removed as well. On a build that is not internal, the log dump is refused
        // and the other four of the five rows are registered.
        if (row.prepare && !row.prepare()) {
            unregisterActivity(row);
            continue;
        }
        // The interval is passed even to lines that print only the identifier. These criteria
        // serve the log alone; handleActivity builds its own at check-in.
        if (row.registrationLine) nimbase_log.info(row.registrationLine, row.identifier, row.criteria().interval);
        // The row is copied into the handler, but the engine is held by reference, and handlers
        // run on the main queue.
        registrations.push_back(Activity::registerActivity(row.identifier, Program::current().mainQueue,
                                                           std::bind_front(handleActivity, row, std::ref(engine))));
    }
    return registrations;
}

void unregisterFromNimbaseSyncing() {
    // Goes through the whole table without asking prepare, so rows that would be refused now are
    // removed too.
    for (const SyncActivity& row : syncActivities) unregisterActivity(row);
}
