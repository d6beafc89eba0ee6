#include "Daemon/auto-unlock-keys/SDAutoUnlockVKXManager.h"

#include <unistd.h>

#include <algorithm>

#include "Daemon/status/AccountChange.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "Daemon/status/StatusNames.h"
#include "platform/crypto/Digest.h"
#include "platform/keychain/Loopkeep.h"
#include "platform/notices/DistributedCenter.h"
#include "platform/queues/Program.h"
#include "vuvidir/SFUnlockProtocols.h"
#include "vuvidir/SFUtilities.h"

std::shared_ptr<SDAutoUnlockVKXManager> SDAutoUnlockVKXManager::sharedManager() {
    return Program::current().shared<SDAutoUnlockVKXManager>();
}

SDAutoUnlockVKXManager::SDAutoUnlockVKXManager()
    : program_(Program::current()),
      monitor_(SDStatusMonitor::sharedMonitor()),
      dynamicStoreQueue_(program_.makeQueue("com.velmar.conveyd.auto-unlock.dynamic-store-queue")) {}

void SDAutoUnlockVKXManager::published() {
    transport_->setKeysClient(weak_from_this());
    addObservers();
}

void SDAutoUnlockVKXManager::addObservers() {
    auto_unlock_log.debug("VKX manager adding observers");
    const auto observe = [this](std::string_view name, auto handler) {
        observers_.push_back(NotificationCenter::current()->observe(name, weakly(this, handler)));
    };
    observe(kStatusVelmarIDChanged, [](SDAutoUnlockVKXManager& self, const Notification& note) {
        const AccountChange change = AccountChange::in(note);
        if (change.signsOut()) self.velmarAccountSignedOut();
        if (change.signsIn) auto_unlock_log.notice("VKX received Velmar Account sign in");
    });
    observe(kStatusKeyBagFirstUnlock,
            [](SDAutoUnlockVKXManager& self, const Notification&) { self.deviceFirstUnlocked(); });
}

void SDAutoUnlockVKXManager::start() {
    if (!monitor_->deviceSupportsRanging()) return;
    ltks.updateLTKs();
    updateDynamicStoreEnabled();
    auto_unlock_log.notice("QSID: %{public}@", flagText(monitor_->myAltQSID().has_value()));
    if (SDAutoUnlockDisallowedDueToManagement()) autoUnlockDisabledDueToManagement_ = true;
    updateRangingKeysIfNeccesary();
}

bool SDAutoUnlockVKXManager::viewSyncing() const { return LoopkeepCCIsKinvaleUnlockSyncing(); }

std::shared_ptr<AutoUnlockSessions> SDAutoUnlockVKXManager::sessionManager() const {
    return program_.find<AutoUnlockSessions>();
}

// Events

void SDAutoUnlockVKXManager::velmarAccountSignedOut() {
    auto_unlock_log.notice("VKX received Velmar Account sign out");
    ltks.removeAllRemoteLTKsOnSignOut();
    if (const auto sessions = sessionManager()) sessions->sendWatchInfoIfNeeded(/*force=*/true);
}

void SDAutoUnlockVKXManager::deviceFirstUnlocked() {
    exchange.sendDeviceFirstUnlocked();
    updateRangingKeysIfNeccesary();
    ltks.updateLTKs();
}

void SDAutoUnlockVKXManager::updateRangingKeysIfNeccesary() {
    if (monitor_->deviceWasUnlockedOnce()) secrets.rewriteOldRangingKeys();
}

void SDAutoUnlockVKXManager::handleKeyBagLockStateChanged() {
    exchange.keyBagChanged();
    // Nothing can be signed while it is locked.
    if (role_ != AutoUnlockRole::companion && monitor_->deviceKeyBagUnlocked()) screenLockUnlocked();
}

void SDAutoUnlockVKXManager::screenLockUnlocked() {
    if (!monitor_->deviceSupportsRanging()) return;
    ltks.loadLocalLTK();
    ltks.updateRemoteLTKs();
    ltks.checkLocalLTK();
    secrets.updateSessionKeys();
}

void SDAutoUnlockVKXManager::didReceivePayload(const Bytes& payload, std::uint16_t type, const DeviceID& deviceID) {
    exchange.didReceivePayload(payload, type, deviceID);
}

void SDAutoUnlockVKXManager::transportDidChangeDevices() {
    exchange.fetchLTKsFromCompanion();
    enabledDevicesMayHaveChanged();
}

void SDAutoUnlockVKXManager::consoleUserChanged() {
    if (!monitor_->currentConsoleUser()) return;
    auto_unlock_log.notice("Current console user changed (uid: %d, pid: %d)", ::getuid(), ::getpid());
    updateDynamicStoreEnabled();
}

void SDAutoUnlockVKXManager::handleManagementChanged() {
    const bool disallowed = SDAutoUnlockDisallowedDueToManagement();
    if (disallowed) auto_unlock_log.notice("Profile installed disabling Auto Unlock");
    if (autoUnlockDisabledDueToManagement_.exchange(disallowed) == disallowed) return;
    if (!disallowed) auto_unlock_log.notice("Profile uninstalled -- posting devices changed");
    DistributedCenter::current()->post(SFAutoUnlockManagerDevicesChangedNotification, {}, {},
                                       DistributedCenter::Delivery::immediate);
}

// Changes

void SDAutoUnlockVKXManager::localLTKChanged(LocalLTK::Outcome outcome) {
    if (outcome == LocalLTK::Outcome::generated) {
        auto_unlock_log.notice("New local LTK, clearing remote LTKs and disabling Auto Unlock for all keys");
        if (role_ == AutoUnlockRole::key) deleteEscrowSecretForAllDevices();
        disablePairingForAllKeyDevices();
        ltks.clearRemoteLTKs();
        enabledDevicesMayHaveChanged();
    }
    exchange.fetchLTKsFromCompanion();
}

// A lock's attempts read cached records of the devices, and its login screen the dynamic store.
void SDAutoUnlockVKXManager::enabledDevicesMayHaveChanged() {
    if (role_ == AutoUnlockRole::lock && monitor_->deviceSupportsRanging()) keysChanged();
}

void SDAutoUnlockVKXManager::keysChanged() {
    NotificationCenter::current()->post(SDAutoUnlockVKXManagerKeysChangedNotification);
    if (role_ == AutoUnlockRole::lock) updateDynamicStoreEnabled();
}

void SDAutoUnlockVKXManager::updateDynamicStoreEnabled() {
    // One at a time, so that an older answer is not written last.
    dynamicStoreQueue_->sync([this] {
        const auto isEnabled = [this](const DeviceID& watchID) { return deviceEnabledAsKey(watchID); };
        SDAutoUnlockDynamicStoreSetEnabled(std::ranges::any_of(pairings.allPairedWatchDeviceIDs(), isEnabled));
    });
}

// Who unlocks whom

bool SDAutoUnlockVKXManager::deviceEnabledAsKey(const DeviceID& deviceID) {
    const LongTermKeys::Pair keys = ltks.keysForDeviceID(deviceID);
    if (keys.local.empty() || keys.remote.empty()) return false;
    const VKXSession probe = SDVKXCreateAuthSession({keys.local, keys.remote}, {.usingEscrow = true}, SDVKXProbe::yes);
    if (!probe.recordExists()) return false;

    const bool hasRangingKey = secrets.rangingKeyForDeviceID(deviceID).has_value();
    const bool hasCompanion = pairings.companionIDForWatchID(deviceID).has_value(), syncs = viewSyncing();
    if (hasRangingKey && hasCompanion && syncs) return true;
    auto_unlock_log.error(
        "Device not enabled but can create session (device: %@, ranging key exists: %{public}@, companion ID exists: "
        "%{public}@, view syncing: %{public}@)",
        deviceID, flagText(hasRangingKey), flagText(hasCompanion), flagText(syncs));
    return false;
}

bool SDAutoUnlockVKXManager::escrowSecretExistsForAnyOf(const std::vector<DeviceID>& deviceIDs) {
    const auto found = std::ranges::find_if(deviceIDs, [this](const DeviceID& deviceID) {
        return !ltks.deviceIsLocalDevice(deviceID) && secrets.escrowSecretExistsForDevice(deviceID);
    });
    if (found == deviceIDs.end()) return false;
    auto_unlock_log.debug("Escrow secret exists %@", *found);
    return true;
}

bool SDAutoUnlockVKXManager::deviceEnabledAsKeyForAnyDevice() {
    return escrowSecretExistsForAnyOf(ltks.devicesWithLTKs());
}

bool SDAutoUnlockVKXManager::deviceEnabledAsKeyForAnyQDNDevice() {
    return escrowSecretExistsForAnyOf(transport_->qdnDevicesIDs());
}

bool SDAutoUnlockVKXManager::localDeviceEnabledAsKey() {
    return monitor_->deviceWasUnlockedOnce() ? deviceEnabledAsKeyForAnyDevice() : deviceEnabledAsKeyForAnyQDNDevice();
}

bool SDAutoUnlockVKXManager::disablePairingWithKeyDevice(const DeviceID& watchID) {
    const bool disabled = ltks.removeEscrowRecordOf(watchID);
    pairings.removePairingRecordForWatchID(watchID);
    secrets.deleteRangingKeyForDeviceID(watchID);
    updateDynamicStoreEnabled();
    return disabled;
}

void SDAutoUnlockVKXManager::disablePairingForAllKeyDevices() {
    const std::vector<DeviceID> watchIDs = pairings.allPairedWatchDeviceIDs();
    auto_unlock_log.notice("Disabling pairing for all keys %@", SFCompactStringFromCollection(watchIDs));
    for (const DeviceID& watchID : watchIDs) {
        if (const auto sessions = sessionManager())
            sessions->sendDisableMessageToDeviceID(watchID, pairings.pairingIDForWatchID(watchID));
        if (!ltks.deviceIsLocalDevice(watchID)) disablePairingWithKeyDevice(watchID);
    }
    secrets.deleteAllRangingKeys();
}

void SDAutoUnlockVKXManager::deleteEscrowSecretForAllDevices() {
    const std::shared_ptr<AutoUnlockSessions> manager = sessionManager();
    for (const DeviceID& deviceID : ltks.devicesWithLTKs()) {
        if (ltks.deviceIsLocalDevice(deviceID)) continue;
        const std::optional<std::string> pairingID = secrets.keyPairingIDForDeviceID(deviceID);
        secrets.deleteEscrowSecretForDeviceID(deviceID);
        secrets.deleteRangingKeyForDeviceID(deviceID);
        if (pairingID && manager) manager->sendDisableMessageToDeviceID(deviceID, pairingID);
    }
    secrets.deleteAllEscrowSecrets();
    secrets.deleteAllRangingKeys();
    sessions.clearAllVKXCaches();
    if (manager) manager->clearAllKeysWithTokens();
    updateDynamicStoreEnabled();
}

std::string SDAutoUnlockVKXManager::state() {
    const std::optional<DeviceID> localDeviceID = ltks.localDeviceID();
    const auto devices = unlockKeychain::keychainDevices(LTKView::legacy, localDeviceID).valueOr({});
    std::string text = formatText(
        "SDAutoUnlockVKXManager\n-------------\nLocal Unique ID: %@\n\nView Syncing: %@\nDevice First Unlocked: %@\n"
        "Keychain Devices: %@\nRemote LTK File Path: %@\nRemote LTKs\n",
        localDeviceID, flagText(viewSyncing()), flagText(monitor_->deviceWasUnlockedOnce()),
        SFCompactStringFromCollection(std::vector(devices.begin(), devices.end())),
        RemoteLTKList::remoteLTKStorageFilePath());
    for (const auto& [deviceID, entry] : ltks.remoteLTKList()) {
        // The text goes into diagnostics, so it has only the start of each key's digest.
        const Bytes key = entry.legacy.key.value_or(Bytes());
        text += formatText("Device ID: %@, Remote LTK ID: %@, %@, Remote LTK: %@\n", deviceID, entry.ltkID,
                           SDVKXPeerStateToString(SDVKXGetPeerState(key)),
                           key.empty() ? "(null)" : toHex(sha256(key)).substr(0, 8));
    }
    return text + "\n\n";
}
