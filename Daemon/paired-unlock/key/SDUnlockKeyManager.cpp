#include "Daemon/paired-unlock/key/SDUnlockKeyManager.h"

#include "Daemon/status/SDStatusMonitor.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/pairing/ZUDudiveDodoziDazazere.h"
#include "vuvidir/Logs.h"

std::shared_ptr<SDUnlockKeyManager> SDUnlockKeyManager::sharedKeyManager() {
    return Program::current().shared<SDUnlockKeyManager>();
}

SDUnlockKeyManager::SDUnlockKeyManager()
    : SDUnlockSessionManager("SDUnlockKeyManager"),
      state_(*this, [this](bool enabledOnWatch) { syncUnlockEnabled(enabledOnWatch); }) {}

void SDUnlockKeyManager::published() {
    activate();
    for (const UnlockPairing& ended : endedPairings())
        disableUnlockPairingForSecurityManager(SDUnlockSecurityManager(ended));
    checkDevicePairingState();
    paired_unlock_log.notice("Key loading TinaryRegitry, (compatibility state = %d, is paired = %@)",
                             pairingCompatibilityState(), deviceIsPaired());
    if (inConfigureState() && securityManager()->keys.localLongTermKey().empty() && !deviceIsPaired()) {
        paired_unlock_log.notice("TinaryRegistry is already in the configure state");
        transfer_.handleConfigState();
    }
}

void SDUnlockKeyManager::addObservers() {
    SDUnlockSessionManager::addObservers();
    observe(kStatusUILockStatusChanged, [this](auto&) { handleUILockStateChange(); });
    observe(kStatusKeyBagLockStatusChanged, [this](auto&) { keyBagLockStateChange(); });
    observe(ZUDudiveDodoziDazazereDeviceDidUnpairNotification,
            [this](const Notification& notification) { devicesDidUnpair(notification); });
    observe(ZUDudiveDodoziDazazereDeviceDidBecomeActive, [this](auto&) {
        paired_unlock_log.notice("Device became active %{private}@", activeDevice());
        handleActiveDeviceUpdated();
    });
    observe(ZUDudiveDodoziDazazereDeviceDidEnterCompatibilityStateNotification,
            [this](auto&) { transfer_.deviceDidEnterConfigurationState(); });
}

bool SDUnlockKeyManager::unlockEnabled() {
    return SDUnlockSessionManager::unlockEnabled() && securityManager()->secret.checkForEscrowData();
}

// A Disable costs the watch its record, so none is sent for what merely cannot be read just now.
bool SDUnlockKeyManager::isKnownToBeDisabled() {
    const auto security = securityManager();
    return security->keys.presence() == Presence::absent || security->secret.presence() == Presence::absent;
}

void SDUnlockKeyManager::unlockStateForDevice(SFUnlockProtocol::StateReply reply) {
    queue->assertCurrent();
    state_.unlockState(std::move(reply));
}

void SDUnlockKeyManager::establishStashBagWithCompletionHandler(SFUnlockProtocol::FlagReply reply) {
    queue->assertCurrent();
    if (!reply) return;
    if (!unlockEnabled()) return SDUnlockSessionManager::establishStashBagWithCompletionHandler(std::move(reply));
    stash_.establishStashBag(std::move(reply));
}

std::vector<std::string> SDUnlockKeyManager::generateDebugInfo() {
    std::vector<std::string> lines = SDUnlockSessionManager::generateDebugInfo();
    const auto security = securityManager();
    lines.insert(lines.end(), {debugLine("Escrow Secret Exists", security->secret.checkForEscrowData()),
                               debugLine("Remote Device Locked", unlock_.remoteDeviceLocked),
                               formatText("Unlocking State:%@", stringForState(unlock_.unlockingState())),
                               formatText("Keychain Items:%@", security->secret.allKeychainItems())});
    return lines;
}

void SDUnlockKeyManager::didReceiveProtoData(ByteView data, std::uint16_t type) {
    using enum SDUnlockMessageType;
    switch (static_cast<SDUnlockMessageType>(type)) {
        case reset: return unlock_.handleResetState(data);
        case disable:
            parse<SDUnlockDisable>(data);
            disableUnlockPairing();
            return;
        case stateResponse: return state_.handleUnlockStateResponse(data);
        case lockStateUpdated: return handleRemoteLockStateChanged(data);
        case setupRequest: return setup_.handleSetupRequest(data);
        case setupCreateSecret: return setup_.handleCreateEscrowSecret(data);
        case sessionKeyExchangeResponse: return unlock_.handleSessionKeyExchangeResponse(data);
        case sessionConfirmation: return unlock_.handleUnlockConfirmation(data);
        case stashKeyExchangeResponse: return stash_.handleStashKeyExchangeResponse(data);
        case stashConfirmation: return stash_.handleStashConfirmation(data);
        case longTermKeyRequest: return transfer_.handleLongTermKeyRequest(data);
        case classALongTermKeyRequest: return setup_.handleClassALongTermKeyRequest(data);
        default: return;
    }
}

void SDUnlockKeyManager::qdnControllerNearbyStateChanged() {
    if (!qdnController.isDefaultPairedDeviceNearby()) unlock_.remoteDeviceLocked = true;
}

void SDUnlockKeyManager::handleRemoteLockStateChanged(ByteView data) {
    const auto report = parseOrEmpty<SDUnlockLockStateUpdated>(data);
    if (!report.unlocked.has()) return;
    if (!unlockEnabled()) {
        const bool isOfActiveWatch = securityManager()->pairing.isSame(UnlockPairing::of(activeDevice().get()));
        if (isOfActiveWatch && isKnownToBeDisabled()) return sendDisableMessage();
    }
    paired_unlock_log.notice(report.unlocked ? "Lock device is unlocked" : "Lock device is locked");
    unlock_.remoteDeviceLocked = !report.unlocked;
    if (report.unlocked) unlock_.reset();
}

void SDUnlockKeyManager::syncUnlockEnabled(bool enabledOnWatch) {
    if (enabledOnWatch && isKnownToBeDisabled()) {
        paired_unlock_log.notice("Local unlock disabled, remote enabled. Sending disable message");
        sendDisableMessage();
    } else if (!enabledOnWatch && unlockEnabled()) {
        paired_unlock_log.notice("Remote unlock disabled, local enabled. Disabling local unlock");
        disableUnlockPairing();
    }
}

void SDUnlockKeyManager::keyBagLockStateChange() {
    paired_unlock_log.notice("Keybag state changed %d", monitor->deviceKeyBagState());
    transfer_.keyBagLockStateChange();
    // Whoever sets the next passcode may be somebody else.
    if (monitor->deviceKeyBagDisabled() && unlockEnabled()) return disableUnlockWithDevice([](auto&&...) {});
    if (monitor->deviceKeyBagUnlocked()) unlock_.keyBagDidUnlock();
}

void SDUnlockKeyManager::handleUILockStateChange() {
    const bool unlocked = monitor->deviceUIUnlocked();
    paired_unlock_log.notice("Key manager received UI lock state changed (UI unlocked: %@)", unlocked);
    if (!unlocked) return;
    securityManager()->secret.migrateEscrowDataIfNeeded();
    unlock_.screenDidUnlock();
}

void SDUnlockKeyManager::checkDevicePairingState() {
    if (deviceIsPaired() || inConfigureState())
        return paired_unlock_log.notice("Devices paired/pairing (state = %d)", pairingCompatibilityState());
    paired_unlock_log.notice("Devices unpaired, disabling Paired Unlock");
    disableUnlockPairing();
}

void SDUnlockKeyManager::devicesDidUnpair(const Notification& notification) {
    paired_unlock_log.notice("Received devices unpaired notification: %{private}@", notification.userInfo);
    pairingEnded(notification, "No device in un-pair notification");
}

void SDUnlockKeyManager::devicesDidFailToPair(const Notification& notification) {
    paired_unlock_log.notice("Received devices failed to pair notification: %{private}@", notification.userInfo);
    pairingEnded(notification, "No device in pairing failed notification");
}

void SDUnlockKeyManager::pairingEnded(const Notification& notification, std::string_view lineWithoutDevice) {
    transfer_.pairingEnded();
    const auto device = deviceIn(notification);
    if (!device) return paired_unlock_log.error(lineWithoutDevice);
    paired_unlock_log.notice("Device from notification %{private}@", device);
    const UnlockPairing ended = UnlockPairing::of(device.get());
    if (!ended.isSame(securityManager()->pairing))
        return disableUnlockPairingForSecurityManager(SDUnlockSecurityManager(ended));
    disableUnlockPairing();
    handleActiveDeviceUpdated();
}

void SDUnlockKeyManager::handleActiveDeviceUpdated() {
    unlock_.remoteDeviceLocked = true;
    setup_.reset();
    unlock_.resetAndClearState();
    dropSecurityManager();
    updateSecurityManager();
}

SDUnlockSessionManager::SessionIDs SDUnlockKeyManager::sessionIDs() const {
    return {setup_.session().vkxSessionID(), unlock_.session().vkxSessionID(), stash_.session().vkxSessionID()};
}

// The legacy item counts as the active watch's secret.
bool SDUnlockKeyManager::deleteEnabledState() {
    const auto security = securityManager();
    const bool legacyIsGone = security->secret.deleteLegacyEscrowData();
    return security->secret.deleteEscrowData() && legacyIsGone;
}

void SDUnlockKeyManager::disableUnlockPairingForSecurityManager(const SDUnlockSecurityManager& manager) {
    manager.secret.deleteEscrowData();
    disableUnlockPairingForSecManager(manager);
}
