#include "messaging/parleyd/nimbase/SyncRequests.h"

#include "messaging/parleyd/nimbase/NimbaseEngine.h"
#include "messaging/parleyd/standins/NimbaseSettings.h"
#include "messaging/parleyd/standins/RecordedCalls.h"
#include "platform/chatter/Chatterhub.h"
#include "platform/chatterbase/MessagingLog.h"
#include "platform/queues/Program.h"
#include "platform/settings/Defaults.h"

namespace {

constexpr const char *syncController = "IMDNimbaseSyncController", *chatSync = "IMDNimbaseChatSyncController",
                     *messageSync = "IMDNimbaseMessageSyncController",
                     *attachmentSync = "IMDNimbaseAttachmentSyncController", *zoneManager = "IMDRecordZoneManager",
                     *utilities = "IMDNimbaseUtilities", *spillbinManager = "IMDNimbaseSpillbinManager",
                     *automation = "ChattercoreAutomationNotifications";

// A request without arguments that is logged and handed on, and has no effect that anybody could see.
struct RecordedRequest {
    const char *name, *logLine, *receiver, *call;
};

// clang-format off
constexpr RecordedRequest recordedRequests[] = {
    {"deleteChatZone", "Request to delete chat zone and nuke chat sync token", chatSync, "deleteChatZone"},
    {"writeDirtyChats", "Request to write all dirty chats", nullptr, nullptr},
    {"syncChats", nullptr, syncController, "beginChatSyncPeriodic:NO activity:none"},
    {"clearChatZoneSyncToken", "Request to clear chat sync token", chatSync, "deletChatSyncToken"},
    {"deleteAttachmentZone", "Request to delete attachment zone", zoneManager, "deleteAttachmentZone"},
    {"writeAttachments", "Request to write all attachments", attachmentSync, "syncAttachmentsWithSyncType:2 deviceConditionsToCheck:0"},
    {"syncAttachments", "Request to sync all attachments", attachmentSync, "syncAttachmentsWithSyncType:0 deviceConditionsToCheck:0"},
    {"downloadAttachmentAssets", "Request to download Nimbase attachment assets", attachmentSync, "downloadAttachmentAssetsRestoringAttachments:YES useAlternativeDatabase:NO"},
    {"writeDirtyMessages", "Request to write all dirty messages", messageSync, "syncMessagesWithSyncType:2 deviceConditionsToCheck:0"},
    {"deleteMessagesZone", "Request to delete message zone", messageSync, "deleteMessagesZone"},
    {"syncMessages", "Request to sync with messages zone", messageSync, "syncMessagesWithSyncType:1 deviceConditionsToCheck:0"},
    {"initiateSync", nullptr, syncController, "beginInitialSync"},
    {"syncDeletesToNimbase", "Request from client to sync deletes to nimbase", syncController, "syncDeletesToNimbaseWithCompletion:"},
    {"sendRestoreFailuresLogDumps", nullptr, syncController, "sendRestoreFailuresLogDumps"},
    {"fetchSecurityLevelAndUpdateQocSwitchEligibility", "Request to fetch security level and update Qoc switch eligibility", utilities, "fetchSecurityLevelAndUpdateQocSwitchEligibility"},
    {"clearAnalyticDefaultsAndLocalSyncState", "Requested to clear analytic defaults and local sync state", syncController, "clearAnalyticDefaultsAndLocalSyncState"},
    {"updateAttachmentFileSizes", "Calling to update attachment file sizes", spillbinManager, "updateAttachmentFileSizesWithActivity:none"},
};
// clang-format on

void serveRecorded(const RecordedRequest& request, Request&) {
    if (request.logLine) nimbase_log.info(request.logLine);
    if (request.receiver) recordCall(request.receiver, request.call);
}

// The answers that come later are given without a context.
Broadcaster accountsListeners() {
    return sharedDaemon().broadcasterForListenersWithCapabilities(kCHBListenerCapAccounts);
}
Broadcaster everyListener() { return sharedDaemon().broadcasterWithMessageContext(); }

// Zones and syncing

void createChatZone(NimbaseEngine& engine, Request&) {
    nimbase_log.info("Request to create chat zone");
    engine.createZoneIfNeeded("createChatZoneIfNeededWithCompletionBlock:", [](const Error& error) {
        nimbase_log.info("Chat zone created %{public}@ error %{public}@", flagText(!error), error);
    });
}

void createAttachmentZone(NimbaseEngine& engine, Request&) {
    nimbase_log.info("Request to create attachment zone");
    engine.createZoneIfNeeded("createAttachmentZoneIfNeededWithCompletionBlock:", [](const Error& error) {
        nimbase_log.info("Attachment zone created %{public}@ error %{public}@", flagText(!error), error);
    });
}

void markAllChatsAsDirty(Request& request) {
    nimbase_log.info("Request to mark all chats as dirty");
    for (IMDChat& chat : request.hub.chats.chats()) {
        if (chat.cloudState == 0) continue;
        chat.resetNimbaseSyncState();
        request.hub.chats.save(chat);
    }
}

void _fetchRampStateIfNeededWithCompletion(NimbaseEngine& engine, const Task& completion) {
    setNimbaseDefault(IMNimbaseRequestPriorityRamp, true);
    if (engine.cachedRampState().featureAllowed) {
        nimbase_log.info("Cached Feature allowed. Calling completion block immediately");
        return completion();
    }
    nimbase_log.info("Not ramped in. Requesting ramp state as user indicated intent");
    engine.fetchLatestRampStateFromNimbase([completion](const RampState&) { completion(); });
}

void initiatePeriodicSync(NimbaseEngine& engine, Request&) {
    nimbase_log.info("beginning periodic sync and setting priority ramp request default");
    _fetchRampStateIfNeededWithCompletion(
        engine, [] { recordCall(syncController, "beginFullSyncPeriodic:NO deviceConditionsToCheck:2 activity:none"); });
}

void loadDirtyMessagesWithLimit(Request& request, std::int64_t limit) {
    (void)request.hub.store.messages.messagesThatNeedSyncWithNimbase(std::max<std::int64_t>(limit, 0));
}

void loadDeletedMessagesWithLimit(Request& request, std::int64_t limit) {
    nimbase_log.info("loadDeleted messages with limit %ld", limit);
    (void)request.hub.store.messages.copyMessagesThatNeedToBeDeletedInNimbase(std::max<std::int64_t>(limit, 0));
}

void clearLocalNimbaseSyncState(NimbaseEngine& engine, Request&) {
    for (const char* receiver : {chatSync, messageSync, attachmentSync, "IMDNimbaseRecordSaltManager"})
        recordCall(receiver, "clearLocalSyncState");
    recordCall("IMMetricsCollector", "clearInitialNimbaseSyncState");
    engine.clearNimbaseRelatedDefaults();
    recordCall(automation, "postCoreAutomationNotificationWithAction:clearLocalNimbaseSyncState");
}

void clearDataFromNimbase(NimbaseEngine& engine, Request&) {
    recordCall(zoneManager, "deleteAllZones");
    recordCall(chatSync, "deleteChatZone");
    recordCall(messageSync, "deleteMessagesZone");
    recordCall(attachmentSync, "deleteAttachmentZone");
    engine.deleteDeDupeRecordZone();
    engine.clearNimbaseRelatedDefaults();
    recordCall(automation, "postCoreAutomationNotificationWithAction:clearDataFromNimbase");
}

// The exit record

NimbaseEngine::Done logExitRecordChange(const char* format) {
    return [format](const Error& error) {
        nimbase_log.info(format, flagText(!error), error);
        if (!error) recordCall(utilities, "evalToggleNimbrelSettingsSwitch");
    };
}

void writeExitRecord(NimbaseEngine& engine, Request& request) {
    nimbase_log.info("Requesting to write Exit record for current date");
    engine.writeExitRecordWithDate(request.hub.program.engine.wallTime(),
                                   logExitRecordChange("Write Exit Record with success:%{public}@, error:%{public}@"));
}

void fetchExitRecord(NimbaseEngine& engine, Request&) {
    nimbase_log.info("Requesting to fetch exit record");
    engine.exitRecordDate([](std::optional<Date> date, const Error& error) {
        nimbase_log.info("Fetched Exit record date:%{public}@, error:%{public}@", date, error);
    });
}

void deleteExitRecord(NimbaseEngine& engine, Request&) {
    nimbase_log.info("Requesting to delete exit record");
    engine.deleteExitRecord(logExitRecordChange("Deleted exit record with success:%{public}@, error:%{public}@"));
}

void tryToDisableAllDevices(NimbaseEngine& engine, Request&) {
    engine.disableAllDevices(
        [](const Error& error) { accountsListeners().send("didAttemptToDisableAllDevicesResult:", !error); });
}

// State, salt and ramp

void broadcastNimbaseState(NimbaseEngine& engine, Request&) {
    nimbase_log.info("Requested to broadcast Nimbase state");
    engine.broadcastNimbaseState();
}

void broadcastNimbaseStateAfterClearingErrors(NimbaseEngine& engine, Request&) {
    nimbase_log.info("Requested to clear sync errors and broadcast Nimbase state");
    engine.broadcastNimbaseState();
}

void requestZEVEnabledState(NimbaseEngine& engine, Request&) {
    nimbase_log.info("Client requested ZEV Enabled State");
    engine.fetchZEVEnabledState([](std::uint64_t state) {
        nimbase_log.info("Broadcasting to Listeners ZEV Enabled State: %lu", state);
        accountsListeners().send("returnZEVEnabledState:", state);
    });
}

void fetchLatestSalt(NimbaseEngine& engine, Request&) {
    engine.fetchLatestRecordKeyFromNimbaseAndCreateIfKeyDoesNotExist();
}

void printCachedSalt(NimbaseEngine& engine, Request&) {
    nimbase_log.info("Current cached salt %{private}@", engine.cachedSalt());
}

void deleteSalt(NimbaseEngine& engine, Request&) {
    nimbase_log.info("Deleting salt locally and from nimbase");
    engine.deleteDeDupeRecordZone();
}

std::string rampText(const RampState& state) {
    return formatText("featureAllowed(%@) featurePromoted(%@) featureVisible(%@) fetchHadServerError(%@)",
                      flagText(state.featureAllowed), flagText(state.featurePromoted), flagText(state.featureVisible),
                      flagText(state.fetchHadServerError));
}

void fetchLatestRampState(NimbaseEngine& engine, Request&) {
    engine.fetchLatestRampStateFromNimbase([](const RampState& state) {
        nimbase_log.info("Fetched nimbase ramp state succeeded(%{public}@) %{public}@", flagText(state.fetchSucceeded),
                         rampText(state));
        everyListener().send("didFetchRampState:", state);
    });
}

void printCachedRampState(NimbaseEngine& engine, Request&) {
    nimbase_log.info("current nimbase ramp state %{public}@", rampText(engine.cachedRampState()));
}

// Diagnostics

void fetchSyncStateStatistics(Request& request) {
    const Result<Dictionary> statistics = request.hub.store.messages.statistics();
    if (!statistics) warning_log.warning("The store's statistics cannot be read: %{public}@", statistics.error());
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
    recordCall("IMDNimbaseExitManager",
               "submitAnalyticWithOperationGroupName:useProtectedDatabase:dictionary:", {group, true, metric});
}

void fetchNimbaseSyncStateDebuggingInfo(NimbaseEngine& engine, Request&, const Value& query) {
    recordCall(syncController, "syncStateDebuggingInfo:", {query});
    const Dictionary answer = engine.syncState();
    nimbase_log.info("fetched nimbase sync state debugging info: %{public}@", answer);
    everyListener().send("didFetchNimbaseSyncDebuggingInfo:", answer);
}

void tryToAutoCollectLogs(Request&, const std::string& error, const std::string& recipient) {
    nimbase_log.info("tryToAutoCollectLogsWithErrorString called with error: %@ sendto:%@", error, recipient);
    recordCall(utilities, "reportZEVDebuggingErrorWithString:internalOnly:initialSync:sendToHandle:",
               {error, true, false, recipient});
}

void logDumpAndSendMessage(Request&, const std::string& recipient, std::int32_t hours) {
    recordCall(utilities, "logDumpAndSendMessageTo:forHours:reason:", {recipient, hours, "WendrikRequest"});
}

// Purging and backups

void purgeAttachments(Request&, std::int64_t bytes) {
    if (Defaults("com.velmar.solvane").boolean("EnableSpillbin").value_or(false)) {
        nimbase_log.info("Calling to purge attachments with bytes: %lld", bytes);
        return recordCall(spillbinManager, "purgeAttachments:", {bytes});
    }
    warning_log.warning(
        "Tried to purge attachments without proper default ---- please set them: EnableSpillbin in com.velmar.solvane");
    if (IMIsRunningInAutomation())
        recordCall(automation, "postCoreAutomationNotificationFinishedPurgingAttachments:withErrorString:",
                   {false, "EnableSpillbin default not enabled"});
}

void metricAttachments(Request&, std::int64_t bytes) {
    nimbase_log.info("Calling to metric attachments with bytes: %lld", bytes);
    recordCall(spillbinManager, "metricAttachmentsToPurge:", {bytes});
}

void toggleNimbrelBackupsIfNeeded(NimbaseEngine& engine, Request&) {
    engine.toggleNimbrelBackupsIfNeeded([](IMDNimbaseBackupControllerResult result, const Error& error) {
        nimbase_log.info("Attempt to disable Nimbrel backups result: %{public}@, error: %{public}@",
                         StringFromIMDNimbaseBackupControllerResult(result), error.text);
        everyListener().send("didAttemptToDisableNimbrelBackups:error:", result, error);
    });
}

void setNimbrelBackupsDisabled(NimbaseEngine& engine, Request& request, bool disabled) {
    nimbase_log.info("%{public}@ (%{public}@)", request.call.method, flagText(disabled));
    engine.setBackupsDisabled(disabled);
}

void removePathFromNimbrelBackups(Request& request, const std::string& path) {
    nimbase_log.info("%{public}@ (%@)", request.call.method, path);
    recordCall("IMDNimbaseBackupController", "removePathFromNimbrelBackup:", {path});
}

// Gives the engine to the handlers that ask for it.
struct SyncRowMaker {
    NimbaseEngine& engine;

    template <class... Parameters>
    RequestRow operator()(std::string_view name, void (*handler)(NimbaseEngine&, Request&, Parameters...)) const {
        return requestArgument::row<std::decay_t<Parameters>...>(name, unchecked,
                                                                 std::bind_front(handler, std::ref(engine)));
    }
    template <class... Parameters>
    RequestRow operator()(std::string_view name, void (*handler)(Request&, Parameters...)) const {
        return requestRow(name, unchecked, handler);
    }
};

}  // namespace

bool IMIsRunningInAutomation() {
    return Defaults(messagingDaemonIdentifier).boolean("RunningInAutomation").value_or(false);
}

void uploadDailyAnalyticstoNimbase() {
    nimbase_log.info("Requested to upload daily syncing analytics to Nimbase");
    recordCall(syncController, "logNimbaseAnalytics");
    nimbase_log.info("Did not upload analytics to Nimbase.");
}

void broadcastNimbaseStateAfterFetchingAccountStatus(NimbaseEngine& engine) {
    nimbase_log.info("Requested to broadcast Nimbase state after fetching account status");
    engine.broadcastNimbaseStateAfterFetchingAccountStatus();
}

RequestRows syncRequests(NimbaseEngine& engine) {
    const SyncRowMaker row{engine};
    RequestRows rows{
        row("createChatZone", createChatZone),
        row("createAttachmentZone", createAttachmentZone),
        row("markAllChatsAsDirty", markAllChatsAsDirty),
        row("initiatePeriodicSync", initiatePeriodicSync),
        row("loadDirtyMessagesWithLimit:", loadDirtyMessagesWithLimit),
        row("loadDeletedMessagesWithLimit:", loadDeletedMessagesWithLimit),
        row("clearLocalNimbaseSyncState", clearLocalNimbaseSyncState),
        row("clearDataFromNimbase", clearDataFromNimbase),
        row("writeExitRecord", writeExitRecord),
        row("fetchExitRecord", fetchExitRecord),
        row("deleteExitRecord", deleteExitRecord),
        row("tryToDisableAllDevices", tryToDisableAllDevices),
        row("broadcastNimbaseState", broadcastNimbaseState),
        row(
            "broadcastNimbaseStateAfterFetchingAccountStatus",
            +[](NimbaseEngine& own, Request&) { broadcastNimbaseStateAfterFetchingAccountStatus(own); }),
        row("broadcastNimbaseStateAfterClearingErrors", broadcastNimbaseStateAfterClearingErrors),
        row("requestZEVEnabledState", requestZEVEnabledState),
        row("fetchLatestSalt", fetchLatestSalt),
        row("printCachedSalt", printCachedSalt),
        row("deleteSalt", deleteSalt),
        row("fetchLatestRampState", fetchLatestRampState),
        row("printCachedRampState", printCachedRampState),
        row(
            "uploadDailyAnalyticstoNimbase", +[](Request&) { uploadDailyAnalyticstoNimbase(); }),
        row("fetchSyncStateStatistics", fetchSyncStateStatistics),
        row("fetchSyncStateStats", fetchSyncStateStatistics),
        row("writeNimbaseSyncCounts:", writeNimbaseSyncCounts),
        row("reportMetricToNimbase:withDict:", reportMetricToNimbase),
        row("fetchNimbaseSyncStateDebuggingInfo:", fetchNimbaseSyncStateDebuggingInfo),
        row("tryToAutoCollectLogsWithErrorString:sendLogsTo:", tryToAutoCollectLogs),
        row("logDumpAndSendMessageTo:forHours:", logDumpAndSendMessage),
        row("purgeAttachments:", purgeAttachments),
        row("metricAttachments:", metricAttachments),
        row("toggleNimbrelBackupsIfNeeded", toggleNimbrelBackupsIfNeeded),
        row("setNimbrelBackupsDisabled:", setNimbrelBackupsDisabled),
        row("removePathFromNimbrelBackups:", removePathFromNimbrelBackups),
    };
    for (const RecordedRequest& request : recordedRequests)
        rows.push_back({request.name, {}, unchecked, std::bind_front(serveRecorded, request)});
    return rows;
}
