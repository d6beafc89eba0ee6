#include "Daemon/auto-unlock-keys/RemoteLTKList.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockVKXManager.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/crypto/Digest.h"
#include "vuvidir/Logs.h"
#include "vuvidir/SFAutoUnlockDevice.h"
#include "vuvidir/SFUtilities.h"

namespace {

constexpr int unknownKeyClass = 0, otherKeyClass = 1, computerKeyClass = 2;
constexpr int signingKeyClass = 1;  // classes are labels: the local key is made under another

int keyClassOf(const std::optional<QDNDevice>& device) {
    if (!device) return unknownKeyClass;
    const bool isComputer = SFAutoUnlockDeviceTypeForModel(device->modelIdentifier) == SFAutoUnlockDeviceType::computer;
    return isComputer ? computerKeyClass : otherKeyClass;
}

// The record outlives the local key that it was made under, and the key store takes only what the present one has
// signed.
bool removeEscrowRecord(ByteView localLTK, ByteView listed) {
    const std::optional<Bytes> signedNow = SDVKXSignRemoteLTK(listed, otherKeyClass, localLTK, signingKeyClass);
    return signedNow && SDVKXDisablePairing({localLTK, *signedNow});
}

// A record is found only by its key, so it has to go before the list forgets that.
void removeRecordsOfReplacedKeys(ByteView localLTK, const RemoteLTKList::Entry& old, const RemoteLTKList::Entry& next) {
    for (const RemoteLTKList::Copy& copy : {old.legacy, old.modern}) {
        const auto isSame = [&](const RemoteLTKList::Copy& other) {
            return other.key && (other.key == copy.key || other.hash == copy.hash);
        };
        if (copy.key && !isSame(next.legacy) && !isSame(next.modern)) removeEscrowRecord(localLTK, *copy.key);
    }
}

// The key store refuses a damaged key with the same status, but does not sign it either.
bool isSignedByAnotherKey(ByteView localLTK, ByteView listed) {
    const VKXSession probe = SDVKXCreateAuthSession({localLTK, listed}, {.usingEscrow = true}, SDVKXProbe::yes);
    return probe.status() == vkx::status::keyUnknown &&
           SDVKXSignRemoteLTK(listed, otherKeyClass, localLTK, signingKeyClass);
}

std::string listText(const std::set<std::string>& devices) {
    return SFCompactStringFromCollection(std::vector(devices.begin(), devices.end()));
}

}  // namespace

// The local key

std::optional<Bytes> SDAutoUnlockVKXManager::localLTK() {
    return locked([this] { return localLTK_; });
}

std::optional<Bytes> SDAutoUnlockVKXManager::ltkHashForLocalLTK() {
    const std::optional<Bytes> key = localLTK();
    return key ? std::optional(sha256(*key)) : std::nullopt;
}

bool SDAutoUnlockVKXManager::loadLocalLTK() {
    const auto change = locked([this]() -> std::optional<LocalLTKChange> {
        loadLocalUniqueIDIfNeeded();
        if (localLTK_) {
            auto_unlock_log.notice("Local LTK Exists");
            return std::nullopt;
        }
        if (!localDeviceID_) {
            auto_unlock_log.error("Unable to load LTK (local device ID: %@)", localDeviceID_);
            return std::nullopt;
        }
        const LocalLTKChange done = loadLocalLTKLocked();
        auto_unlock_log.notice("Loaded local LTK: (%{public}@)", flagText(localLTK_.has_value()));
        return done;
    });
    if (change) followLocalLTK(*change);
    return change.has_value();
}

void SDAutoUnlockVKXManager::generateLocalLTK() {
    followLocalLTK(locked([this] { return generateLocalLTKLocked(); }));
}

void SDAutoUnlockVKXManager::checkLocalLTK() {
    if (!monitor_->deviceKeyBagUnlocked()) return auto_unlock_log.notice("Device locked, not checking local LTK");
    if (!localDeviceID()) return auto_unlock_log.error("Missing local device ID to check local LTK");
    const LocalLTKChange change = locked([this] { return checkLocalLTKLocked(); });
    followLocalLTK(change);
    if (change != LocalLTKChange::none) updateRemoteLTKs();
}

// A key that cannot be read now is not a missing one: a new key would end every pairing.
SDAutoUnlockVKXManager::LocalLTKChange SDAutoUnlockVKXManager::loadLocalLTKLocked() {
    auto info = unlockKeychain::ltkInfoForDeviceID(*localDeviceID_, LTKView::modern);
    const bool lacksModern = info && !*info;
    if (lacksModern) info = unlockKeychain::ltkInfoForDeviceID(*localDeviceID_, LTKView::legacy);
    if (!info) return LocalLTKChange::none;
    if (!*info) return generateLocalLTKLocked();

    SDAutoUnlockLTKInfo& record = **info;
    const bool isOld = record.version < unlockKeychain::ltkInfoVersion;
    if (lacksModern) auto_unlock_log.notice("Adding existing LTK to new syncing view");
    if (isOld) {
        auto_unlock_log.notice("Updating version for local LTK");
        record.version = unlockKeychain::ltkInfoVersion;
    }
    if (lacksModern || isOld) storeLocalLTKLocked(record);
    localLTK_ = record.ltk.get();
    return LocalLTKChange::loaded;
}

SDAutoUnlockVKXManager::LocalLTKChange SDAutoUnlockVKXManager::generateLocalLTKLocked() {
    auto_unlock_log.notice("Generating local LTK");
    if (monitor_->runningAsSetupUser() || !localDeviceID_) {
        auto_unlock_log.error("Unable to generate LTK (local device ID: %@, keybag state: %d, setup user: %{public}@)",
                              localDeviceID_, monitor_->deviceKeyBagState(), flagText(monitor_->runningAsSetupUser()));
        return LocalLTKChange::none;
    }
    const std::optional<Bytes> key = SDVKXGenerateLocalLTK(ltkKeyClass);
    if (!key) return LocalLTKChange::none;

    const std::optional<Uuid> bag = SDVKXKeybagUUID();
    const auto ltkID = bag ? std::optional(SDAutoUnlockDataFromUUID(*bag)) : std::nullopt;
    const bool saved = storeLocalLTKLocked(unlockKeychain::newLTKInfo(*key, ltkID));
    auto_unlock_log.notice("Saved Local LTK (device ID: %@, saved: %{public}@)", localDeviceID_, flagText(saved));
    if (!saved) return LocalLTKChange::none;
    localLTK_ = key;
    return LocalLTKChange::generated;
}

SDAutoUnlockVKXManager::LocalLTKChange SDAutoUnlockVKXManager::checkLocalLTKLocked() {
    auto_unlock_log.notice("Checking Local LTKs");
    const auto legacyRead = unlockKeychain::ltkInfoForDeviceID(*localDeviceID_, LTKView::legacy);
    const auto modernRead = unlockKeychain::ltkInfoForDeviceID(*localDeviceID_, LTKView::modern);
    if (!legacyRead || !modernRead) return LocalLTKChange::none;
    const std::optional<SDAutoUnlockLTKInfo>&legacy = *legacyRead, &modern = *modernRead;

    const auto isValid = [this](const SDAutoUnlockLTKInfo& info) {
        return SDVKXLocalLTKIsValid(info.ltk.value(), ltkKeyClass, k440Machine_);
    };
    const auto keep = [this](const SDAutoUnlockLTKInfo& info, std::string_view why) {
        auto_unlock_log.notice(why);
        return keepLocalLTKLocked(info);
    };
    const auto replace = [this](std::string_view why) {
        auto_unlock_log.notice(why);
        return generateLocalLTKLocked();
    };

    if (!legacy && !modern) return replace("Both LTKs missing, generating new LTK");
    if (!modern)
        return isValid(*legacy) ? keep(*legacy, "Modern LTK is missing: Storing legacy LTK")
                                : replace("Modern LTK is missing: Legacy LTK is invalid, regenerating");
    if (!legacy)
        return isValid(*modern) ? keep(*modern, "Legacy LTK is missing: Storing modern LTK")
                                : replace("Legacy LTK is missing: Modern LTK is invalid, regenerating");
    if (legacy->ltk.value() == modern->ltk.value()) {
        const bool valid = isValid(*modern);
        auto_unlock_log.notice("LTKs match (valid: %{public}@)", flagText(valid));
        if (!valid) return generateLocalLTKLocked();
        return isListOfFormerKeyLocked() ? LocalLTKChange::generated : LocalLTKChange::none;
    }
    if (isValid(*legacy)) return keep(*legacy, "LTK Mismatch: Legacy LTK is valid, overwriting modern LTK");
    if (isValid(*modern)) return keep(*modern, "LTK Mismatch: Modern LTK is valid, overwriting legacy LTK");
    return replace("LTK Mismatch: Modern LTK is invalid, regenerating");
}

// Clearing the list is the last step after a new key, so such a list tells that an earlier run ended before it was
// through. Looked for once in each run.
bool SDAutoUnlockVKXManager::isListOfFormerKeyLocked() {
    if (!localLTK_ || !remoteLTKs_->loadRemoteLTKsIfNeeded() || std::exchange(checkedListSigner_, true)) return false;
    for (const auto& [deviceID, entry] : remoteLTKs_->remoteLTKList()) {
        const std::optional<Bytes> listed = remoteLTKs_->remoteLTKForDeviceID(deviceID);
        if (listed && isSignedByAnotherKey(*localLTK_, *listed)) return true;
    }
    return false;
}

SDAutoUnlockVKXManager::LocalLTKChange SDAutoUnlockVKXManager::keepLocalLTKLocked(const SDAutoUnlockLTKInfo& info) {
    const bool saved = storeLocalLTKLocked(info);
    auto_unlock_log.notice("Saved Local LTK after validation check (device ID: %@, saved: %{public}@)", localDeviceID_,
                           flagText(saved));
    if (!saved || localLTK_ == info.ltk.get()) return LocalLTKChange::none;
    // What the other copy has signed is of no use with this one.
    if (std::exchange(localLTK_, info.ltk.get())) remoteLTKs_->clearRemoteLTKs();
    return LocalLTKChange::loaded;
}

bool SDAutoUnlockVKXManager::storeLocalLTKLocked(const SDAutoUnlockLTKInfo& info) {
    return unlockKeychain::storeLongTermKey(info, *localDeviceID_, monitor_->someComputerName());
}

// Without the lock, since it tells others.
void SDAutoUnlockVKXManager::followLocalLTK(LocalLTKChange change) {
    if (change == LocalLTKChange::generated) {
        auto_unlock_log.notice("New local LTK, clearing remote LTKs and disabling Auto Unlock for all keys");
        locked([this] { remoteLTKs_->loadRemoteLTKsIfNeeded(); });  // it names the other side of each pairing
        if (role_ == AutoUnlockRole::key) deleteEscrowSecretForAllDevices();
        disablePairingForAllKeyDevices();
        locked([this] { remoteLTKs_->clearRemoteLTKs(); });
        enabledDevicesMayHaveChanged();
    }
    if (change != LocalLTKChange::none) fetchLTKsFromCompanion();
}

void SDAutoUnlockVKXManager::updateLocalLTKForSignout() {
    locked([this] {
        auto info = localDeviceID_ ? unlockKeychain::ltkInfoForDeviceID(*localDeviceID_).valueOr({}) : std::nullopt;
        if (!info) return;
        info->signout = true;
        storeLocalLTKLocked(*info);
    });
}

// The keys of other devices

void SDAutoUnlockVKXManager::updateRemoteLTKs() {
    if (!monitor_->deviceSupportsRanging()) return;
    if (!monitor_->deviceWasUnlockedOnce())
        return auto_unlock_log.notice("Not updating remote LTKs because device not first unlocked");

    bool signedAny = false;
    for (const DeviceID& deviceID : locked([this] { return trimRemoteLTKsLocked(); }))
        signedAny |= signLTKsForDeviceID(deviceID);
    if (signedAny) locked([this] { auto_unlock_log.notice("Updated remote LTKs: %@", *remoteLTKs_); });
    enabledDevicesMayHaveChanged();
}

// Removes the devices that the keychain has no more, and answers those that have a copy there which is not signed.
std::set<std::string> SDAutoUnlockVKXManager::trimRemoteLTKsLocked() {
    if (!remoteLTKs_->loadRemoteLTKsIfNeeded()) return {};
    std::set<DeviceID> inKeychain, inList, toSign;
    bool knowsKeychain = true;
    for (const LTKView view : bothLTKViews) {
        const auto devices = unlockKeychain::keychainDevices(view, localDeviceID_);
        std::set<DeviceID> signedDevices = remoteLTKs_->signedDevices(view);
        if (!devices) knowsKeychain = false;
        for (const DeviceID& deviceID : devices.valueOr({})) {
            inKeychain.insert(deviceID);
            if (!signedDevices.contains(deviceID)) toSign.insert(deviceID);
        }
        inList.merge(signedDevices);
    }
    auto_unlock_log.notice("Keychain devices: %@", listText(inKeychain));

    for (const DeviceID& deviceID : inList) {
        if (!knowsKeychain || inKeychain.contains(deviceID)) continue;
        auto_unlock_log.notice("Device not in keychain, removing signed key: %@", deviceID);
        remoteLTKs_->removeRemoteLTKForDeviceID(deviceID);
    }
    auto_unlock_log.debug("Trimmed Keychain devices: %@", listText(toSign));
    return toSign;
}

void SDAutoUnlockVKXManager::checkRemoteLTKForDeviceID(const DeviceID& deviceID) {
    const bool hasChanged = locked([&] {
        const RemoteLTKList::Entry entry = remoteLTKs_->remoteLTKEntryForDeviceID(deviceID);
        for (const LTKView view : bothLTKViews) {
            const std::optional<Bytes> key = unlockKeychain::longTermKeyForDevice(deviceID, view);
            if (!key || sha256(*key) == entry.in(view).hash) continue;
            if (view == LTKView::legacy) auto_unlock_log.notice("Remote LTK needs resigning for pairing for hash");
            return true;
        }
        return false;
    });
    if (hasChanged) resignRemoteLTKForDeviceID(deviceID);
}

void SDAutoUnlockVKXManager::resignRemoteLTKForDeviceID(const DeviceID& deviceID) {
    if (signLTKsForDeviceID(deviceID)) enabledDevicesMayHaveChanged();
}

int SDAutoUnlockVKXManager::keyClassForDeviceID(const DeviceID& deviceID) const {
    return keyClassOf(transport_->qdnDeviceForUniqueID(deviceID));
}

// Everybody signs the keys of computers; a lock also those of watches.
bool SDAutoUnlockVKXManager::signLTKsForDeviceID(const DeviceID& deviceID) {
    const std::optional<QDNDevice> device = transport_->qdnDeviceForUniqueID(deviceID);
    const int keyClass = keyClassOf(device);
    const bool isWatch =
        device && SFAutoUnlockDeviceTypeForModel(device->modelIdentifier) == SFAutoUnlockDeviceType::watch;
    if (keyClass != computerKeyClass && !(isWatch && role_ == AutoUnlockRole::lock)) return false;
    return !monitor_->deviceKeyBagLocked() && locked([&] { return signLTKsLocked(deviceID, keyClass); });
}

bool SDAutoUnlockVKXManager::signLTKsLocked(const DeviceID& deviceID, int keyClass) {
    const std::optional<Bytes> legacy = unlockKeychain::longTermKeyForDevice(deviceID, LTKView::legacy);
    const std::optional<Bytes> modern = unlockKeychain::longTermKeyForDevice(deviceID, LTKView::modern);
    auto_unlock_log.notice("Signing remote LTK (device: %@ LTK: %{public}@, class: %d)", deviceID,
                           flagText(legacy.has_value()), keyClass);
    if ((!legacy && !modern) || !localLTK_) {
        auto_unlock_log.error("Missing signing info (remote exists %{public}@, local exists %{public}@)",
                              flagText(legacy || modern), flagText(localLTK_.has_value()));
        return false;
    }
    const auto sign = [&](const std::optional<Bytes>& key) -> RemoteLTKList::Copy {
        auto signedKey = key ? SDVKXSignRemoteLTK(*key, keyClass, *localLTK_, signingKeyClass) : std::nullopt;
        if (!signedKey) return {};
        return {std::move(signedKey), sha256(*key)};
    };
    const RemoteLTKList::Entry entry{sign(legacy), sign(modern)};
    if ((!entry.legacy.key && !entry.modern.key) || !remoteLTKs_->loadRemoteLTKsIfNeeded()) return false;
    if (role_ == AutoUnlockRole::lock)
        removeRecordsOfReplacedKeys(*localLTK_, remoteLTKs_->remoteLTKEntryForDeviceID(deviceID), entry);
    return remoteLTKs_->addRemoteLTK(deviceID, entry);
}

// Where the two copies differ, the record may be that of either.
bool SDAutoUnlockVKXManager::removeEscrowRecordLocked(const DeviceID& watchID) {
    const RemoteLTKList::Entry entry = remoteLTKs_->remoteLTKEntryForDeviceID(watchID);
    const std::optional<Bytes>&legacy = entry.legacy.key, &modern = entry.modern.key;
    if ((!legacy && !modern) || !localLTK_) return false;
    bool removed = !legacy || removeEscrowRecord(*localLTK_, *legacy);
    if (modern && modern != legacy) removed &= removeEscrowRecord(*localLTK_, *modern);
    return removed;
}

void SDAutoUnlockVKXManager::removeAllRemoteLTKsOnSignOut() {
    auto_unlock_log.notice("Removing all remote LTKs on sign out");
    locked([this] {
        for (const LTKView view : bothLTKViews)
            for (const DeviceID& deviceID : unlockKeychain::keychainDevices(view, localDeviceID_).valueOr({}))
                unlockKeychain::deleteRemoteLongTermKeyForDeviceID(deviceID, view, unlockKeychain::Tombstone::no);
        remoteLTKs_->clearRemoteLTKs();
    });
    enabledDevicesMayHaveChanged();
}

std::optional<Bytes> SDAutoUnlockVKXManager::remoteLTKForDeviceID(const DeviceID& deviceID) {
    return locked([&] { return remoteLTKs_->remoteLTKForDeviceID(deviceID); });
}

std::vector<Bytes> SDAutoUnlockVKXManager::allRemoteLTKData() {
    return locked([this] {
        std::vector<Bytes> keys;
        for (const auto& [deviceID, entry] : remoteLTKs_->remoteLTKList())
            if (entry.legacy.key) keys.push_back(*entry.legacy.key);
        return keys;
    });
}

bool SDAutoUnlockVKXManager::hashMatchesAnyRemoteLTKForDeviceID(const DeviceID& deviceID, ByteView ltkHash,
                                                                bool* isPreferred) {
    return locked([&] { return remoteLTKs_->hashMatchesAnyRemoteLTKForDeviceID(deviceID, ltkHash, isPreferred); });
}

std::int32_t SDAutoUnlockVKXManager::ltkSyncStatusForDeviceID(const DeviceID& deviceID,
                                                              const std::optional<Bytes>& hash, LTKView view) {
    return locked([&] { return remoteLTKs_->ltkSyncStatusForDeviceID(deviceID, hash, view); });
}
