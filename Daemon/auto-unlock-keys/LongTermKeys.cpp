#include "Daemon/auto-unlock-keys/LongTermKeys.h"

#include "Daemon/auto-unlock-keys/AutoUnlockPeers.h"
#include "Daemon/auto-unlock-keys/TravellingLTKs.h"
#include "Daemon/auto-unlock-keys/VKXSession.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/crypto/Digest.h"
#include "platform/queues/Program.h"
#include "vuvidir/SFAutoUnlockDevice.h"
#include "vuvidir/SFUtilities.h"

namespace {

constexpr int unknownKeyClass = 0, otherKeyClass = 1, computerKeyClass = 2;
constexpr int signingKeyClass = 1;  // classes are labels: the local key is made under another
constexpr Duration loadingPause = 10s;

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

LongTermKeys::LongTermKeys(const AutoUnlockPeers& peers, Handlers handlers)
    : peers_(peers),
      monitor_(SDStatusMonitor::sharedMonitor()),
      handlers_(std::move(handlers)),
      loadingAgain_(Program::current().makeQueue("com.velmar.conveyd.auto-unlock.keys-retry-queue"),
                    [this] { updateLTKs(); }),
      queue_(Program::current().makeQueue("com.velmar.conveyd.auto-unlock.keys-queue")) {}

void LongTermKeys::updateLTKs() {
    if (!monitor_->deviceSupportsRanging()) return;
    const bool loaded = loadLocalLTK();
    updateRemoteLTKs();
    if (loaded) checkLocalLTK();
}

// The local key

std::optional<std::string> LongTermKeys::localDeviceID() const {
    return queue_->syncValue([this] { return local_.deviceID(); });
}

std::optional<Bytes> LongTermKeys::localLTK() const {
    return queue_->syncValue([this] { return local_.key(); });
}

std::optional<Bytes> LongTermKeys::ltkHashForLocalLTK() const {
    const std::optional<Bytes> key = localLTK();
    return key ? std::optional(sha256(*key)) : std::nullopt;
}

void LongTermKeys::updateLocalLTK() {
    if (monitor_->deviceSupportsRanging()) loadLocalLTK();
}

bool LongTermKeys::loadLocalLTK() {
    const auto outcome = queue_->syncValue([this] { return local_.loadIfMissing(); });
    if (outcome) tell(*outcome);
    // Before the first unlock nothing can be read. After it, only a failing disk is in the way.
    if (!localLTK() && monitor_->deviceWasUnlockedOnce()) loadingAgain_.arm(loadingPause);
    return outcome.has_value();
}

void LongTermKeys::generateLocalLTK() {
    tell(queue_->syncValue([this] { return local_.generate(); }));
}

void LongTermKeys::checkLocalLTK() {
    if (!monitor_->deviceKeyBagUnlocked()) return auto_unlock_log.notice("Device locked, not checking local LTK");
    if (!localDeviceID()) return auto_unlock_log.error("Missing local device ID to check local LTK");
    const LocalLTK::Outcome outcome = queue_->syncValue([this] { return reviewLocalLTK(); });
    tell(outcome);
    if (LocalLTK::isNew(outcome)) updateRemoteLTKs();
}

LocalLTK::Outcome LongTermKeys::reviewLocalLTK() {
    const bool hadKey = local_.key().has_value();
    const LocalLTK::Outcome outcome = local_.bringCopiesInStep();
    // What the other copy has signed is of no use with this one.
    if (outcome == LocalLTK::Outcome::loaded && hadKey) remote_.clearRemoteLTKs();
    return outcome == LocalLTK::Outcome::confirmed && isListOfFormerKey() ? LocalLTK::Outcome::generated : outcome;
}

// Clearing the list is the last step after a new key, so such a list tells that an earlier run ended before it was
// through. Looked for once in each run.
bool LongTermKeys::isListOfFormerKey() {
    const std::optional<Bytes>& localLTK = local_.key();
    if (!localLTK || std::exchange(checkedListSigner_, true)) return false;
    for (const auto& [deviceID, entry] : remote_.remoteLTKList()) {
        const std::optional<Bytes> listed = remote_.remoteLTKForDeviceID(deviceID);
        if (listed && isSignedByAnotherKey(*localLTK, *listed)) return true;
    }
    return false;
}

void LongTermKeys::tell(LocalLTK::Outcome outcome) {
    if (LocalLTK::isNew(outcome)) handlers_.localLTKChanged(outcome);
}

void LongTermKeys::updateLocalLTKForSignout() {
    queue_->sync([this] { local_.markSignedOut(); });
}

// Those of others

void LongTermKeys::updateRemoteLTKs() {
    if (!monitor_->deviceSupportsRanging()) return;
    if (!monitor_->deviceWasUnlockedOnce())
        return auto_unlock_log.notice("Not updating remote LTKs because device not first unlocked");

    bool signedAny = false;
    for (const DeviceID& deviceID : queue_->syncValue([this] { return trimRemoteLTKs(); }))
        signedAny |= signLTKsForDeviceID(deviceID);
    if (signedAny) queue_->sync([this] { auto_unlock_log.notice("Updated remote LTKs: %@", remote_); });
    handlers_.remoteLTKsMayHaveChanged();
}

// Removes the devices that the keychain has no more, and answers those that have a copy there which is not signed.
std::set<std::string> LongTermKeys::trimRemoteLTKs() {
    std::set<DeviceID> inKeychain, inList, toSign;
    bool knowsKeychain = true;
    for (const LTKView view : bothLTKViews) {
        const auto devices = unlockKeychain::keychainDevices(view, local_.deviceID());
        std::set<DeviceID> signedDevices = remote_.signedDevices(view);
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
        remote_.removeRemoteLTKForDeviceID(deviceID);
    }
    auto_unlock_log.debug("Trimmed Keychain devices: %@", listText(toSign));
    return toSign;
}

void LongTermKeys::checkRemoteLTKForDeviceID(const DeviceID& deviceID) {
    const bool hasChanged = queue_->syncValue([&] {
        const RemoteLTKList::Entry entry = remote_.remoteLTKEntryForDeviceID(deviceID);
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

void LongTermKeys::resignRemoteLTKForDeviceID(const DeviceID& deviceID) {
    if (signLTKsForDeviceID(deviceID)) handlers_.remoteLTKsMayHaveChanged();
}

int LongTermKeys::keyClassForDeviceID(const DeviceID& deviceID) const {
    return keyClassOf(peers_.qdnDeviceForUniqueID(deviceID));
}

bool LongTermKeys::signLTKsForDeviceID(const DeviceID& deviceID) {
    const std::optional<QDNDevice> device = peers_.qdnDeviceForUniqueID(deviceID);
    const int keyClass = keyClassOf(device);
    const bool isWatch =
        device && SFAutoUnlockDeviceTypeForModel(device->modelIdentifier) == SFAutoUnlockDeviceType::watch;
    if (keyClass != computerKeyClass && !(isWatch && role_ == AutoUnlockRole::lock)) return false;
    return !monitor_->deviceKeyBagLocked() &&
           queue_->syncValue([&] { return signCopiesInKeychain(deviceID, keyClass); });
}

bool LongTermKeys::signCopiesInKeychain(const DeviceID& deviceID, int keyClass) {
    const std::optional<Bytes>& localLTK = local_.key();
    const std::optional<Bytes> legacy = unlockKeychain::longTermKeyForDevice(deviceID, LTKView::legacy);
    const std::optional<Bytes> modern = unlockKeychain::longTermKeyForDevice(deviceID, LTKView::modern);
    auto_unlock_log.notice("Signing remote LTK (device: %@ LTK: %{public}@, class: %d)", deviceID,
                           flagText(legacy.has_value()), keyClass);
    if ((!legacy && !modern) || !localLTK) {
        auto_unlock_log.error("Missing signing info (remote exists %{public}@, local exists %{public}@)",
                              flagText(legacy || modern), flagText(localLTK.has_value()));
        return false;
    }
    const auto sign = [&](const std::optional<Bytes>& key) -> RemoteLTKList::Copy {
        auto signedKey = key ? SDVKXSignRemoteLTK(*key, keyClass, *localLTK, signingKeyClass) : std::nullopt;
        if (!signedKey) return {};
        return {std::move(signedKey), sha256(*key)};
    };
    const RemoteLTKList::Entry entry{sign(legacy), sign(modern)};
    if (!entry.legacy.key && !entry.modern.key) return false;
    if (role_ == AutoUnlockRole::lock)
        removeRecordsOfReplacedKeys(*localLTK, remote_.remoteLTKEntryForDeviceID(deviceID), entry);
    remote_.addRemoteLTK(deviceID, entry);
    return true;
}

// Where the two copies differ, the record may be that of either.
bool LongTermKeys::removeEscrowRecordOf(const DeviceID& watchID) const {
    return queue_->syncValue([&] {
        const std::optional<Bytes>& localLTK = local_.key();
        const RemoteLTKList::Entry entry = remote_.remoteLTKEntryForDeviceID(watchID);
        const std::optional<Bytes>&legacy = entry.legacy.key, &modern = entry.modern.key;
        if ((!legacy && !modern) || !localLTK) return false;
        bool removed = !legacy || removeEscrowRecord(*localLTK, *legacy);
        if (modern && modern != legacy) removed &= removeEscrowRecord(*localLTK, *modern);
        return removed;
    });
}

void LongTermKeys::removeAllRemoteLTKsOnSignOut() {
    auto_unlock_log.notice("Removing all remote LTKs on sign out");
    clearRemoteLTKs();
    updateRemoteLTKs();  // the keychain drops their copies itself, and may have those of the next account already
}

void LongTermKeys::clearRemoteLTKs() {
    queue_->sync([this] { remote_.clearRemoteLTKs(); });
}

std::optional<Bytes> LongTermKeys::remoteLTKForDeviceID(const DeviceID& deviceID) const {
    return queue_->syncValue([&] { return remote_.remoteLTKForDeviceID(deviceID); });
}

std::vector<std::string> LongTermKeys::devicesWithLTKs() const {
    std::vector<DeviceID> deviceIDs = peers_.qdnDevicesIDs();
    std::erase_if(deviceIDs, [this](const DeviceID& deviceID) { return !ltkExistsForKeyDevice(deviceID); });
    return deviceIDs;
}

std::map<std::string, RemoteLTKList::Entry> LongTermKeys::remoteLTKList() const {
    return queue_->syncValue([this] { return remote_.remoteLTKList(); });
}

std::vector<Bytes> LongTermKeys::allRemoteLTKData() const {
    std::vector<Bytes> keys;
    for (const auto& [deviceID, entry] : remoteLTKList())
        if (entry.legacy.key) keys.push_back(*entry.legacy.key);
    return keys;
}

bool LongTermKeys::hashMatchesAnyRemoteLTKForDeviceID(const DeviceID& deviceID, ByteView ltkHash,
                                                      bool* isPreferred) const {
    return queue_->syncValue(
        [&] { return remote_.hashMatchesAnyRemoteLTKForDeviceID(deviceID, ltkHash, isPreferred); });
}

std::int32_t LongTermKeys::ltkSyncStatusForDeviceID(const DeviceID& deviceID, const std::optional<Bytes>& hash,
                                                    LTKView view) const {
    return queue_->syncValue([&] { return remote_.ltkSyncStatusForDeviceID(deviceID, hash, view); });
}

LongTermKeys::Pair LongTermKeys::keysForDeviceID(const DeviceID& deviceID) const {
    return queue_->syncValue([&] {
        return Pair{local_.key().value_or(Bytes()), remote_.remoteLTKForDeviceID(deviceID).value_or(Bytes())};
    });
}

bool LongTermKeys::storeLongTermKey(const SDAutoUnlockLTKInfo& info, const DeviceID& deviceID, std::string_view name) {
    return queue_->syncValue([&] { return unlockKeychain::storeLongTermKey(info, deviceID, name); });
}

bool LongTermKeys::storeReceivedLTKs(const Value& keys, const DeviceID& deviceID, std::string_view name) {
    return queue_->syncValue(
        [&] { return deviceID != local_.deviceID() && ::storeReceivedLTKs(keys, deviceID, name); });
}
