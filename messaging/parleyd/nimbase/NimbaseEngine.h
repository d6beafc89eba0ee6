#pragma once

#include "platform/chatter/IMDChat.h"
#include "platform/log/Log.h"
#include "platform/queues/Lifetime.h"
#include "platform/queues/Time.h"
#include "platform/values/Result.h"

class Chatterhub;

inline constexpr Log nimbase_log{"IMDaemon_Nimbase"};

// Whether the feature has been rolled out to this account.
struct RampState {
    bool fetchSucceeded = false, featureAllowed = false, featurePromoted = false, featureVisible = false;
    bool fetchHadServerError = false;

    static void fields(auto& state, auto field) {
        field("IMNimbaseRampStateFetchSucceeded", state.fetchSucceeded);
        field("IMNimbaseRampStateFeatureAllowed", state.featureAllowed);
        field("IMNimbaseRampStateFeaturePromoted", state.featurePromoted);
        field("IMNimbaseRampStateFeatureVisible", state.featureVisible);
        field("IMNimbaseRampStateFetchHadServerError", state.fetchHadServerError);
    }
};

enum class IMDNimbaseBackupControllerResult : std::int64_t { disabled = 0, notNeeded = 1, failed = 2 };
const char* StringFromIMDNimbaseBackupControllerResult(IMDNimbaseBackupControllerResult result);

// Stands for the engine that keeps messages in the cloud. It uploads nothing: what the cloud would hold about the
// account lies in the preferences, and the fact `nimbase-answers` says what it answers. Completions always come later.
// Lives on the main queue.
class NimbaseEngine {
public:
    using Done = std::function<void(const Error&)>;

    explicit NimbaseEngine(Chatterhub& hub) : hub_(hub) {}

    // Work that is only recorded.
    void run(std::string_view receiver, std::string_view call, const Array& arguments, Task done);
    void createZoneIfNeeded(std::string_view call, Done done);
    void uploadDailyAnalyticstoNimbase();

    // The switch, and the state that the listeners for accounts are told.
    void setNimbaseSyncingEnabled(bool enabled);
    void setBroadcastedSyncStateStateToStarting() { setStarting(true); }
    void setBroadcastedSyncStateStateToFinished() { setStarting(false); }
    void broadcastNimbaseState() const;
    void broadcastNimbaseStateAfterFetchingAccountStatus();
    void clearNimbaseRelatedDefaults();  // all but the switch
    Dictionary syncState() const;

    // The exit record says that the user has switched the feature off for all devices.
    void exitRecordDate(std::function<void(std::optional<Date>, const Error&)> done);
    void writeExitRecordWithDate(Date date, Done done);
    void deleteExitRecord(Done done);
    void disableAllDevices(Done done);

    void fetchLatestRecordKeyFromNimbaseAndCreateIfKeyDoesNotExist();
    std::optional<std::string> cachedSalt() const;
    void deleteDeDupeRecordZone();

    void fetchLatestRampStateFromNimbase(std::function<void(const RampState&)> done = {});
    RampState cachedRampState() const;

    struct Quota {
        std::uint64_t storageRequired = 0;
        std::optional<std::string> accountID;
        Error error;
    };
    void isFirstSync(std::function<void(bool, const Error&)> done);
    void checkNimbrelQuota(std::function<void(const Quota&)> done);
    void fetchZEVEnabledState(std::function<void(std::uint64_t)> done);

    bool backupsDisabled() const;
    void setBackupsDisabled(bool disabled);
    void toggleNimbrelBackupsIfNeeded(std::function<void(IMDNimbaseBackupControllerResult, const Error&)> done);

    std::uint64_t purgedAttachmentsCount(const Conversation& conversation);
    // One batch. It completes those whose file is there again.
    void downloadAttachmentAssets(Conversation conversation,
                                  std::function<void(std::vector<std::string> transferGUIDs)> done);

private:
    void later(Task task);
    void setStarting(bool starting);

    Chatterhub& hub_;
    bool starting_ = false;
    Lifetime lifetime_;
};

// Writes one of the feature's preferences; null removes it. A failure is warned about, and answered.
Error setNimbaseDefault(std::string_view key, Value value);
