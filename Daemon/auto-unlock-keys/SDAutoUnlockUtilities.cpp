#include "Daemon/auto-unlock-keys/SDAutoUnlockUtilities.h"

#include <unistd.h>

#include <atomic>

#include "Daemon/status/Preferences.h"
#include "platform/queues/Program.h"
#include "platform/queues/Timer.h"
#include "platform/settings/Defaults.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/DynamicStore.h"
#include "vuvidir/Logs.h"
#include "vuvidir/SFAutoUnlockDynamicStore.h"
#include "vuvidir/SFAutoUnlockErrors.h"
#include "vuvidir/SFUtilities.h"

namespace {

constexpr Duration pauseAfterFailure = 3s;

struct FlagUpdate {
    Dictionary entry;  // as it is now
    bool changed = false;
    Error error;
};

// Keeps what else the entry holds, unless it is no dictionary.
FlagUpdate updateStoredFlag(std::string_view entryKey, std::string_view flagKey, bool flag) {
    FlagUpdate update;
    const auto change = [&](Value& stored) {
        update.entry = stored.to<Dictionary>().value_or(Dictionary());
        update.changed = update.entry.at(flagKey).to<bool>() != flag;
        update.entry[flagKey] = flag;
        if (update.changed) stored = update.entry;
    };
    update.error = DynamicStore().update(entryKey, change).error();
    return update;
}

bool writeEnabled(bool enabled) {
    auto_unlock_log.notice("Updating enable state in dynamic store: %{public}@", flagText(enabled));

    const FlagUpdate global =
        updateStoredFlag(SFAutoUnlockDynamicStoreSharingDomainKey, SFAutoUnlockDynamicStoreEnabledKey, enabled);
    if (global.changed)
        auto_unlock_log.notice("Updating global dynamic store (key: %{public}@, value: %{public}@)",
                               SFAutoUnlockDynamicStoreSharingDomainKey, global.entry);

    const FlagUpdate own = updateStoredFlag(SFAutoUnlockDynamicStoreEnabledPath, std::to_string(::getuid()), enabled);
    if (own.changed)
        auto_unlock_log.notice("Updating enabled dynamic store (key: %{public}@, value: %{public}@)",
                               SFAutoUnlockDynamicStoreEnabledPath, own.entry);
    else if (!own.error)
        auto_unlock_log.notice("Enabled dictionary exists %{public}@", own.entry);

    for (const Error& error : {global.error, own.error})
        if (error) auto_unlock_log.error("Failed to set global enabled state %d", error.code);
    return !global.error && !own.error;
}

bool writeInProgress(bool inProgress) {
    auto_unlock_log.notice("Updating in progress state in dynamic store: %{public}@", flagText(inProgress));
    bool written = true;
    for (const FlagUpdate& update :
         {updateStoredFlag(SFAutoUnlockDynamicStoreSharingDomainKey, SFAutoUnlockDynamicStoreInProgressKey, inProgress),
          updateStoredFlag(SFAutoUnlockDynamicStoreInProgressPath, std::to_string(::getuid()), inProgress)}) {
        if (update.error) auto_unlock_log.error("Failed to set in progress state %d", update.error.code);
        written &= !update.error;
    }
    return written;
}

// A flag that cannot be written is tried again, as it then is. For any queue.
class StoredFlag {
public:
    explicit StoredFlag(bool (*write)(bool flag)) : write_(write) {}

    void set(bool flag) {
        latest_ = flag;
        write();
    }

private:
    void write() {
        bool flag = false;
        do {
            flag = latest_;
            if (!write_(flag)) return again_.arm(pauseAfterFailure);
        } while (flag != latest_);
    }

    bool (*const write_)(bool flag);
    std::atomic<bool> latest_ = false;
    Timer again_{Program::current().mainQueue, [this] { write(); }};
};

struct StoredFlags {
    StoredFlag enabled{writeEnabled}, inProgress{writeInProgress};
};

}  // namespace

AutoUnlockRole SDAutoUnlockLocalRole() {
    const std::string deviceClass = Facts().get(facts::deviceClass);
    if (deviceClass == "computer") return AutoUnlockRole::lock;
    return deviceClass == "watch" ? AutoUnlockRole::key : AutoUnlockRole::companion;
}

Bytes SDAutoUnlockDataFromUUID(const Uuid& uuid) { return Bytes(uuid.bytes.begin(), uuid.bytes.end()); }

bool SDAutoUnlockDisallowedDueToManagement() {
    return Defaults(kAutoUnlockRestrictionsDomain).value("allowAutoUnlock") == Value(false);
}

Error forbiddenByManagement() { return autoUnlockError(autoUnlockCode::notPermitted, "Disabled due to profile"); }

bool SDAutoUnlockConnectionCacheEnabled() {
    return IsVelmarInternalBuild() && booleanValueForPreference("AUConnectionCacheEnabled", false);
}

void SDAutoUnlockDynamicStoreSetEnabled(bool enabled) {
    Program::current().shared<StoredFlags>()->enabled.set(enabled);
}

void SDAutoUnlockDynamicStoreSetInProgress(bool inProgress) {
    Program::current().shared<StoredFlags>()->inProgress.set(inProgress);
}
