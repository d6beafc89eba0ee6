/*
 * Carries out clients' requests about cloud sync: zones, the exit record, ramp state, salt,
 * statistics, purging and backups. The handlers are free functions without state of their own;
 * they reach the engine and the store through the Request, or note a call to a named receiver with
 * recordCall. Results that come later arrive in callbacks that capture nothing of the Request,
 * since it may be over by then. Such callbacks write to the log or send to listeners through
 * accountsListeners and everyListener, which fetch the shared daemon at the time of sending.
 */
#include "messaging/parleyd/nimbase/SyncRequests.h"

#include "messaging/parleyd/nimbase/NimbaseEngine.h"
#include "messaging/parleyd/standins/NimbaseSettings.h"
#include "messaging/parleyd/standins/RecordedCalls.h"
#include "platform/chatter/Chatterhub.h"
#include "platform/chatterbase/MessagingLog.h"
#include "platform/queues/Program.h"
#include "platform/settings/Defaults.h"

namespace {

// Receiver names for recordCall, kept in one place so that handlers naming the same receiver
// cannot differ in spelling.
constexpr const char *syncController = "IMDNimbaseSyncController", *chatSync = "IMDNimbaseChatSyncController",
                     *messageSync = "IMDNimbaseMessageSyncController",
                     *attachmentSync = "IMDNimbaseAttachmentSyncController", *zoneManager = "IMDRecordZoneManager",
                     *utilities = "IMDNimbaseUtilities", *spillbinManager = "IMDNimbaseSpillbinManager",
                     *automation = "ChattercoreAutomationNotifications";

// The answers that come later are given without a context.
Broadcaster accountsListeners() {
    return sharedDaemon().broadcasterForListenersWithCapabilities(kCHBListenerCapAccounts);
}
// Unlike accountsListeners, this asks for no capability.
Broadcaster everyListener() { return sharedDaemon().broadcasterWithMessageContext(); }

void _fetchRampStateIfNeededWithCompletion(NimbaseEngine& engine, const Task& completion) {
    // Set before the cached state is looked at, so the default is in place on both paths.
    setNimbaseDefault(IMNimbaseRequestPriorityRamp, true);
    if (engine.cachedRampState().featureAllowed) {
        nimbase_log.info("Cached Feature allowed. Calling completion block immediately");
        // Here the completion runs before this function returns; on the other path it runs when
        // the engine answers. Callers must be ready for both.
        return completion();
    }
    nimbase_log.info("Not ramped in. Requesting ramp state as user indicated intent");
    // The completion is captured by value, because the reference ends with this call. It runs
    // whatever the fetched state says, so a user who is still not ramped in gets the sync as well.
    engine.fetchLatestRampStateFromNimbase([completion](const RampState&) { completion(); });
}

// Makes the completion shared by writing and deleting the exit record. The format must take two
// values, the success flag and then the error. Only its pointer is kept, so it has to be a literal
// or something else that outlives the engine's answer. The settings switch is evaluated again only
// if the record really changed.
NimbaseEngine::Done logExitRecordChange(const char* format) {
    return [format](const Error& error) {
        nimbase_log.info(format, flagText(!error), error);
        if (!error) recordCall(utilities, "evalToggleNimbrelSettingsSwitch");
    };
}

// Leaves out fetchSucceeded, which says nothing about a cached state; fetchLatestRampState logs it
// separately.
std::string rampText(const RampState& state) {
    return formatText("featureAllowed(%@) featurePromoted(%@) featureVisible(%@) fetchHadServerError(%@)",
                      flagText(state.featureAllowed), flagText(state.featurePromoted), flagText(state.featureVisible),
                      flagText(state.fetchHadServerError));
}

}  // namespace

// Builds a handler for requests that need no more than a log line and a recorded call. Either part
// is skipped when its pointer is null. The pointers are captured and not the text, so the strings
// must live as long as the handler.
RequestHandler recorded(const char* logLine, const char* receiver, const char* call) {
    return std::function<void(Request&)>([=](Request&) {
        if (logLine) nimbase_log.info(logLine);
        if (receiver) recordCall(receiver, call);
    });
}

// Zones and syncing

void createChatZone(Request& request) {
    nimbase_log.info("Request to create chat zone");
    // The outcome is only logged; no listener is told whether the zone exists now.
    request.nimbase.createZoneIfNeeded("createChatZoneIfNeededWithCompletionBlock:", [](const Error& error) {
        nimbase_log.info("Chat zone created %{public}@ error %{public}@", flagText(!error), error);
    });
}

void createAttachmentZone(Request& request) {
    nimbase_log.info("Request to create attachment zone");
    request.nimbase.createZoneIfNeeded("createAttachmentZoneIfNeededWithCompletionBlock:", [](const Error& error) {
        nimbase_log.info("Attachment zone created %{public}@ error %{public}@", flagText(!error), error);
    });
}

void markAllChatsAsDirty(Request& request) {
    nimbase_log.info("Request to mark all chats as dirty");
    for (IMDChat& chat : request.hub.chats.chats()) {
        // A cloud state of 0 is left alone, which spares a needless write to the store; any other
        // chat is reset and saved at once.
        if (chat.cloudState == 0) continue;
        chat.resetNimbaseSyncState();
        request.hub.chats.save(chat);
    }
}

void initiatePeriodicSync(Request& request) {
    nimbase_log.info("beginning periodic sync and setting priority ramp request default");
    // The sync is recorded in the completion, so it begins only after the ramp state is known or
    // its fetch has been answered.
    _fetchRampStateIfNeededWithCompletion(request.nimbase, [] {
        recordCall(syncController, "beginFullSyncPeriodic:NO deviceConditionsToCheck:2 activity:none");
    });
}

// A negative limit is raised to 0, so -5 becomes 0 while 50 stays 50. The messages found are
// dropped: the request only makes the store run the query.
void loadDirtyMessagesWithLimit(Request& request, std::int64_t limit) {
    (void)request.hub.store.messages.messagesThatNeedSyncWithNimbase(std::max<std::int64_t>(limit, 0));
}

// The log shows the limit as it was given, before negative values are raised to 0.
void loadDeletedMessagesWithLimit(Request& request, std::int64_t limit) {
    nimbase_log.info("loadDeleted messages with limit %ld", limit);
    (void)request.hub.store.messages.copyMessagesThatNeedToBeDeletedInNimbase(std::max<std::int64_t>(limit, 0));
}

void clearLocalNimbaseSyncState(Request& request) {
    // Only local state is cleared here; unlike clearDataFromNimbase, this handler deletes no
    // zones.
    for (const char* receiver : {chatSync, messageSync, attachmentSync, "IMDNimbaseRecordSaltManager"})
        recordCall(receiver, "clearLocalSyncState");
    recordCall("IMMetricsCollector", "clearInitialNimbaseSyncState");
    request.nimbase.clearNimbaseRelatedDefaults();
    // Posted last, so that automation waiting for it finds the state and the defaults already
    // cleared.
    recordCall(automation, "postCoreAutomationNotificationWithAction:clearLocalNimbaseSyncState");
}

// Deletes the zones in the cloud and then the defaults that describe them. The clearLocalSyncState
// calls are not part of it; they belong to clearLocalNimbaseSyncState.
void clearDataFromNimbase(Request& request) {
    recordCall(zoneManager, "deleteAllZones");
    recordCall(chatSync, "deleteChatZone");
    recordCall(messageSync, "deleteMessagesZone");
    recordCall(attachmentSync, "deleteAttachmentZone");
    request.nimbase.deleteDeDupeRecordZone();
    request.nimbase.clearNimbaseRelatedDefaults();
    recordCall(automation, "postCoreAutomationNotificationWithAction:clearDataFromNimbase");
}

// The exit record

void writeExitRecord(Request& request) {
    nimbase_log.info("Requesting to write Exit record for current date");
    // The date is the wall time at the moment of the request, not that of the engine's answer.
    // NimbaseSwitch looks for this record when syncing is turned on, and deletes it before going
    // ahead.
    request.nimbase.writeExitRecordWithDate(
        request.hub.program.engine.wallTime(),
        logExitRecordChange("Write Exit Record with success:%{public}@, error:%{public}@"));
}

void fetchExitRecord(Request& request) {
    nimbase_log.info("Requesting to fetch exit record");
    // Date and error are both logged, as a missing date can also mean that there is no record.
    request.nimbase.exitRecordDate([](std::optional<Date> date, const Error& error) {
        nimbase_log.info("Fetched Exit record date:%{public}@, error:%{public}@", date, error);
    });
}

void deleteExitRecord(Request& request) {
    nimbase_log.info("Requesting to delete exit record");
    request.nimbase.deleteExitRecord(
        logExitRecordChange("Deleted exit record with success:%{public}@, error:%{public}@"));
}

void tryToDisableAllDevices(Request& request) {
    // Listeners learn only whether it worked; the error itself is neither sent nor logged here.
    request.nimbase.disableAllDevices(
        [](const Error& error) { accountsListeners().send("didAttemptToDisableAllDevicesResult:", !error); });
}

// State, salt and ramp

void broadcastNimbaseState(Request& request) {
    nimbase_log.info("Requested to broadcast Nimbase state");
    request.nimbase.broadcastNimbaseState();
}

void broadcastNimbaseStateAfterFetchingAccountStatus(Request& request) {
    request.nimbase.broadcastNimbaseStateAfterFetchingAccountStatus();
}

void broadcastNimbaseStateAfterClearingErrors(Request& request) {
    nimbase_log.info("Requested to clear sync errors and broadcast Nimbase state");
    request.nimbase.broadcastNimbaseState();
}

void requestZEVEnabledState(Request& request) {
    nimbase_log.info("Client requested ZEV Enabled State");
    // The state is known only in the callback, so the answer goes to the account listeners and not
    // back through the request.
    request.nimbase.fetchZEVEnabledState([](std::uint64_t state) {
        nimbase_log.info("Broadcasting to Listeners ZEV Enabled State: %lu", state);
        accountsListeners().send("returnZEVEnabledState:", state);
    });
}

// The same call that registerForNimbaseSyncing makes at its start, here on demand.
void fetchLatestSalt(Request& request) { request.nimbase.fetchLatestRecordKeyFromNimbaseAndCreateIfKeyDoesNotExist(); }

void printCachedSalt(Request& request) {
    // The salt is marked private, which keeps its value out of the readable log; do not change
    // this to public.
    nimbase_log.info("Current cached salt %{private}@", request.nimbase.cachedSalt());
}

void deleteSalt(Request& request) {
    nimbase_log.info("Deleting salt locally and from nimbase");
    request.nimbase.deleteDeDupeRecordZone();
}

void fetchLatestRampState(Request& request) {
    // The state is sent even if the fetch failed, so a listener has to look at fetchSucceeded
    // before relying on the rest.
    request.nimbase.fetchLatestRampStateFromNimbase([](const RampState& state) {
        nimbase_log.info("Fetched nimbase ramp state succeeded(%{public}@) %{public}@", flagText(state.fetchSucceeded),
                         rampText(state));
        everyListener().send("didFetchRampState:", state);
    });
}

void printCachedRampState(Request& request) {
    // Logs what the engine has cached and starts no fetch, so the values may be out of date.
    nimbase_log.info("current nimbase ramp state %{public}@", rampText(request.nimbase.cachedRampState()));
}

// Diagnostics

void uploadDailyAnalytics(Request& request) { request.nimbase.uploadDailyAnalyticstoNimbase(); }

void fetchSyncStateStatistics(Request& request) {
    const Result<Dictionary> statistics = request.hub.store.messages.statistics();
    if (!statistics) warning_log.warning("The store's statistics cannot be read: %{public}@", statistics.error());
    // If the store cannot be read, an empty Value is sent, so that listeners waiting for the
    // statistics still get an answer.
    const Value answer = statistics ? Value(*statistics) : Value();
    nimbase_log.debug("Fetching sync stats: %{public}@", answer);
    everyListener().send("didFetchSyncStateStats:", answer);
}

void writeNimbaseSyncCounts(Request&, const Dictionary& counts) {
    nimbase_log.info("set sync counts: %@", counts);
    recordCall("Chatterstore", "_IMDMessageRecordSetNimbaseSyncCounts", {counts});
}

void reportMetricToNimbase(Request&, const std::string& group, const Dictionary& metric) {
    nimbase_log.info("post metric to analytic zone with opGroupName: %@, dict: %@", group, metric);
    // The arguments follow the order of the selector, so true stands for useProtectedDatabase.
    recordCall("IMDNimbaseExitManager",
               "submitAnalyticWithOperationGroupName:useProtectedDatabase:dictionary:", {group, true, metric});
}

void fetchNimbaseSyncStateDebuggingInfo(Request& request, const Value& query) {
    recordCall(syncController, "syncStateDebuggingInfo:", {query});
    // The state is read directly and not through a callback, so listeners are answered before the
    // handler returns.
    const Dictionary answer = request.nimbase.syncState();
    nimbase_log.info("fetched nimbase sync state debugging info: %{public}@", answer);
    everyListener().send("didFetchNimbaseSyncDebuggingInfo:", answer);
}

void tryToAutoCollectLogs(Request&, const std::string& error, const std::string& recipient) {
    nimbase_log.info("tryToAutoCollectLogsWithErrorString called with error: %@ sendto:%@", error, recipient);
    // By the order of the selector, true is internalOnly and false is initialSync.
    recordCall(utilities, "reportZEVDebuggingErrorWithString:internalOnly:initialSync:sendToHandle:",
               {error, true, false, recipient});
}

void logDumpAndSendMessage(Request&, const std::string& recipient, std::int32_t hours) {
    recordCall(utilities, "logDumpAndSendMessageTo:forHours:reason:", {recipient, hours, "WendrikRequest"});
}

// Purging and backups

void purgeAttachments(Request&, std::int64_t bytes) {
    // Purging is off unless the default is set to true; a missing value counts as false, and
    // nothing is purged.
    if (Defaults("com.velmar.solvane").boolean("EnableSpillbin").value_or(false)) {
        nimbase_log.info("Calling to purge attachments with bytes: %lld", bytes);
        return recordCall(spillbinManager, "purgeAttachments:", {bytes});
    }
    warning_log.warning(
        "Tried to purge attachments without proper default ---- please set them: EnableSpillbin in com.velmar.solvane");
    // An automated run is told of the refusal, with false for success, since it would otherwise
    // get no notice that purging has ended.
    if (IMIsRunningInAutomation())
        recordCall(automation, "postCoreAutomationNotificationFinishedPurgingAttachments:withErrorString:",
                   {false, "EnableSpillbin default not enabled"});
}

void metricAttachments(Request&, std::int64_t bytes) {
    nimbase_log.info("Calling to metric attachments with bytes: %lld", bytes);
    // Does not depend on EnableSpillbin, in contrast to purgeAttachments.
    recordCall(spillbinManager, "metricAttachmentsToPurge:", {bytes});
}

void toggleNimbrelBackupsIfNeeded(Request& request) {
    request.nimbase.toggleNimbrelBackupsIfNeeded([](IMDNimbaseBackupControllerResult result, const Error& error) {
        // The log takes only the text of the error, while the listeners get the result and the
        // whole error.
        nimbase_log.info("Attempt to disable Nimbrel backups result: %{public}@, error: %{public}@",
                         StringFromIMDNimbaseBackupControllerResult(result), error.text);
        everyListener().send("didAttemptToDisableNimbrelBackups:error:", result, error);
    });
}

void setNimbrelBackupsDisabled(Request& request, bool disabled) {
    nimbase_log.info("%{public}@ (%{public}@)", request.call.method, flagText(disabled));
    // NimbaseSwitch::disable() sets the same flag to false, so a true given here lasts at most
    // until syncing is next turned off.
    request.nimbase.setBackupsDisabled(disabled);
}

void removePathFromNimbrelBackups(Request& request, const std::string& path) {
    nimbase_log.info("%{public}@ (%@)", request.call.method, path);
    recordCall("IMDNimbaseBackupController", "removePathFromNimbrelBackup:", {path});
}
