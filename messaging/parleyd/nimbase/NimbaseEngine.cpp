#include "messaging/parleyd/nimbase/NimbaseEngine.h"

#include <algorithm>

#include "messaging/parleyd/standins/NimbaseSettings.h"
#include "messaging/parleyd/standins/RecordedCalls.h"
#include "platform/chatter/Chatterhub.h"
#include "platform/chatterbase/DaemonFacts.h"
#include "platform/chatterbase/MessagingLog.h"
#include "platform/queues/Program.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/Defaults.h"

namespace {

constexpr std::string_view exitDateKey = "ExitRecordDate", saltKey = "DeDupeSalt", rampKey = "RampState",
                           backupsKey = "BackupsDisabled";

Value nimbaseDefault(std::string_view key) { return Defaults(IMNimbaseDefinesDomain).value(key); }

Dictionary cloudAnswers() { return Facts().get(facts::nimbaseAnswers); }

Error failureOf(const char* step) {
    if (!std::ranges::count(textsIn(cloudAnswers().at("fail")), step)) return {};
    return {"Nimbase", 1, std::string("the cloud has failed at ") + step};
}

Error changeInCloud(const char* step, std::string_view key, Value value) {
    const Error error = failureOf(step);
    return error ? error : setNimbaseDefault(key, std::move(value));
}

IMDAttachmentStore::Attachments purgedAttachmentsIn(Chatterhub& hub, const Conversation& conversation) {
    auto attachments = hub.store.attachments.attachmentsIn(conversation);
    if (!attachments) {
        warning_log.warning("The attachments cannot be read: %{public}@", attachments.error());
        return {};
    }
    std::erase_if(*attachments,
                  [](const IMFileTransfer& each) { return each.cloudState != IMFileTransfer::CloudState::purged; });
    return *std::move(attachments);
}

}  // namespace

Error setNimbaseDefault(std::string_view key, Value value) {
    const Error error = Defaults(IMNimbaseDefinesDomain).set(key, std::move(value)).error();
    if (error) warning_log.warning("%{public}@ cannot be written: %{public}@", key, error);
    return error;
}

const char* StringFromIMDNimbaseBackupControllerResult(IMDNimbaseBackupControllerResult result) {
    constexpr const char* names[] = {"Disabled", "NotNeeded", "Failed"};
    return names[static_cast<std::size_t>(result)];
}

void NimbaseEngine::later(Task task) { hub_.program.mainQueue->async(lifetime_.guard(std::move(task))); }

void NimbaseEngine::run(std::string_view receiver, std::string_view call, const Array& arguments, Task done) {
    recordCall(receiver, call, arguments);
    later(std::move(done));
}

void NimbaseEngine::createZoneIfNeeded(std::string_view call, Done done) {
    run("IMDRecordZoneManager", call, {}, [done] { done(failureOf("createZone")); });
}

void NimbaseEngine::setNimbaseSyncingEnabled(bool enabled) {
    setNimbaseDefault(IMNimbaseSyncingEnabled, enabled);
    setStarting(false);  // there is no first sync to wait for
}

void NimbaseEngine::setStarting(bool starting) {
    starting_ = starting;
    broadcastNimbaseState();
}

Dictionary NimbaseEngine::syncState() const {
    return {{"enabled", nimbaseSyncingEnabled()},
            {"eligible", IMAllowMessagesInNimbrel()},
            {"starting", starting_},
            {"changing", nimbaseDefault(IMNimbaseStartingEnabledSettingChange).to<int>().value_or(0)},
            {"exitDate", nimbaseDefault(exitDateKey)},
            {"backupsDisabled", backupsDisabled()}};
}

void NimbaseEngine::broadcastNimbaseState() const {
    if (const Broadcaster listeners = hub_.daemon.broadcasterForListenersWithCapabilities(kCHBListenerCapAccounts))
        listeners.send("updateNimbaseStateWithDictionary:", syncState());
}

void NimbaseEngine::broadcastNimbaseStateAfterFetchingAccountStatus() {
    nimbase_log.info("Requested to broadcast Nimbase state after fetching account status");
    later([this] { broadcastNimbaseState(); });
}

void NimbaseEngine::uploadDailyAnalyticstoNimbase() {
    nimbase_log.info("Requested to upload daily syncing analytics to Nimbase");
    recordCall("IMDNimbaseSyncController", "logNimbaseAnalytics");
    nimbase_log.info("Did not upload analytics to Nimbase.");
}

void NimbaseEngine::clearNimbaseRelatedDefaults() {
    for (const std::string_view key : {rampKey, IMNimbaseRequestPriorityRamp,
                                       IMNimbaseCorebrennickLastFullSyncAttemptDate, IMNimbaseLastDeviceActivityDate})
        setNimbaseDefault(key, {});
}

void NimbaseEngine::exitRecordDate(std::function<void(std::optional<Date>, const Error&)> done) {
    later([done] {
        const Error error = failureOf("fetchExitRecord");
        done(error ? std::nullopt : nimbaseDefault(exitDateKey).to<Date>(), error);
    });
}

void NimbaseEngine::writeExitRecordWithDate(Date date, Done done) {
    later([date, done] { done(changeInCloud("writeExitRecord", exitDateKey, date)); });
}

void NimbaseEngine::deleteExitRecord(Done done) {
    later([done] { done(changeInCloud("deleteExitRecord", exitDateKey, {})); });
}

void NimbaseEngine::disableAllDevices(Done done) {
    writeExitRecordWithDate(hub_.program.engine.wallTime(), [this, done](const Error& error) {
        if (!error) setNimbaseSyncingEnabled(false);
        done(error);
    });
}

void NimbaseEngine::fetchLatestRecordKeyFromNimbaseAndCreateIfKeyDoesNotExist() {
    later([this] {
        if (!cachedSalt()) changeInCloud("salt", saltKey, toHex(hub_.program.device.random.bytes(16)));
    });
}

std::optional<std::string> NimbaseEngine::cachedSalt() const { return nimbaseDefault(saltKey).to<std::string>(); }

void NimbaseEngine::deleteDeDupeRecordZone() { setNimbaseDefault(saltKey, {}); }

void NimbaseEngine::fetchLatestRampStateFromNimbase(std::function<void(const RampState&)> done) {
    later([done] {
        const Dictionary answers = cloudAnswers();
        RampState state{.fetchHadServerError = true};
        if (!failureOf("ramp"))
            state = {true, answers.get("allowed", true), answers.get("promoted", false), answers.get("visible", true)};
        setNimbaseDefault(rampKey, recordFields::encode(state));
        if (done) done(state);
    });
}

RampState NimbaseEngine::cachedRampState() const {
    return recordFields::decode<RampState>(nimbaseDefault(rampKey).to<Dictionary>().value_or(Dictionary()));
}

void NimbaseEngine::isFirstSync(std::function<void(bool, const Error&)> done) {
    later([done] { done(cloudAnswers().get("firstSync", true), failureOf("firstSync")); });
}

void NimbaseEngine::checkNimbrelQuota(std::function<void(const Quota&)> done) {
    later([done] {
        if (const Error error = failureOf("quota")) return done({.error = error});
        done({cloudAnswers().get("storageNeeded", std::uint64_t{0}), Facts().get(facts::accountName)});
    });
}

void NimbaseEngine::fetchZEVEnabledState(std::function<void(std::uint64_t)> done) {
    later([done] { done(nimbaseSyncingEnabled()); });
}

bool NimbaseEngine::backupsDisabled() const { return nimbaseDefault(backupsKey) == true; }

void NimbaseEngine::setBackupsDisabled(bool disabled) { setNimbaseDefault(backupsKey, disabled); }

// What the cloud keeps anyway need not be in the device's backup.
void NimbaseEngine::toggleNimbrelBackupsIfNeeded(
    std::function<void(IMDNimbaseBackupControllerResult, const Error&)> done) {
    later([this, done] {
        using enum IMDNimbaseBackupControllerResult;
        if (!nimbaseSyncingEnabled() || backupsDisabled()) return done(notNeeded, {});
        const Error error = changeInCloud("backups", backupsKey, true);
        done(error ? failed : disabled, error);
    });
}

std::uint64_t NimbaseEngine::purgedAttachmentsCount(const Conversation& conversation) {
    return purgedAttachmentsIn(hub_, conversation).size();
}

void NimbaseEngine::downloadAttachmentAssets(Conversation conversation,
                                             std::function<void(std::vector<std::string>)> done) {
    later([this, conversation = std::move(conversation), done] {
        std::vector<std::string> completed;
        const auto markAsHere = [](IMFileTransfer& here) { here.cloudState = IMFileTransfer::CloudState::alsoInCloud; };
        for (const IMFileTransfer& attachment : purgedAttachmentsIn(hub_, conversation)) {
            if (std::error_code missing; std::filesystem::is_regular_file(attachment.path, missing) &&
                                         hub_.transfers.change(attachment.guid, markAsHere))
                completed.push_back(attachment.guid);
        }
        done(std::move(completed));
    });
}
