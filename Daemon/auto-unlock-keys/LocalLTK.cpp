#include "Daemon/auto-unlock-keys/LocalLTK.h"

#include "Daemon/auto-unlock-keys/SDAutoUnlockUtilities.h"
#include "Daemon/auto-unlock-keys/SDVKX.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/qdn/QDNDevice.h"

namespace {

constexpr int ltkKeyClass = 2;

std::optional<std::string> readLocalDeviceID() {
    const std::string deviceID = QDNCopyLocalDeviceUniqueID();
    return deviceID.empty() ? std::nullopt : std::optional(deviceID);
}

}  // namespace

LocalLTK::LocalLTK()
    : monitor_(SDStatusMonitor::sharedMonitor()),
      k440Machine_(SDAutoUnlockLocalDeviceHasK440()),
      localDeviceID_(readLocalDeviceID()) {
    auto_unlock_log.notice("Local Unique ID:%@", localDeviceID_);
    auto_unlock_log.notice("Keystrip:%{public}@", flagText(k440Machine_));
}

void LocalLTK::loadLocalUniqueIDIfNeeded() {
    if (localDeviceID_) return;
    localDeviceID_ = readLocalDeviceID();
    auto_unlock_log.notice("Reloading local unique ID: %@", localDeviceID_);
}

std::optional<LocalLTK::Outcome> LocalLTK::loadIfMissing() {
    loadLocalUniqueIDIfNeeded();
    if (localLTK_) {
        auto_unlock_log.notice("Local LTK Exists");
        return std::nullopt;
    }
    if (!localDeviceID_) {
        auto_unlock_log.error("Unable to load LTK (local device ID: %@)", localDeviceID_);
        return std::nullopt;
    }
    const Outcome outcome = load();
    auto_unlock_log.notice("Loaded local LTK: (%{public}@)", flagText(localLTK_.has_value()));
    return outcome;
}

// A key that cannot be read now is not a missing one: a new key would end every pairing.
LocalLTK::Outcome LocalLTK::load() {
    auto info = unlockKeychain::ltkInfoForDeviceID(*localDeviceID_, LTKView::modern);
    const bool lacksModern = info && !*info;
    if (lacksModern) info = unlockKeychain::ltkInfoForDeviceID(*localDeviceID_, LTKView::legacy);
    if (!info) return Outcome::unknown;
    if (!*info) return generate();

    SDAutoUnlockLTKInfo& record = **info;
    const bool isOld = record.version < unlockKeychain::ltkInfoVersion;
    if (lacksModern) auto_unlock_log.notice("Adding existing LTK to new syncing view");
    if (isOld) {
        auto_unlock_log.notice("Updating version for local LTK");
        record.version = unlockKeychain::ltkInfoVersion;
    }
    if (lacksModern || isOld) store(record);
    localLTK_ = record.ltk.get();
    return Outcome::loaded;
}

LocalLTK::Outcome LocalLTK::generate() {
    auto_unlock_log.notice("Generating local LTK");
    if (monitor_->runningAsSetupUser() || !localDeviceID_) {
        auto_unlock_log.error("Unable to generate LTK (local device ID: %@, keybag state: %d, setup user: %{public}@)",
                              localDeviceID_, monitor_->deviceKeyBagState(), flagText(monitor_->runningAsSetupUser()));
        return Outcome::unknown;
    }
    const std::optional<Bytes> key = SDVKXGenerateLocalLTK(ltkKeyClass);
    if (!key) return Outcome::unknown;

    const std::optional<Uuid> bag = SDVKXKeybagUUID();
    const auto ltkID = bag ? std::optional(SDAutoUnlockDataFromUUID(*bag)) : std::nullopt;
    const bool saved = store(unlockKeychain::newLTKInfo(*key, ltkID));
    auto_unlock_log.notice("Saved Local LTK (device ID: %@, saved: %{public}@)", localDeviceID_, flagText(saved));
    if (!saved) return Outcome::unknown;
    localLTK_ = key;
    return Outcome::generated;
}

LocalLTK::Outcome LocalLTK::bringCopiesInStep() {
    auto_unlock_log.notice("Checking Local LTKs");
    const auto legacyRead = unlockKeychain::ltkInfoForDeviceID(*localDeviceID_, LTKView::legacy);
    const auto modernRead = unlockKeychain::ltkInfoForDeviceID(*localDeviceID_, LTKView::modern);
    if (!legacyRead || !modernRead) return Outcome::unknown;
    const std::optional<SDAutoUnlockLTKInfo>&legacy = *legacyRead, &modern = *modernRead;

    const auto isValid = [this](const SDAutoUnlockLTKInfo& info) {
        return SDVKXLocalLTKIsValid(info.ltk.value(), ltkKeyClass, k440Machine_);
    };
    const auto keepFor = [this](std::string_view why, const SDAutoUnlockLTKInfo& info) {
        auto_unlock_log.notice(why);
        return keep(info);
    };
    const auto replaceFor = [this](std::string_view why) {
        auto_unlock_log.notice(why);
        return generate();
    };

    if (!legacy && !modern) return replaceFor("Both LTKs missing, generating new LTK");
    if (!modern)
        return isValid(*legacy) ? keepFor("Modern LTK is missing: Storing legacy LTK", *legacy)
                                : replaceFor("Modern LTK is missing: Legacy LTK is invalid, regenerating");
    if (!legacy)
        return isValid(*modern) ? keepFor("Legacy LTK is missing: Storing modern LTK", *modern)
                                : replaceFor("Legacy LTK is missing: Modern LTK is invalid, regenerating");
    if (legacy->ltk.value() == modern->ltk.value()) {
        const bool valid = isValid(*modern);
        auto_unlock_log.notice("LTKs match (valid: %{public}@)", flagText(valid));
        return valid ? Outcome::confirmed : generate();
    }
    if (isValid(*legacy)) return keepFor("LTK Mismatch: Legacy LTK is valid, overwriting modern LTK", *legacy);
    if (isValid(*modern)) return keepFor("LTK Mismatch: Modern LTK is valid, overwriting legacy LTK", *modern);
    return replaceFor("LTK Mismatch: Modern LTK is invalid, regenerating");
}

LocalLTK::Outcome LocalLTK::keep(const SDAutoUnlockLTKInfo& info) {
    const bool saved = store(info);
    auto_unlock_log.notice("Saved Local LTK after validation check (device ID: %@, saved: %{public}@)", localDeviceID_,
                           flagText(saved));
    if (!saved || localLTK_ == info.ltk.get()) return Outcome::unknown;
    localLTK_ = info.ltk.get();
    return Outcome::loaded;
}

bool LocalLTK::store(const SDAutoUnlockLTKInfo& info) const {
    return unlockKeychain::storeLongTermKey(info, *localDeviceID_, monitor_->someComputerName());
}

void LocalLTK::markSignedOut() {
    auto info = localDeviceID_ ? unlockKeychain::ltkInfoForDeviceID(*localDeviceID_).valueOr({}) : std::nullopt;
    if (!info) return;
    info->signout = true;
    store(*info);
}
