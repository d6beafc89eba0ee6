#include "Daemon/auto-unlock-keys/SDAutoUnlockVKXManager.h"

#include <unistd.h>

#include <algorithm>

#include "Daemon/auto-unlock-keys/KeyBagHold.h"
#include "Daemon/auto-unlock-keys/PairingRecords.h"
#include "Daemon/auto-unlock-keys/RemoteLTKList.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockTransport.h"
#include "Daemon/auto-unlock-keys/SessionKeys.h"
#include "Daemon/status/AccountChange.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "Daemon/status/StatusNames.h"
#include "platform/crypto/Digest.h"
#include "platform/keychain/Loopkeep.h"
#include "platform/notices/DistributedCenter.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/queues/Program.h"
#include "vuvidir/Logs.h"
#include "vuvidir/SFUnlockProtocols.h"
#include "vuvidir/SFUtilities.h"

namespace {

std::optional<std::string> readLocalDeviceID() {
    const std::string deviceID = QDNCopyLocalDeviceUniqueID();
    return deviceID.empty() ? std::nullopt : std::optional(deviceID);
}

}  // namespace

std::shared_ptr<SDAutoUnlockVKXManager> SDAutoUnlockVKXManager::sharedManager() {
    return Program::current().shared<SDAutoUnlockVKXManager>();
}

SDAutoUnlockVKXManager::SDAutoUnlockVKXManager() : SDAutoUnlockVKXManager(SDAutoUnlockTransport::sharedTransport()) {}

SDAutoUnlockVKXManager::SDAutoUnlockVKXManager(std::shared_ptr<AutoUnlockPeers> transport)
    : program_(Program::current()),
      transport_(std::move(transport)),
      monitor_(SDStatusMonitor::sharedMonitor()),
      keyBagHold_(std::make_unique<KeyBagHold>(monitor_)),
      queue_(program_.makeQueue("com.velmar.conveyd.auto-unlock.keys-queue")),
      localDeviceID_(readLocalDeviceID()),
      remoteLTKs_(std::make_unique<RemoteLTKList>()),
      pairingRecords_(std::make_unique<PairingRecords>()),
      sessionKeys_(std::make_unique<SessionKeys>()) {
    auto_unlock_log.notice("Local Unique ID:%@", localDeviceID_);
    auto_unlock_log.notice("Keystrip:%{public}@", flagText(k440Machine_));
}

SDAutoUnlockVKXManager::~SDAutoUnlockVKXManager() = default;

void SDAutoUnlockVKXManager::published() {
    transport_->setKeys(weak_from_this());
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
    loadWatchIDsToPairingRecords();
    updateLTKs();
    updateDynamicStoreEnabled();
    auto_unlock_log.notice("QSID: %{public}@", flagText(monitor_->myAltQSID().has_value()));
    if (SDAutoUnlockDisallowedDueToManagement()) autoUnlockDisabledDueToManagement_ = true;
    updateRangingKeysIfNeccesary();
}

void SDAutoUnlockVKXManager::updateLTKs() {
    if (!monitor_->deviceSupportsRanging()) return;
    const bool loaded = loadLocalLTK();
    updateRemoteLTKs();
    if (loaded) checkLocalLTK();
}

void SDAutoUnlockVKXManager::updateLocalLTK() {
    if (monitor_->deviceSupportsRanging()) loadLocalLTK();
}

void SDAutoUnlockVKXManager::updateDynamicStoreEnabled() {
    // Under the lock, so that an older answer is not written last.
    locked([this] {
        const auto isEnabled = [this](const DeviceID& watchID) { return deviceEnabledAsKey(watchID); };
        SDAutoUnlockDynamicStoreSetEnabled(std::ranges::any_of(allPairedWatchDeviceIDs(), isEnabled));
    });
}

// A lock's attempts read the transport's cached records, and its login screen the dynamic store.
void SDAutoUnlockVKXManager::enabledDevicesMayHaveChanged() {
    if (role_ != AutoUnlockRole::lock || !monitor_->deviceSupportsRanging()) return;
    transport_->refreshAutoUnlockDeviceCache();
    updateDynamicStoreEnabled();
}

void SDAutoUnlockVKXManager::loadLocalUniqueIDIfNeeded() {
    if (localDeviceID_) return;
    localDeviceID_ = readLocalDeviceID();
    auto_unlock_log.notice("Reloading local unique ID: %@", localDeviceID_);
}

std::optional<std::string> SDAutoUnlockVKXManager::localDeviceID() {
    return locked([this] { return localDeviceID_; });
}

bool SDAutoUnlockVKXManager::viewSyncing() const { return LoopkeepCCIsKinvaleUnlockSyncing(); }

std::shared_ptr<AutoUnlockSessions> SDAutoUnlockVKXManager::sessionManager() const {
    return program_.find<AutoUnlockSessions>();
}

void SDAutoUnlockVKXManager::sendToPairedDevice(SDAutoUnlockOutgoingMessage message, std::string_view failureFormat) {
    message.toDevice = QDNDefaultPairedDevice;
    message.sessionID = Uuid::parse(clientIdentifier);
    transport_->sendPayloadWithErrorHandler(
        message, [failureFormat](const Error& error) { auto_unlock_log.error(failureFormat, error); });
}

void SDAutoUnlockVKXManager::velmarAccountSignedOut() {
    auto_unlock_log.notice("VKX received Velmar Account sign out");
    removeAllRemoteLTKsOnSignOut();
    transport_->resetCuffinExisted();
    if (const auto sessions = sessionManager()) sessions->sendWatchInfoIfNeeded(/*force=*/true);
}

void SDAutoUnlockVKXManager::deviceFirstUnlocked() {
    SDAutoUnlockDeviceFirstUnlocked record;
    record.version = 1;
    sendToPairedDevice({.payload = record.data(), .type = SDAutoUnlockMessageTypeDeviceFirstUnlocked},
                       "Failed to send first unlocked message (error: %@)");
    updateRangingKeysIfNeccesary();
    updateLTKs();
}

void SDAutoUnlockVKXManager::handleKeyBagLockStateChanged() {
    keyBagHold_->keyBagChanged();
    // Nothing can be signed while it is locked.
    if (role_ != AutoUnlockRole::companion && monitor_->deviceKeyBagUnlocked()) screenLockUnlocked();
}

void SDAutoUnlockVKXManager::screenLockUnlocked() {
    if (!monitor_->deviceSupportsRanging()) return;
    loadLocalLTK();
    updateRemoteLTKs();
    checkLocalLTK();
    locked([this] { sessionKeys_->updateSessionKeys(); });
}

void SDAutoUnlockVKXManager::transportDidChangeDevices() {
    fetchLTKsFromCompanion();
    enabledDevicesMayHaveChanged();
}

void SDAutoUnlockVKXManager::consoleUserChanged() {
    if (!monitor_->currentConsoleUser()) return;
    auto_unlock_log.notice("Current console user changed (uid: %d, pid: %d)", ::getuid(), ::getpid());
    updateDynamicStoreEnabled();
}

void SDAutoUnlockVKXManager::handleManagementChanged(const Notification& notification) {
    const std::vector<std::string> domains = textsIn(notification.userInfo.at("com.velmar.Mandex.changedDomains"));
    if (std::ranges::count(domains, kAutoUnlockRestrictionsDomain) == 0) return;
    program_.mainQueue->async(weakly(this, [](SDAutoUnlockVKXManager& self) {
        const bool disallowed = SDAutoUnlockDisallowedDueToManagement();
        if (disallowed) auto_unlock_log.notice("Profile installed disabling Auto Unlock");
        if (self.autoUnlockDisabledDueToManagement_.exchange(disallowed) == disallowed) return;
        if (!disallowed) auto_unlock_log.notice("Profile uninstalled -- posting devices changed");
        DistributedCenter::current()->post(SFAutoUnlockManagerDevicesChangedNotification, {}, {},
                                           DistributedCenter::Delivery::immediate);
    }));
}

std::string SDAutoUnlockVKXManager::state() {
    return locked([this] {
        const auto devices = unlockKeychain::keychainDevices(LTKView::legacy, localDeviceID_).valueOr({});
        std::string text = formatText(
            "SDAutoUnlockVKXManager\n-------------\nLocal Unique ID: %@\n\nView Syncing: %@\nDevice First Unlocked: "
            "%@\n"
            "Keychain Devices: %@\nRemote LTK File Path: %@\nRemote LTKs\n",
            localDeviceID_, flagText(viewSyncing()), flagText(monitor_->deviceWasUnlockedOnce()),
            SFCompactStringFromCollection(std::vector(devices.begin(), devices.end())),
            RemoteLTKList::remoteLTKStorageFilePath());
        for (const auto& [deviceID, entry] : remoteLTKs_->remoteLTKList()) {
            // The text goes into diagnostics, so it has only the start of each key's digest.
            const Bytes key = entry.legacy.key.value_or(Bytes());
            text += formatText("Device ID: %@, Remote LTK ID: %@, %@, Remote LTK: %@\n", deviceID, entry.ltkID,
                               SDVKXPeerStateToString(SDVKXGetPeerState(key)),
                               key.empty() ? "(null)" : toHex(sha256(key)).substr(0, 8));
        }
        return text + "\n\n";
    });
}
