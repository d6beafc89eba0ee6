#include "Daemon/auto-unlock/SDAutoUnlockSessionManager.h"

#include "Daemon/auto-unlock-keys/AutoUnlockDirectory.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockTransport.h"
#include "Daemon/auto-unlock/AutoUnlockRows.h"
#include "Daemon/auto-unlock/ManagerParts.h"
#include "Daemon/status/SmallUtilities.h"

void addAutoUnlockRows(CoreRegistry& registry) {
    registry.features.push_back(
        {.name = "auto-unlock", .order = startOrder::autoUnlock, .wanted = isNoAudioAccessory, .make = [] {
             const auto manager = SDAutoUnlockSessionManager::sharedManager();
             manager->start();
             return manager;
         }});
}

std::shared_ptr<SDAutoUnlockSessionManager> SDAutoUnlockSessionManager::sharedManager() {
    return Program::current().shared<SDAutoUnlockSessionManager>();
}

SDAutoUnlockSessionManager::SDAutoUnlockSessionManager()
    : sessionManagerQueue_(Program::current().makeQueue("com.velmar.conveyd.auto-unlock.session-manager-queue")) {}

SDAutoUnlockSessionManager::~SDAutoUnlockSessionManager() = default;

void SDAutoUnlockSessionManager::published() {
    parts_ = std::make_unique<Parts>(std::make_shared<AutoUnlockContext>(sessionManagerQueue_, weak_from_this()),
                                     observers_);
}

void SDAutoUnlockSessionManager::start() {
    onQueue([this](Parts& parts) {
        auto_unlock_log.notice("Session manager starting");
        parts.context->transport->setPrimaryClient(weak_from_this());
        parts.onqueue_start();
    });
    Program& program = Program::current();
    program.publish<AutoUnlockSessions>(shared_from_this());
    program.publish<AutoUnlockProvider>(shared_from_this());
    program.publish<UnlockAttemptProvider>(shared_from_this());
}

void SDAutoUnlockSessionManager::onQueue(std::function<void(Parts&)> task) {
    sessionManagerQueue_->async(
        weakly(this, [task = std::move(task)](SDAutoUnlockSessionManager& self) { task(*self.parts_); }));
}

// The requests of clients

// In its turn, since whoever asks for something must not hear how an earlier request has ended.
void SDAutoUnlockSessionManager::addObserver(const std::shared_ptr<Observer>& observer) {
    onQueue([this, observer](Parts&) { observers_.add(observer); });
}

void SDAutoUnlockSessionManager::repairCloudPairing() {
    onQueue([](Parts& parts) {
        auto_unlock_log.notice("Repair cloud pairing if necessary");
        parts.context->directory->cloudPairRetries.triggerCloudPairRetryWithShortRetryDeviceIDs({});
    });
}

void SDAutoUnlockSessionManager::eligibleDevicesRequestFromBundleID(std::string bundleID,
                                                                    SFUnlockProtocol::DevicesReply reply) {
    onQueue([=](Parts& parts) { reply(parts.eligibleDevices(bundleID), {}); });
}

void SDAutoUnlockSessionManager::enableAutoUnlockWithDevice(SFAutoUnlockDevice device, SecureBytes passcode) {
    onQueue([=, this](Parts& parts) {
        if (SDAutoUnlockDisallowedDueToManagement()) {
            auto_unlock_log.notice("Unable to enable Auto Unlock due to profile");
            return observers_.notifyObserverOfFailedToEnableDevice(device, forbiddenByManagement());
        }
        auto_unlock_log.notice("Enabling device %@, id %@", device, device.uniqueID);
        parts.lockPairings.onqueue_createPairingLockSessionWithDevice(device, passcode);
    });
}

void SDAutoUnlockSessionManager::cancelEnablingAutoUnlockForDevice(SFAutoUnlockDevice device) {
    onQueue([=](Parts& parts) { parts.lockPairings.cancelEnablingAutoUnlockForDeviceID(device.uniqueID); });
}

void SDAutoUnlockSessionManager::cancelEnablingAllDevices() {
    onQueue([](Parts& parts) { parts.lockPairings.cancelEnablingAllDevices(); });
}

void SDAutoUnlockSessionManager::disableAutoUnlockForDevice(SFAutoUnlockDevice device,
                                                            SFUnlockProtocol::FlagReply reply) {
    auto_unlock_log.notice("Disabling Auto Unlock (device: %@)", device);
    onQueue([=](Parts& parts) {
        const bool isListed = !device.uniqueID.empty();
        const bool disabled = isListed ? parts.lockPairings.disableAutoUnlockForDeviceID(device.uniqueID)
                                       : parts.lockPairings.disableUnlisted(device.placeholder ? "" : device.name);
        if (!reply) return;
        reply(disabled, isListed || disabled ? Error() : autoUnlockError(autoUnlockCode::noEnabledWatch));
    });
}

void SDAutoUnlockSessionManager::attemptAutoUnlockForType(std::int64_t type) {
    attemptAutoUnlock({.type = static_cast<AttemptType>(type)});
}

void SDAutoUnlockSessionManager::attemptAutoUnlock(AttemptRequest request) {
    auto_unlock_log.notice("Begin Auto Unlock: %{public}@", copyCurrentTime());
    onQueue([request = std::move(request)](Parts& parts) { parts.attempts.attemptAutoUnlock(request); });
}

void SDAutoUnlockSessionManager::autoUnlockStateWithCompletionHandler(SFUnlockProtocol::AutoUnlockStateReply reply) {
    const AutoUnlockAttempts::Progress progress = parts_->attempts.progress();
    auto_unlock_log.notice("State requested (attempt in progress: %{public}@, device: %@, state: %{public}@)",
                           flagText(progress.state != SFAutoUnlockState::notInProgress), progress.attemptDevice,
                           stringForState(progress.state));
    reply(progress.state, {});
}

void SDAutoUnlockSessionManager::authPromptInfoWithCompletionHandler(SFUnlockProtocol::PromptInfoReply reply) {
    reply(parts_->context->notificationsManager->authPromptInfo(), {});
}

// For the rest of the daemon

bool SDAutoUnlockSessionManager::attemptInProgress() {
    return parts_->attempts.progress().state != SFAutoUnlockState::notInProgress;
}

void SDAutoUnlockSessionManager::sendDisableMessageToDeviceID(const std::string& deviceID,
                                                              const std::optional<std::string>& pairingID) {
    sendDisableMessage(*parts_->context->transport, deviceID, pairingID);
}

void SDAutoUnlockSessionManager::sendWatchInfoIfNeeded(bool force) {
    onQueue([=](Parts& parts) {
        parts.advertising.updateAdvertising();
        parts.ownInfo.sendWatchInfoIfNeeded(force);
    });
}

void SDAutoUnlockSessionManager::clearAllKeysWithTokens() {
    onQueue([](Parts& parts) {
        parts.keySessions.clearAllKeysWithTokens();
        parts.handleKeyStateChanged();
    });
}

std::string SDAutoUnlockSessionManager::state(StateLevel level) {
    return level == StateLevel::full ? sessionManagerQueue_->syncValue([this] { return parts_->dumpState(); }) : "";
}

// From the transport

void SDAutoUnlockSessionManager::transportDidChangeDevices() { onQueue(&Parts::handleDevicesChanged); }

void SDAutoUnlockSessionManager::transportDidChangeNearbyState() {
    onQueue([](Parts& parts) { parts.pairedWatch.handleNearbyChangeCoalesced(); });
}

void SDAutoUnlockSessionManager::transportDidReceiveProxyTrigger() {
    onQueue([](Parts& parts) { parts.advertising.transportDidReceiveProxyTrigger(); });
}

void SDAutoUnlockSessionManager::didReceivePairingRequestWithSessionID(const Uuid& sessionID,
                                                                       const std::string& deviceID,
                                                                       const Bytes& requestData) {
    onQueue([=](Parts& parts) {
        parts.keyPairings.onqueue_createPairingKeySessionWithIdentifier(sessionID, deviceID, requestData);
    });
}

void SDAutoUnlockSessionManager::didReceiveProxyRequestWithSessionID(const Uuid& sessionID, const Bytes& requestData) {
    onQueue([=](Parts& parts) { parts.keySessions.onqueue_createWatchKeyProxySessionWithID(sessionID, requestData); });
}

void SDAutoUnlockSessionManager::didReceiveDisableMessage(const Bytes& data, const std::string& deviceID) {
    onQueue([=](Parts& parts) { parts.handleDisableMessage(data, deviceID); });
}

void SDAutoUnlockSessionManager::didReceiveWatchInfo(const Bytes& data, SDAutoUnlockMessageType type) {
    onQueue([=](Parts& parts) { parts.handleWatchInfo(data, type); });
}
