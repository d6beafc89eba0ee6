#include "Daemon/paired-unlock/key/RemoteUnlock.h"

#include "Daemon/paired-unlock/SDUnlockTimeouts.h"
#include "platform/queues/Engine.h"
#include "vuvidir/Logs.h"

std::string_view stringForState(SDUnlockKeyUnlockingState state) {
    switch (state) {
        case SDUnlockKeyUnlockingStateIdle: return "SDUnlockKeyUnlockingStateIdle";
        case SDUnlockKeyUnlockingStateEphemeralResponse: return "SDUnlockKeyUnlockingStateEphemeralResponse";
        case SDUnlockKeyUnlockingStateAuthConfirmation: return "SDUnlockKeyUnlockingStateAuthConfirmation";
    }
    return "Unknown State";
}

std::string SDUnlockSessionRecord::description() const {
    return formatText("<SDUnlockSessionRecord %p> (unlockSession = %ld, expireTime = %lld, keyData = %lu bytes)", this,
                      unlockSessionID, expireTime.time_since_epoch().count(), keyData.size());
}

RemoteUnlock::RemoteUnlock(SDUnlockSessionManager& manager)
    : manager_(manager), unlockTimer_(manager.queue, [this] { resetAndClearState(); }) {}

// The flag is set first: a start that fails at once takes it back.
void RemoteUnlock::keyBagDidUnlock() {
    unlockingForKeybagUnlock_ = true;
    if (!startUnlockIfNeeded()) unlockingForKeybagUnlock_ = false;
}

void RemoteUnlock::screenDidUnlock() {
    if (unlockingForKeybagUnlock_) return paired_unlock_log.notice("Already unlocking for keybag");
    startUnlockIfNeeded();
}

bool RemoteUnlock::startUnlockIfNeeded() {
    if (!manager_.unlockEnabled()) {
        paired_unlock_log.notice("Not initiating, not enabled");
        return false;
    }
    if (!remoteDeviceLocked) {
        paired_unlock_log.notice("Not initiating, remote unlocked");
        return false;
    }
    initiateRemoteUnlock();
    return true;
}

void RemoteUnlock::initiateRemoteUnlock() {
    paired_unlock_log.notice("Initiating unlock");
    switch (unlockingState_) {
        case SDUnlockKeyUnlockingStateIdle: return beginAttempt();
        case SDUnlockKeyUnlockingStateEphemeralResponse:
            paired_unlock_log.notice("Unlock already in progress with record = %@", sessionRecord_);
            sessionRecord_->expireTime += SDUnlockSessionResponseTimeout;
            return sendSessionKeyExchangeRequest();
        case SDUnlockKeyUnlockingStateAuthConfirmation:
            unlockingForKeybagUnlock_ = false;
            return paired_unlock_log.error("Initiating unlock out of state without record (state = %ld, record = %@)",
                                           unlockingState_, sessionRecord_);
    }
}

void RemoteUnlock::beginAttempt() {
    manager_.updateSecurityManager();
    paired_unlock_log.notice("Using escrow record = %@", useEscrowRecord);
    unlockAuthSession_ = openSession();
    if (!unlockAuthSession_.sessionIsValid()) {
        const vkx::Status errorCode = unlockAuthSession_.status();
        paired_unlock_log.error("Could not create VKX session (errorCode: %x)", errorCode);
        reset();
        if (!meansRefusedKey(errorCode) && errorCode != vkx::status::notPermitted) return;
        paired_unlock_log.fault("Local LTK corrupted. Deleting LTKs, disabling Unlock with Pellix");
        return giveUpKeys();
    }
    const auto keyData = unlockAuthSession_.stepSessionWithData();
    if (!keyData) {
        paired_unlock_log.error("Could not generate ephmeral key data");
        return reset();
    }
    sessionRecord_ = {
        *keyData, manager_.generateSessionID(),
        manager_.queue->engine.now() + SDUnlockSessionResponseTimeout + SDUnlockWristAndMotionDetectionTimeout};
    setUnlockingState(SDUnlockKeyUnlockingStateEphemeralResponse);
    sendSessionKeyExchangeRequest();
}

VKXSession RemoteUnlock::openSession() {
    using UsingEscrow = SDUnlockSecurityManager::UsingEscrow;
    constexpr auto role = SDUnlockSecurityManager::Role::originator;
    const auto security = manager_.securityManager();
    if (!useEscrowRecord) {
        if (auto session = security->unlockSessionAsOriginator(role, UsingEscrow::no); session.sessionIsValid())
            return session;
        paired_unlock_log.notice("Falling back to escrow record");
        useEscrowRecord = true;
    }
    const SecureBytes secret = security->secret.escrowData();
    if (!secret.empty()) return security->unlockSessionAsOriginator(role, UsingEscrow::yes, secret);
    paired_unlock_log.error("No stored passcode");
    return {};
}

void RemoteUnlock::sendSessionKeyExchangeRequest() {
    SDUnlockSessionKeyExchangeRequest request;
    request.sessionID = sessionRecord_->unlockSessionID;
    request.usingRecord = useEscrowRecord;
    request.key = sessionRecord_->keyData;
    unlockTimer_.restartUnlockTimer(sessionRecord_->expireTime);
    manager_.send(SDUnlockMessageType::sessionKeyExchangeRequest, request, resetOnFailure());
}

void RemoteUnlock::handleSessionKeyExchangeResponse(ByteView data) {
    const auto response = manager_.parseOrEmpty<SDUnlockSessionKeyExchangeResponse>(data);
    const bool isAwaited = unlockingState_ == SDUnlockKeyUnlockingStateEphemeralResponse;
    if (isAwaited && response.key.has()) return answerKey(response);
    if (response.keyFailed) return useEscrowRecord ? reset() : retryWithEscrowRecord();

    paired_unlock_log.error("Failed in exchange response (unlocking state = %d, has key = %@)", unlockingState_,
                            response.key.has());
    giveUp(response.sessionID,
           isAwaited ? SDUnlockResetReason::responseWithoutKey : SDUnlockResetReason::unexpectedResponse);
}

void RemoteUnlock::answerKey(const SDUnlockSessionKeyExchangeResponse& response) {
    if (response.sessionID.has() && response.sessionID == sessionRecord_->unlockSessionID) {
        const auto token = unlockAuthSession_.stepSessionWithData(response.key.value());
        if (token) return sendSessionAuthenticationToken(*token, response.sessionID);
        paired_unlock_log.error("Could not create auth token");
        if (unlockAuthSession_.status() != vkx::status::badSignature)
            return giveUp(response.sessionID, SDUnlockResetReason::authTokenNotMade);
        paired_unlock_log.error("Bad signature for the auth step, disabling unlock. User will need to re-enable");
        return giveUpKeys();
    }
    paired_unlock_log.notice("Incorrect session ID (key ID: %ld, lock ID: %ld)", sessionRecord_->unlockSessionID,
                             response.sessionID.value());
    unlockTimer_.restartUnlockTimer(manager_.queue->engine.now() + SDUnlockSessionResponseTimeout);
}

void RemoteUnlock::sendSessionAuthenticationToken(const Bytes& token, std::uint32_t sessionID) {
    SDUnlockSessionAuthToken message;
    message.sessionID = sessionID;
    message.authToken = token;
    setUnlockingState(SDUnlockKeyUnlockingStateAuthConfirmation);
    unlockTimer_.restartUnlockTimer(manager_.queue->engine.now() + SDUnlockSessionResponseTimeout);
    manager_.send(SDUnlockMessageType::sessionAuthToken, message, resetOnFailure());
}

void RemoteUnlock::handleUnlockConfirmation(ByteView data) {
    const auto confirmation = manager_.parseOrEmpty<SDUnlockSessionConfirmation>(data);
    if (unlockingState_ == SDUnlockKeyUnlockingStateAuthConfirmation && confirmation.success &&
        unlockAuthSession_.confirmSession()) {
        useEscrowRecord = false;
        reset();
        return paired_unlock_log.notice("UNLOCK CONFIRMED!");
    }
    if (useEscrowRecord) {
        paired_unlock_log.notice("Confirmation failed, resetting state");
        return resetAndClearState();
    }
    if (sessionRecord_)
        paired_unlock_log.notice(
            "Token unlock failed, retrying (state = %d, confirmation has success = %@, confirmation success = %@)",
            unlockingState_, confirmation.success.has(), confirmation.success.value());
    retryWithEscrowRecord();
}

// Only what was running: no message may make an idle phone unlock the watch.
void RemoteUnlock::retryWithEscrowRecord() {
    if (!sessionRecord_) return;
    resetAndClearState();
    initiateRemoteUnlock();
}

void RemoteUnlock::handleResetState(ByteView data) {
    const auto reset = manager_.parseOrEmpty<SDUnlockReset>(data);
    if (!sessionRecord_ || sessionRecord_->unlockSessionID == reset.sessionID) resetAndClearState();
}

void RemoteUnlock::giveUp(std::uint32_t sessionID, std::uint32_t resetReason) {
    manager_.sendResetMessage(sessionID, resetReason);
    resetAndClearState();
}

void RemoteUnlock::giveUpKeys() {
    manager_.disableUnlockPairing();
    manager_.sendDisableMessage();
    manager_.securityManager()->keys.deleteLongTermKeys();
}

void RemoteUnlock::reset() {
    lastSend_.forget();
    sessionRecord_.reset();
    unlockingForKeybagUnlock_ = false;
    setUnlockingState(SDUnlockKeyUnlockingStateIdle);
    unlockAuthSession_ = {};
    unlockTimer_.invalidateUnlockTimer();
}

void RemoteUnlock::resetAndClearState() {
    useEscrowRecord = true;
    reset();
}

void RemoteUnlock::setUnlockingState(SDUnlockKeyUnlockingState state) {
    paired_unlock_log.notice("Setting unlocking state to %{public}@", stringForState(state));
    unlockingState_ = state;
}

SDUnlockSessionManager::ErrorHandler RemoteUnlock::resetOnFailure() {
    return lastSend_.onFailure([this](const Error&) { resetAndClearState(); });
}
