#include "Daemon/paired-unlock/lock/SDUnlockLockManager.h"

#include "Daemon/status/SDStatusMonitor.h"
#include "platform/keystore/DeviceLock.h"
#include "platform/settings/LockFacts.h"
#include "vuvidir/Logs.h"

std::shared_ptr<SDUnlockLockManager> SDUnlockLockManager::sharedLockManager() {
    return Program::current().shared<SDUnlockLockManager>();
}

SDUnlockLockManager::SDUnlockLockManager(std::unique_ptr<Wrist> wrist)
    : SDUnlockSessionManager("SDUnlockLockManager"), wrist_(std::move(wrist)) {}

void SDUnlockLockManager::published() {
    activate();
    paired_unlock_log.notice("Lock loading (compatibility state = %d, is paired = %@)", pairingCompatibilityState(),
                             deviceIsPaired());
    checkKeyBagState();
}

void SDUnlockLockManager::enableUnlockWithDevice(std::string_view device, SecureBytes passcode,
                                                 SFUnlockProtocol::FlagReply reply) {
    queue->assertCurrent();
    enabling_.enableUnlockWithDevice(device, std::move(passcode), std::move(reply));
}

void SDUnlockLockManager::disableUnlockWithDevice(const SFUnlockProtocol::FlagReply& reply) {
    enabling_.endRequest("Unlocking was turned off meanwhile");  // else the phone's answer would turn it on again
    SDUnlockSessionManager::disableUnlockWithDevice(reply);
}

bool SDUnlockLockManager::unlockEnabled() { return escrowRecordPresence() == Presence::present; }

// Only by opening a session does one learn of a record. One that is not available just now counts.
Presence SDUnlockLockManager::escrowRecordPresence() {
    if (const Presence keys = securityManager()->keys.presence(); keys != Presence::present) return keys;
    const VKXSession probe = securityManager()->unlockSessionAsOriginator(SDUnlockSecurityManager::Role::responder,
                                                                          SDUnlockSecurityManager::UsingEscrow::yes);
    if (probe.recordExists()) return Presence::present;
    const vkx::Status refusal = probe.status();
    return refusal == vkx::status::notFound || meansRefusedKey(refusal) ? Presence::absent : Presence::unknown;
}

std::vector<std::string> SDUnlockLockManager::generateDebugInfo() {
    std::vector<std::string> lines = SDUnlockSessionManager::generateDebugInfo();
    lines.push_back(debugLine("Waiting For Auth Token", unlock_.waitingForAuthToken()));
    return lines;
}

void SDUnlockLockManager::didReceiveProtoData(ByteView data, std::uint16_t type) {
    using enum SDUnlockMessageType;
    switch (static_cast<SDUnlockMessageType>(type)) {
        case reset: parse<SDUnlockReset>(data); return unlock_.reset();
        case disable:
            parse<SDUnlockDisable>(data);
            disableUnlockPairing();
            return;
        case stateRequest: return handleUnlockStateRequest(data);
        case setupSessionCreated: return enabling_.handleSetupSessionCreated(data);
        case setupCreateRecord: return enabling_.handleSetupCreateRecord(data);
        case sessionKeyExchangeRequest: return handleSessionKeyExchangeRequest(data);
        case sessionAuthToken: return handleSessionAuthToken(data);
        case stashKeyExchangeRequest: return stash_.handleStashKeyExchangeRequest(data);
        case stashToken: return stash_.handleStashToken(data);
        case longTermKeyResponse: return transfer_.handleLongTermKeyResponse(data);
        case startLTKTransfer: return handleStartLTK();
        case classALongTermKeyResponse: return enabling_.handleClassALongTermKeyResponse(data);
        default: return;
    }
}

void SDUnlockLockManager::handleStartLTK() {
    paired_unlock_log.notice("Received SDUnlockStartLTKTransfer");
    if (transfer_.isOutstanding() || enabling_.hasKeyOutstanding())
        return paired_unlock_log.notice("Received start ltk with request outstanding");
    transfer_.handleStartLTK();
}

// A Disable costs the phone its secret, so none is sent for what merely cannot be read just now. Nor does the answer to
// a state request then say that unlocking is off.
void SDUnlockLockManager::handleSessionKeyExchangeRequest(ByteView data) {
    if (escrowRecordPresence() == Presence::absent) {
        paired_unlock_log.notice("Unlock pairing is disabled");
        return sendDisableMessage();
    }
    if (localDeviceLocked()) return unlock_.handleSessionKeyExchangeRequest(data);
    paired_unlock_log.notice("Device already unlocked");
    sendDeviceLockStateChanged(true);
}

void SDUnlockLockManager::handleSessionAuthToken(ByteView data) {
    if (localDeviceLocked()) return unlock_.handleSessionAuthToken(data);
    paired_unlock_log.notice("Ignoring auth token, device unlocked");
    unlock_.reset();
    sendDeviceLockStateChanged(true);
}

void SDUnlockLockManager::handleUnlockStateRequest(ByteView data) {
    parse<SDUnlockStateRequest>(data);
    SDUnlockStateResponse response;
    if (const Presence record = escrowRecordPresence(); record != Presence::unknown)
        response.unlockEnabled = record == Presence::present;
    response.passcodeEnabled = DeviceLock().hasPasscode().valueOr(true);
    send(SDUnlockMessageType::stateResponse, response,
         [](const Error& error) { paired_unlock_log.error("Failed to send state response with error = %@", error); });
}

void SDUnlockLockManager::qdnControllerSpaceDidBecomeAvailable() {
    if (unlockEnabled()) sendDeviceLockStateChanged(monitor->deviceKeyBagUnlocked());
}

void SDUnlockLockManager::checkKeyBagState() {
    if (!unlockEnabled()) return;
    if (monitor->deviceKeyBagDisabled()) {
        paired_unlock_log.notice("Passcode disabled while conveyd wasn't running");
        disableUnlockPairing();
        sendDisableMessage();
    } else if (localDeviceLocked()) {
        paired_unlock_log.notice("Device locked on start up");
        sendDeviceLockStateChanged(false);
    }
}

// "Locking" and then "locked" make one report; either may come alone.
void SDUnlockLockManager::keyBagLockStateChange() {
    const std::int64_t state = monitor->deviceKeyBagState();
    paired_unlock_log.notice("keyBagLockStateChange: %ld", state);
    if (!unlockEnabled()) return paired_unlock_log.notice("Paired unlock disabled not sending lock state");

    const bool sentBefore = std::exchange(sentLockedState_, state == facts::bagLocking);
    if (state == facts::bagDisabled) {
        paired_unlock_log.notice("Passcode disabled");
        disableUnlockPairing();
        sendDisableMessage();
    } else if (state == facts::bagUnlocked) {
        sendDeviceLockStateChanged(true);
    } else if (state == facts::bagLocking || (state == facts::bagLocked && !sentBefore)) {
        sendDeviceLockStateChanged(false);
    }
}

bool SDUnlockLockManager::localDeviceLocked() const {
    const std::int64_t state = monitor->deviceKeyBagState();
    return state == facts::bagLocked || state == facts::bagLocking;
}

void SDUnlockLockManager::sendDeviceLockStateChanged(bool unlocked) {
    SDUnlockLockStateUpdated report;
    report.unlocked = unlocked;
    send(SDUnlockMessageType::lockStateUpdated, report,
         [](const Error& error) { paired_unlock_log.error("Failed to send device unlocked message: %@", error); });
}

void SDUnlockLockManager::devicesDidFailToPair(const Notification&) {
    paired_unlock_log.notice("Device pairing failed, throwing away anything that was setup");
    pairingEnded();
}

void SDUnlockLockManager::pairingEnded() {
    transfer_.resetLongTermKeyRequest();
    enabling_.pairingEnded();
}

void SDUnlockLockManager::resetAll() {
    unlock_.reset();
    stash_.reset();
}

SDUnlockSessionManager::SessionIDs SDUnlockLockManager::sessionIDs() const {
    return {enabling_.session().vkxSessionID(), unlock_.session().vkxSessionID(), stash_.session().vkxSessionID()};
}

bool SDUnlockLockManager::deleteEnabledState() {
    sentLockedState_ = false;
    return securityManager()->resetEscrowRecord();
}
