/*
 * Turns cloud syncing on and off through the engine and tells account listeners how it went.
 * Turning off happens in one go; turning on is a chain in which the exit record is fetched,
 * deleted if there is one, and only then is syncing enabled. Both end in didAttemptToSetEnabledTo,
 * which also resets the noted setting change. The count disablings_ ties them together: a chain
 * that finds it raised ends with the result false. The storage check is a chain of its own, whose
 * paths all end in answerStorageCheck.
 */
#include "messaging/parleyd/nimbase/NimbaseSwitch.h"

#include "messaging/parleyd/standins/NimbaseSettings.h"
#include "messaging/parleyd/standins/RecordedCalls.h"
#include "platform/chatterbase/MessagingLog.h"
#include "platform/settings/Defaults.h"

namespace {
enum SettingChange { noChange = 0, enabling = 1, disabling = 2 };

void noteSettingChange(SettingChange change) { setNimbaseDefault(IMNimbaseStartingEnabledSettingChange, int{change}); }
}  // namespace

void NimbaseSwitch::setNimbaseEnabled(Request&, bool enabled) {
    nimbase_log.info("Request to set nimbase enabled %{public}@", flagText(enabled));
    enabled ? enable() : disable();
}

void NimbaseSwitch::enable() {
    noteSettingChange(enabling);
    if (!Defaults(IMNimbaseDefinesNewDeviceBringUpDomain)
             .boolean(IMNimbaseDefinesNewDeviceBringUpHasPerformed)
             .value_or(false))
        engine_.setBroadcastedSyncStateStateToStarting();
    nimbase_log.info("Setting priority defaults");
    setNimbaseDefault(IMNimbaseRequestPriorityRamp, true);
    // The count is bound by value. An attempt begun at 0 that finds 1 on its return was overtaken
    // by disable() and leaves syncing off. Two enablings in a row share a number, so neither stops
    // the other.
    engine_.exitRecordDate(std::bind_front(&NimbaseSwitch::exitRecordFetched, this, disablings_));
}

void NimbaseSwitch::exitRecordFetched(std::uint64_t attempt, std::optional<Date> date, const Error& error) {
    // No date and no error means there is no record to delete, so enabling goes straight on.
    if (date && attempt == disablings_)
        engine_.deleteExitRecord(std::bind_front(&NimbaseSwitch::finishEnabling, this, attempt, "delete"));
    else
        finishEnabling(attempt, "request", error);
}

void NimbaseSwitch::finishEnabling(std::uint64_t attempt, const char* step, const Error& error) {
    if (error) {
        nimbase_log.info(
            "Unable to %{public}s exit record when trying to change Nimbrel enabled state.  Error: %{public}@", step,
            error);
        recordCall("IMMetricsCollector", "fileBugWithSubType:errorPayload:", {"setNimbaseEnabled", archive(error)});
    }
    const bool goesOn = !error && attempt == disablings_;
    if (goesOn) engine_.setNimbaseSyncingEnabled(true);
    // The setting is read again after the switch, so listeners hear true only if syncing really is
    // on.
    didAttemptToSetEnabledTo(true, goesOn && nimbaseSyncingEnabled());
}

void NimbaseSwitch::disable() {
    // Raised before anything else, so that an enabling still waiting for the engine cannot turn
    // syncing on again afterwards.
    ++disablings_;
    noteSettingChange(disabling);
    engine_.setNimbaseSyncingEnabled(false);
    didAttemptToSetEnabledTo(false, !nimbaseSyncingEnabled());
    engine_.setBackupsDisabled(false);
}

void NimbaseSwitch::didAttemptToSetEnabledTo(bool enabled, bool result) {
    nimbase_log.info("Completed changing enabled state to: %{public}@, with result: %{public}@", flagText(enabled),
                     flagText(result));
    noteSettingChange(noChange);
    daemon_.broadcasterForListenersWithCapabilities(kCHBListenerCapAccounts)
        .send("didAttemptToSetEnabledTo:result:", enabled, result);
    // enable() may have broadcast the starting state; a failed attempt must end it, as no sync
    // will follow.
    if (enabled && !result) engine_.setBroadcastedSyncStateStateToFinished();
}

void NimbaseSwitch::performAdditionalStorageRequiredCheck(Request&) {
    const bool backupExists = !engine_.backupsDisabled();
    nimbase_log.info("performAdditionalStorageRequiredCheckWithMessageContext , backup exists: %{public}@",
                     flagText(backupExists));
    if (backupExists) return answerStorageCheck({});
    engine_.isFirstSync([this](bool isFirst, const Error& error) {
        nimbase_log.info("isFirstSyncWithCompletion for checking account storage: %{public}@, error: %{public}@",
                         flagText(isFirst), error);
        // Domain and code are kept for the listeners, while the text is replaced by one that names
        // the failed step.
        if (error) return answerStorageCheck({.error = {error.domain, error.code, "Is first sync check failed"}});
        if (!isFirst) return answerStorageCheck({});
        engine_.checkNimbrelQuota(std::bind_front(&NimbaseSwitch::answerStorageCheck, this));
    });
}

void NimbaseSwitch::answerStorageCheck(const NimbaseEngine::Quota& quota) {
    daemon_.broadcasterForListenersWithCapabilities(kCHBListenerCapAccounts)
        .send("didPerformAdditionalStorageRequiredCheckWithSuccess:additionalStorageRequired:forAccountId:error:",
              !quota.error, quota.storageRequired, quota.accountID, quota.error);
}
