#include "Daemon/paired-unlock/SDUnlockSessionManager.h"

#include "Daemon/metrics/DaemonMetrics.h"
#include "Daemon/paired-unlock/SDUnlockTimeouts.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/notices/DistributedCenter.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/pairing/ZUDudiveDodoziDazazere.h"
#include "platform/queues/Device.h"
#include "vuvidir/Logs.h"
#include "vuvidir/Queues.h"

namespace {

constexpr std::uint32_t sessionIDLimit = 0x7FFFFFFF;
constexpr std::uint32_t firstVersionWithNewLTKModel = 0x40000;

SDUnlockRoute routeOf(SDUnlockMessageType type) {
    using enum SDUnlockMessageType;
    constexpr auto bluetooth = SDUnlockSendOptionRequireBluetooth, local = SDUnlockSendOptionLocalDelivery;
    switch (type) {
        case reset: return {{}, local};
        case disable: return {{}, SDUnlockSendOptionAnyRoute};
        case lockStateUpdated: return {{}, local, SDUnlockSendDataClassClassD, "com.velmar.conveyd.lock-state"};
        case stateRequest:
        case stateResponse: return {SDUnlockStateRequestSendTimeout, local};
        case startLTKTransfer: return {SDUnlockStartLTKTimeout, bluetooth};
        case longTermKeyRequest:
        case longTermKeyResponse: return {SDUnlockLongTermKeySendTimeout, bluetooth};
        case classALongTermKeyRequest:
        case classALongTermKeyResponse: return {SDUnlockStandardSendTimeout, bluetooth, SDUnlockSendDataClassClassA};
        case setupRequest:
        case setupSessionCreated:
        case setupCreateSecret:
        case setupCreateRecord:
        case sessionKeyExchangeRequest: return {SDUnlockStandardSendTimeout, bluetooth};
        case sessionKeyExchangeResponse:
        case sessionAuthToken:
        case sessionConfirmation:
        case stashKeyExchangeRequest:
        case stashKeyExchangeResponse:
        case stashToken:
        case stashConfirmation: return {SDUnlockStandardSendTimeout, local};
    }
    fatal("a message type without a route");
}

bool hasProperty(const std::shared_ptr<PairedRegistryDevice>& device, std::string_view property) {
    return device && device->valueForProperty(property) == Value(true);
}

Error disabledError() { return SFUnlockErrorWithCode(kSFUnlockErrorDisabled, "Paired Unlock disabled"); }

}  // namespace

UnlockTimer::UnlockTimer(std::shared_ptr<Queue> queue, Task timedOut)
    : timer_(std::move(queue), [timedOut = std::move(timedOut)] {
          paired_unlock_log.notice("Session timer fired, resetting state");
          timedOut();
      }) {}

void UnlockTimer::restartUnlockTimer(Instant time) {
    paired_unlock_log.notice("restartUnlockTimer");
    timer_.armAt(time);
}

void UnlockTimer::invalidateUnlockTimer() {
    paired_unlock_log.notice("invalidateUnlockTimer");
    timer_.cancel();
}

SDUnlockSessionManager::SDUnlockSessionManager(std::string className)
    : queue(SFMainQueue()),
      monitor(SDStatusMonitor::sharedMonitor()),
      className_(std::move(className)),
      registry_(ZUDudiveDodoziDazazere::sharedInstance()),
      securityManager_(std::make_shared<SDUnlockSecurityManager>()) {}

SDUnlockSessionManager::~SDUnlockSessionManager() = default;

void SDUnlockSessionManager::activate() {
    queue->assertCurrent();
    updateSecurityManager();
    paired_unlock_log.notice("Pairing state on launch %d", pairingCompatibilityState());
    addObservers();
}

void SDUnlockSessionManager::addObservers() {
    paired_unlock_log.notice("Session manager adding observers");
    observe(kStatusDebugInfoRequested, [this](auto&) { logDebugClassInfo(className_, generateDebugInfo()); });
    observe(ZUDudiveDodoziDazazereDeviceDidFailToPairNotification,
            [this](const Notification& notification) { devicesDidFailToPair(notification); });
    const auto logState = [this](std::string_view name, std::string_view format) {
        observe(name, [this, format](auto&) { paired_unlock_log.notice(format, pairingCompatibilityState()); });
    };
    logState(ZUDudiveDodoziDazazereStatusDidChange, "Pairing status changed %d");
    logState(ZUDudiveDodoziDazazereDeviceDidBeginPairingNotification, "Pairing did begin %d");
    logState(ZUDudiveDodoziDazazereDeviceDidEnterCompatibilityStateNotification, "Device entered config state %d");
}

// All that is observed here is posted on the main queue.
void SDUnlockSessionManager::observe(std::string_view name, std::function<void(const Notification&)> handler) {
    observers_.push_back(NotificationCenter::current()->observe(name, std::move(handler)));
}

bool SDUnlockSessionManager::unlockEnabled() { return securityManager_->keys.ltksExist(); }

void SDUnlockSessionManager::disableUnlockWithDevice(const SFUnlockProtocol::FlagReply& reply) {
    queue->assertCurrent();
    const bool deleted = disableUnlockPairing();
    sendDisableMessage();
    reply(deleted, deleted ? Error() : SFUnlockErrorWithCode(kSFUnlockErrorGeneric, "Could not delete escrow data"));
}

void SDUnlockSessionManager::unlockStateForDevice(SFUnlockProtocol::StateReply reply) { reply.fail(disabledError()); }

void SDUnlockSessionManager::establishStashBagWithCompletionHandler(SFUnlockProtocol::FlagReply reply) {
    reply.fail(disabledError());
}

std::string SDUnlockSessionManager::debugLine(std::string_view title, bool flag) {
    return std::string(title) + (flag ? ":YES" : ":NO");
}

std::vector<std::string> SDUnlockSessionManager::generateDebugInfo() {
    const SessionIDs sessions = sessionIDs();
    return {debugLine("Unlock Enabled", unlockEnabled()),
            debugLine("Local Long Term Key Exists", !securityManager_->keys.localLongTermKey().empty()),
            debugLine("Remote Long Term Key Exists", !securityManager_->keys.remoteLongTermKey().empty()),
            formatText("Device Key Bag State:%ld", monitor->deviceKeyBagState()),
            formatText("VKX Key Bag State:%d", securityManager_->lockState()),
            debugLine("Device Nearby", qdnController.isDefaultPairedDeviceNearby()),
            formatText("Setup VKX Session ID:%ld", sessions.setup),
            formatText("Unlock VKX Session ID:%ld", sessions.unlock),
            formatText("Stash VKX Session ID:%ld", sessions.stash),
            formatText("Tinary Registry State:%d", pairingCompatibilityState()),
            debugLine("Device Paired", deviceIsPaired())};
}

std::shared_ptr<PairedRegistryDevice> SDUnlockSessionManager::activeDevice() const {
    for (const auto& device : registry_->getAllDevicesWithArchivedDevices())
        if (hasProperty(device, PairedRegistryDevicePropertyIsActive)) return device;
    return nullptr;
}

int SDUnlockSessionManager::pairingCompatibilityState() const { return registry_->compatibilityState(); }

bool SDUnlockSessionManager::inConfigureState() const {
    return pairingCompatibilityState() == ZUDudiveDodoziDazazere::configure;
}

bool SDUnlockSessionManager::deviceIsPaired() const {
    return hasProperty(activeDevice(), PairedRegistryDevicePropertyIsPaired);
}

std::vector<UnlockPairing> SDUnlockSessionManager::endedPairings() const {
    std::vector<UnlockPairing> ended;
    for (const auto& device : registry_->getRecentlyEndedDevices()) ended.push_back(UnlockPairing::of(device.get()));
    return ended;
}

std::shared_ptr<PairedRegistryDevice> SDUnlockSessionManager::deviceIn(const Notification& notification) {
    return notification.userInfo.at(ZUDudiveDodoziDazazereDevice).object<PairedRegistryDevice>();
}

void SDUnlockSessionManager::abortDevicePairingWithReason(std::string_view reason) {
    if (monitor->bypassLTKeyAbort() || !inConfigureState() || !shouldAbort()) return;
    paired_unlock_log.error("Long-Term Keys failed to transfer, aborting pairing");
    securityManager_->keys.deleteLongTermKeys();
    registry_->abortPairingWithReason(reason);
}

bool SDUnlockSessionManager::shouldAbort() const {
    const auto device = activeDevice();
    if (!device || PairedRegistryWrivosVersionForRemoteDevice(*device) < firstVersionWithNewLTKModel) return true;
    paired_unlock_log.notice("Watch supports new LTK model, not aborting.");
    return false;
}

void SDUnlockSessionManager::updateSecurityManager() {
    const auto device = activeDevice();
    const UnlockPairing pairing = UnlockPairing::of(device.get());
    if (!pairing.isComplete()) {
        // A device that has no watch is in order.
        return logPrint(paired_unlock_log, device ? logLevel::error : logLevel::info,
                        "Unable to create security manager (pairing id %@, pairing store path %@, active device "
                        "%{private}@)",
                        pairing.pairingID, pairing.pairingStorePath, device);
    }
    securityManager_ = std::make_shared<SDUnlockSecurityManager>(pairing);
    securityManager_->migrateIfNeeded();
    paired_unlock_log.notice("Created new security manager (pairing id %@, store path %@, device name %@)",
                             pairing.pairingID, pairing.pairingStorePath, pairing.deviceName);
}

void SDUnlockSessionManager::updateSecurityManagerIfNeeded() {
    if (!securityManager_->pairing.isComplete()) updateSecurityManager();
}

void SDUnlockSessionManager::dropSecurityManager() { securityManager_ = std::make_shared<SDUnlockSecurityManager>(); }

void SDUnlockSessionManager::enableUnlockPairing() {
    postStateChanged();
    paired_unlock_log.notice("Pairing Enabled");
}

bool SDUnlockSessionManager::disableUnlockPairing() {
    const bool deleted = deleteEnabledState() || securityManager_->keys.deleteLongTermKeys();
    resetAndClearState();
    disableUnlockPairingForSecManager(*securityManager_);
    postStateChanged();
    return deleted;
}

void SDUnlockSessionManager::disableUnlockPairingForSecManager(const SDUnlockSecurityManager& manager) {
    paired_unlock_log.notice("Pairing Disabled: %@", manager.pairing.pairingID);
}

// Without a pairing nothing can have changed, and a post would start the notification daemon on every device.
void SDUnlockSessionManager::postStateChanged() const {
    if (!securityManager_->pairing.isComplete()) return;
    DistributedCenter::current()->post(SFPairedUnlockStateChangedNotification, {}, {},
                                       DistributedCenter::Delivery::immediate);
}

void SDUnlockSessionManager::sendResetMessage(std::uint32_t sessionID, std::uint32_t reason) {
    SDUnlockReset message;
    message.sessionID = sessionID;
    message.resetReason = reason;
    send(SDUnlockMessageType::reset, message,
         [](const Error&) { paired_unlock_log.error("Failed to send device reset message"); });
}

void SDUnlockSessionManager::sendDisableMessage() {
    send(SDUnlockMessageType::disable, SDUnlockDisable(),
         [](const Error&) { paired_unlock_log.error("Failed to send disable message"); });
}

std::uint32_t SDUnlockSessionManager::generateSessionID() const {
    return Device::current().random.below(sessionIDLimit);
}

void SDUnlockSessionManager::sendRecord(SDUnlockMessageType type, const proto::Record& message, ErrorHandler failed) {
    paired_unlock_log.notice("Sending %{public}@", message.className());
    paired_unlock_log.notice("Message Contents %@", message);
    qdnController.sendProtocolBufferData(message.data(), static_cast<std::uint16_t>(type), routeOf(type),
                                         std::move(failed));
}

void SDUnlockSessionManager::logProtoBufReceived(const proto::Record& message) {
    paired_unlock_log.notice("Received %{public}@", message.className());
    paired_unlock_log.notice("Message Contents %@", message);
}
