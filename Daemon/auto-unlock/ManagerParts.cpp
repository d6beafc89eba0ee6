#include "Daemon/auto-unlock/ManagerParts.h"

#include "Daemon/auto-unlock-keys/AutoUnlockDirectory.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockTransport.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockVKXManager.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockWiFiManager.h"
#include "Daemon/auto-unlock/KeyState.h"
#include "Daemon/auto-unlock/WatchDescriptions.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/keychain/KeychainKeys.h"
#include "platform/keystore/DeviceLock.h"
#include "platform/launch/NotifyName.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/pairing/ZUDudiveDodoziDazazere.h"
#include "platform/power/SystemActivity.h"
#include "platform/sensors/WearerFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/ManagedFacts.h"

namespace {

// The clients that list watches for a person to choose from.
constexpr std::string_view bundlesWithUniqueNames[] = {"com.velmar.settings.security", "com.velmar.unlock"};

std::string namesOf(const std::vector<SFAutoUnlockDevice>& devices) {
    std::string names;
    for (const SFAutoUnlockDevice& device : devices) names += (names.empty() ? "" : ", ") + device.description();
    return "(" + names + ")";
}

}  // namespace

SDAutoUnlockSessionManager::Parts::Parts(AutoUnlockContextRef context, const AutoUnlockObservers& observers)
    : context(context),
      pairedWatch(context, [this] { advertising.updateAdvertising(); }),
      suggestionManager(std::make_shared<SDAutoUnlockSuggestionManager>(context, advertising)),
      lockPairings(context, observers, *suggestionManager),
      attempts(context, observers, *suggestionManager),
      keyPairings(context, [this](const std::string& computerID) {
          keySessions.cancelSessionsOf(computerID);
          advertising.updateAdvertising();
          ownInfo.sendWatchInfoIfNeeded(true);
      }) {}

void SDAutoUnlockSessionManager::Parts::onqueue_start() {
    const auto center = NotificationCenter::current();
    // The state is read at once: by the time of the hop an unlock may be over.
    const auto keyBagLockStateChange = [this](const Notification&) {
        auto_unlock_log.notice("Keybag state changed %d", context->monitor->deviceKeyBagState());
        context->queue->async(context->whileAlive(
            [this, unlocked = context->monitor->deviceKeyBagUnlocked()] { handleLockStateChanged(unlocked); }));
    };
    subscriptions.push_back(
        center->observe(kStatusKeyBagLockStatusChanged, context->whileAlive(keyBagLockStateChange)));
    subscriptions.push_back(center->observeOn(context->queue, kStatusWirelessPowerChanged,
                                              context->whileAlive([this](auto&) { handleWiFiPowerChanged(); })));
    subscriptions.push_back(NotifyName(profileListChangedName).observe(context->queue, context->whileAlive([this] {
        handleManagementChanged();
    })));
    if (context->role == AutoUnlockRole::key) {
        subscriptions.push_back(center->observeOn(context->queue, ZUDudiveDodoziDazazereDeviceDidUnpairNotification,
                                                  context->whileAlive([this](auto&) { forgetComputersIfUnpaired(); })));
        for (const FactInfo* fact : std::initializer_list<const FactInfo*>{&facts::wrist, &facts::lostMode})
            subscriptions.push_back(
                Facts().observe(*fact, context->queue, context->whileAlive([this] { handleKeyStateChanged(); })));
    }
    if (context->role == AutoUnlockRole::lock) {
        SystemWakes::current();
        // Items come only while the computer is unlocked, so it can sign the keys among them.
        subscriptions.push_back(
            NotifyName(kKeychainSyncedChangesName).observe(context->queue, context->whileAlive([this] {
                context->keys->ltks.updateRemoteLTKs();
            })));
    }
    const bool startsUnlocked = context->monitor->deviceKeyBagUnlocked();
    handleWiFiPowerChanged();

    context->keys->start();
    if (context->role == AutoUnlockRole::key) forgetComputersIfUnpaired();
    suggestionManager->start();
    pairedWatch.start();
    handleKeyStateChanged();
    auto_unlock_log.notice("Resetting in progress state");
    SDAutoUnlockDynamicStoreSetInProgress(false);
    auto_unlock_log.notice("Auto Unlock eligible devices %@",
                           namesOf(context->directory->autoUnlockEligibleDevicesWithCloudPairing(
                               AutoUnlockDirectory::CloudPairing::optional)));
    SDAutoUnlockWiFiManager::sharedManager()->start();
    context->directory->updateApproveBluetoothIDs();
    if (context->role == AutoUnlockRole::lock) attempts.gate.handleLockStateChanged(startsUnlocked);
    disableIfPasscodeIsGone();
}

void SDAutoUnlockSessionManager::Parts::handleLockStateChanged(bool unlocked) {
    lockStateChangedDate = context->now();
    context->keys->handleKeyBagLockStateChanged();
    if (context->role == AutoUnlockRole::lock) attempts.gate.handleLockStateChanged(unlocked);
    if (context->role == AutoUnlockRole::key) handleKeyStateChanged();
    disableIfPasscodeIsGone();
}

// The watches forget their secrets, and no longer advertise for this computer. So does a watch itself: whoever gives it
// the next passcode may be somebody else.
void SDAutoUnlockSessionManager::Parts::disableIfPasscodeIsGone() {
    if (DeviceLock().hasPasscode().valueOr(true)) return;
    if (context->role == AutoUnlockRole::key) context->keys->deleteEscrowSecretForAllDevices();
    if (context->role != AutoUnlockRole::lock) return;
    if (context->keys->pairings.allPairedWatchDeviceIDs().empty()) return;
    auto_unlock_log.notice("Passcode removed, disabling Auto Unlock");
    context->keys->disablePairingForAllKeyDevices();
}

// Whoever wears the watch next may be somebody else. It may have been unpaired before this daemon ran.
void SDAutoUnlockSessionManager::Parts::forgetComputersIfUnpaired() {
    const auto registry = ZUDudiveDodoziDazazere::sharedInstance();
    if (!registry->getActivePairedDevice() && !registry->getRecentlyEndedDevices().empty())
        context->keys->deleteEscrowSecretForAllDevices();
}

void SDAutoUnlockSessionManager::Parts::handleKeyStateChanged() {
    keySessions.keyStateChanged();
    advertising.updateAdvertising();
    ownInfo.sendWatchInfoIfNeeded(false);
}

void SDAutoUnlockSessionManager::Parts::handleWiFiPowerChanged() {
    if (context->role == AutoUnlockRole::lock) attempts.gate.handleWiFiPowerChanged();
    if (context->role == AutoUnlockRole::key) keySessions.handleWiFiPowerChanged();
}

void SDAutoUnlockSessionManager::Parts::handleManagementChanged() {
    context->keys->handleManagementChanged();
    if (context->role == AutoUnlockRole::key) handleKeyStateChanged();
    attempts.handleManagementChanged();
    if (SDAutoUnlockDisallowedDueToManagement()) lockPairings.cancelEnablingAllDevices();
}

void SDAutoUnlockSessionManager::Parts::handleDevicesChanged() {
    context->keys->ltks.updateLocalLTK();
    if (context->role == AutoUnlockRole::lock) lockPairings.updateForCloudPairing();
    // A watch is a key only for computers that are listed, and at its start none may be.
    if (context->role == AutoUnlockRole::key) handleKeyStateChanged();
}

void SDAutoUnlockSessionManager::Parts::handleDisableMessage(const Bytes& data, const std::string& deviceID) {
    if (deviceID.empty()) return auto_unlock_log.notice("Received SDUnlockDisable but device ID is NULL");
    const auto message = proto::decodeOrEmpty<SDUnlockDisable>(data);
    auto_unlock_log.notice("Received SDUnlockDisable (device ID: %@, pairingID: %@)", deviceID,
                           message.pairingID.get());
    if (context->role == AutoUnlockRole::lock) lockPairings.handleDisableMessageForLock(message, deviceID);
    if (context->role == AutoUnlockRole::key) keyPairings.handleDisableMessageForKey(message, deviceID);
    context->keys->updateDynamicStoreEnabled();
}

void SDAutoUnlockSessionManager::Parts::handleWatchInfo(const Bytes& data, SDAutoUnlockMessageType type) {
    if (type == SDAutoUnlockMessageTypeWatchInfoRequest) return ownInfo.sendWatchInfoIfNeeded(true);
    if (context->role != AutoUnlockRole::key) pairedWatch.didReceiveWatchInfo(data);
}

std::vector<SFAutoUnlockDevice> SDAutoUnlockSessionManager::Parts::eligibleDevices(const std::string& bundleID) const {
    if (SDAutoUnlockDisallowedDueToManagement()) {
        auto_unlock_log.notice("No eligible devices: Auto Unlock disabled due to profile");
        return {};
    }
    AutoUnlockDirectory& directory = *context->directory;
    auto devices = directory.autoUnlockEligibleDevicesWithCloudPairing(AutoUnlockDirectory::CloudPairing::optional);
    auto_unlock_log.notice("Devices %@", namesOf(devices));
    if (devices.empty()) {
        const bool signedIn = context->monitor->signedIntoPrimaryNimbrelAccount();
        if (signedIn && directory.watches.cuffinExisted() && directory.watches.watchSeenRecently())
            devices.push_back(AutoUnlockDirectory::placeholderDevice());
        else
            auto_unlock_log.notice("No eligible devices (signed in: %{public}@, last watch seen: %@)",
                                   flagText(signedIn), directory.watches.lastSeenWatchDate());
    }
    if (std::ranges::count(bundlesWithUniqueNames, bundleID) > 0) {
        devices = SDAutoUnlockUniqueDeviceNamesForDevices(std::move(devices));
        for (SFAutoUnlockDevice& device : devices)
            if (!device.modelDescription.empty()) device.name += " " + device.modelDescription;
        auto_unlock_log.notice("Devices with description %@", namesOf(devices));
    }
    auto_unlock_log.notice("Ranging supported: %{public}@ for model: %@",
                           flagText(context->monitor->deviceSupportsRanging()), context->monitor->modelCode());
    return devices;
}

std::string SDAutoUnlockSessionManager::Parts::state() const {
    const SDStatusMonitor& monitor = *context->monitor;
    const PairedWatchInfo::Flags& watch = pairedWatch.watch();
    std::string text = "SDAutoUnlockSessionManager\n-------------\n";
    const auto add = [&](std::string_view label, const auto& value) { text += formatText("%@: %@\n", label, value); };
    add("Current Date", context->now());
    add("Ranging Supported", flagText(monitor.deviceSupportsRanging()));
    add("Model Identifier", monitor.modelCode());
    add("Device Has Passcode", flagText(KeyState::current().hasPasscode));
    add("Unlocked", flagText(monitor.deviceKeyBagUnlocked()));
    add("Lock State Changed", lockStateChangedDate);
    text += "\n";
    add("Paired Watch Unlocked", flagText(watch.unlocked));
    add("Paired Watch On Wrist", flagText(watch.onWrist));
    add("Paired Watch Unlock Enabled", flagText(watch.unlockEnabled));
    add("Paired Watch Wrist Detect Disabled", flagText(watch.wristDetectDisabled));
    add("Proxy Advertising Enabled", flagText(advertising.proxyAdvertisingEnabled()));
    add("Watch Info Received", pairedWatch.receivedWatchInfoDate());
    add("Advertising Changed Date", advertising.advertisingChangedDate());
    add("Nearby", flagText(context->transport->deviceNearby()));
    add("Nearby Devices Changed Date", pairedWatch.nearbyDeviceChangedDate());
    return text;
}

std::string SDAutoUnlockSessionManager::Parts::dumpState() const {
    auto_unlock_log.notice("Dumping state");
    return "Auto Unlock State\n" + state() + context->keys->state() + context->transport->state() +
           "Auto Unlock State End\n";
}
