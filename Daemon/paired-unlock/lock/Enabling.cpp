#include "Daemon/paired-unlock/lock/Enabling.h"

#include "Daemon/paired-unlock/SDUnlockTimeouts.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "vuvidir/Logs.h"

namespace {

constexpr const char* setupExitReason = "SDUnlockSetupSessionPreventExitReason";
constexpr Duration allowExitDelay = 2s;

bool asksForNewKeys(const proto::u32& errorCode) {
    return errorCode == kSFUnlockErrorNoKeys || errorCode == kSFUnlockErrorBadKeys;
}

std::uint32_t codeOrBadMessage(const proto::u32& errorCode) {
    return errorCode.has() ? errorCode.value() : kSFUnlockErrorBadMessage;
}

}  // namespace

Enabling::Enabling(SDUnlockSessionManager& manager, LockKeyTransfer& transfer)
    : manager_(manager),
      transfer_(transfer),
      enableTimer_(
          manager.queue,
          [this] {
              notifyEnableStateWithError(SFUnlockErrorWithCode(kSFUnlockErrorNoResponse, "Other side never responded"));
          }),
      allowExitTimer_(manager.queue, [this] {
          if (!preventingExitForSetup_) manager_.monitor->removePreventExitForLocaleReason(setupExitReason);
      }) {}

void Enabling::enableUnlockWithDevice(std::string_view device, SecureBytes passcode,
                                      SFUnlockProtocol::FlagReply reply) {
    paired_unlock_log.notice("Client enabling unlock");
    if (passcode.empty() || !reply) {
        paired_unlock_log.error("Invalid parameters (passcode = %@, handler = %@)", !passcode.empty(), bool(reply));
        return reply.fail(SFUnlockErrorWithCode(kSFUnlockErrorInvalidParameters, "Invalid password"));
    }
    if (const bool hasDevice = manager_.qdnController.hasDefaultDevice();
        device != QDNDefaultPairedDevice || !hasDevice) {
        paired_unlock_log.error("Failed to create unlock session (identifier = %@, has default paired device = %@)",
                                device, hasDevice);
        return reply.fail(SFUnlockErrorWithCode(kSFUnlockErrorBadDevice, "Bad device identifier"));
    }
    endRequest("Replaced by a newer request");

    passcode_ = std::move(passcode);
    enableHandler_ = std::move(reply);
    canRetrySetup_ = true;
    if (manager_.inConfigureState()) {
        manager_.monitor->addPreventExitForLocaleReason(setupExitReason);
        preventingExitForSetup_ = true;
    }
    enableUnlockForcingLTKTransfer(Force::no);
}

void Enabling::enableUnlockForcingLTKTransfer(Force force) {
    if (force == Force::yes) transfer_.resetLongTermKeyRequest();
    tempLongTermKey_.clear();
    manager_.updateSecurityManagerIfNeeded();
    const auto security = manager_.securityManager();
    const bool hasKeys = security->keys.ltksExist() && security->keys.ltkFileExists();
    if (!transfer_.isOutstanding() && (!hasKeys || force == Force::yes)) {
        security->resetEscrowRecord();  // only the old keys can name it
        security->keys.deleteLongTermKeys();
        tempLongTermKey_ = security->generateLocalLongTermKey(SDUnlockSecurityManager::KeyClass::lockSide);
    }

    sessionID_ = manager_.generateSessionID();
    if (tempLongTermKey_.empty()) {
        paired_unlock_log.notice("Using existing LTK");
        return sendSetupRequest({}, sessionID_);
    }
    paired_unlock_log.notice("Using updated LTK (forcing: %@)", force == Force::yes);
    if (manager_.inConfigureState()) {
        paired_unlock_log.notice("Exchanging LTKs during setup");
        return sendSetupRequest(tempLongTermKey_, sessionID_);
    }
    paired_unlock_log.notice("Exchanging LTKs using new service");
    sendClassALongTermKeyRequest(sessionID_);
}

bool Enabling::retryWithNewKeys(std::string_view logLine) {
    if (!std::exchange(canRetrySetup_, false)) return false;
    paired_unlock_log.notice(logLine);
    setupAuthSession_ = {};
    enableUnlockForcingLTKTransfer(Force::yes);
    return true;
}

bool Enabling::isForEarlierRequest(const proto::u32& sessionID) const {
    const bool isEarlier = enableHandler_ && sessionID.has() && sessionID != sessionID_;
    if (isEarlier) paired_unlock_log.notice("Ignoring the answer to an earlier request");
    return isEarlier;
}

void Enabling::handleClassALongTermKeyResponse(ByteView data) {
    const auto response = manager_.parseOrEmpty<SDUnlockClassALongTermKeyResponse>(data);
    if (isForEarlierRequest(response.sessionID)) return;
    if (response.errorCode.has()) {
        paired_unlock_log.error("Error in class A LTK transfer = %d", response.errorCode.value());
        return notifyEnableStateWithError(SFUnlockErrorWithCode(response.errorCode));
    }
    if (!response.longTermKey.has()) {
        paired_unlock_log.error(
            "Long term key response is missing information for enable (has remote key = %@, remote key = %{private}@)",
            false, "");
        return notifyEnableStateWithError(SFUnlockErrorWithCode(kSFUnlockErrorBadMessage));
    }
    if (!updateLongTermKeys(*manager_.securityManager(), tempLongTermKey_, response.longTermKey.value())) {
        paired_unlock_log.error("Failed to sign remote key for enable");
        return notifyEnableStateWithError(SFUnlockErrorWithCode(kSFUnlockErrorGeneric));
    }
    sendSetupRequest({}, response.sessionID);
}

void Enabling::handleSetupSessionCreated(ByteView data) {
    const auto decoded = manager_.parse<SDUnlockSetupSessionCreated>(data);
    const auto created = decoded.value_or(SDUnlockSetupSessionCreated());
    if (isForEarlierRequest(created.sessionID)) return;
    if (!decoded || created.errorCode.has()) {
        if (asksForNewKeys(created.errorCode) && retryWithNewKeys("Enabling with keys")) return;
        paired_unlock_log.error("Error in session created response = %d", created.errorCode.value());
        return notifyEnableStateWithError(SFUnlockErrorWithCode(codeOrBadMessage(created.errorCode)));
    }
    if (created.longTermKey.has() &&
        !updateLongTermKeys(*manager_.securityManager(), tempLongTermKey_, created.longTermKey.value())) {
        paired_unlock_log.error("Could not sign remote key");
        return failAndTellPhone(kSFUnlockErrorGeneric, "Could not sign remote key");
    }
    handleEscrowSessionRequest(created);
}

void Enabling::handleEscrowSessionRequest(const SDUnlockSetupSessionCreated& created) {
    const auto security = manager_.securityManager();
    if (!created.token.has() || !security->keys.ltksExist()) {
        paired_unlock_log.error(
            "Missing information for escrow session (has token = %@, token = %@, local long-term key = %@, remote "
            "long-term key = %@)",
            created.token.has(), Value(created.token.value()), !security->keys.localLongTermKey().empty(),
            !security->keys.remoteLongTermKey().empty());
        return failAndTellPhone(kSFUnlockErrorBadMessage, "Missing information to created session");
    }
    setupAuthSession_ = security->escrowCreationSessionAsOriginator(SDUnlockSecurityManager::Role::responder);
    if (!setupAuthSession_.sessionIsValid()) {
        paired_unlock_log.error("Failed to create session");
        if (meansRefusedKey(setupAuthSession_.status()) &&
            retryWithNewKeys("Own LTKs are refused, enabling with new keys"))
            return;
        return failAndTellPhone(kSFUnlockErrorGeneric, "Could not create escrow session");
    }
    const auto stepData = setupAuthSession_.stepSessionWithData(created.token.value());
    if (!stepData) {
        paired_unlock_log.error("Could not setup escrow session");
        return failAndTellPhone(kSFUnlockErrorGeneric, "Could not step escrow session");
    }
    // The phone now replaces its secret. Should both sides die meanwhile, the old record would stay on without it.
    if (!security->resetEscrowRecord())
        return failAndTellPhone(kSFUnlockErrorGeneric, "Could not remove the old escrow record");
    sendCreateEscrowSecretWithStepData(*stepData, created.sessionID);
}

void Enabling::handleSetupCreateRecord(ByteView data) {
    const auto record = manager_.parseOrEmpty<SDUnlockSetupCreateRecord>(data);
    if (isForEarlierRequest(record.sessionID)) return;
    if (!record.token.has() || record.errorCode.has()) {
        if (asksForNewKeys(record.errorCode) &&
            retryWithNewKeys("Bad signature error indicated bad LTKs on phone side, enabling with new keys"))
            return;
        paired_unlock_log.error("Creating escrow record failed = %@", record);
        return failAndTellPhone(codeOrBadMessage(record.errorCode), "Error occured on the lock side");
    }
    if (!setupAuthSession_.stepSessionWithData(record.token.value())) {
        paired_unlock_log.error("Final step failed");
        return failAndTellPhone(kSFUnlockErrorGeneric, "Could not complete final step");
    }
    if (const std::int64_t code = setupAuthSession_.finalizeEscrowPairing(passcode_))
        return failAndTellPhone(kSFUnlockErrorGeneric, code == SDAutoUnlockKeyError::escrowRecordFailed
                                                           ? "Could not store the escrow record"
                                                           : kSFUnlockPasscodeRefusedText);
    notifyEnableStateWithError({});
    manager_.enableUnlockPairing();
}

void Enabling::endRequest(std::string_view reason) {
    if (enableHandler_) notifyEnableStateWithError(SFUnlockErrorWithCode(kSFUnlockErrorGeneric, std::string(reason)));
}

void Enabling::pairingEnded() {
    notifyEnableStateWithError(SFUnlockErrorWithCode(kSFUnlockErrorBadDevice, "The pairing has ended"));
}

void Enabling::sendSetupRequest(const Bytes& key, std::uint32_t sessionID) {
    SDUnlockSetupRequest request;
    request.sessionID = sessionID;
    if (!key.empty()) request.longTermKey = key;
    manager_.send(
        SDUnlockMessageType::setupRequest, request,
        restartEnableTimerWithTimeout(SDUnlockStandardSendTimeout, "Failed to send device enable request: %@"));
}

void Enabling::sendClassALongTermKeyRequest(std::uint32_t sessionID) {
    SDUnlockClassALongTermKeyRequest request;
    request.sessionID = sessionID;
    request.longTermKey = tempLongTermKey_;
    manager_.send(
        SDUnlockMessageType::classALongTermKeyRequest, request,
        restartEnableTimerWithTimeout(SDUnlockRoundTripTimeout, "Failed to send class A long term key request: %@"));
}

void Enabling::sendCreateEscrowSecretWithStepData(const Bytes& stepData, std::uint32_t sessionID) {
    SDUnlockSetupCreateSecret message;
    message.sessionID = sessionID;
    message.token = stepData;
    manager_.send(
        SDUnlockMessageType::setupCreateSecret, message,
        restartEnableTimerWithTimeout(SDUnlockStandardSendTimeout, "Failed to send request to create escrow key: %@"));
}

SDUnlockSessionManager::ErrorHandler Enabling::restartEnableTimerWithTimeout(Duration timeout,
                                                                             std::string_view failureFormat) {
    enableTimer_.arm(timeout);
    return lastSend_.onFailure([this, failureFormat](const Error& error) {
        paired_unlock_log.error(failureFormat, error);
        notifyEnableStateWithError(SFUnlockErrorWithCode(kSFUnlockErrorSendFailed, "Failed to send to other device"));
    });
}

void Enabling::failAndTellPhone(std::int64_t code, std::string_view text) {
    notifyEnableStateWithError(SFUnlockErrorWithCode(code, std::string(text)));
    manager_.sendDisableMessage();
}

void Enabling::notifyEnableStateWithError(const Error& error) {
    paired_unlock_log.notice("Notifying client with error = %@", error);
    if (error) manager_.disableUnlockPairing();
    reset();
    if (std::exchange(preventingExitForSetup_, false)) allowExitTimer_.arm(allowExitDelay);
    std::exchange(enableHandler_, nullptr)(!error, error);
}

void Enabling::reset() {
    lastSend_.forget();
    enableTimer_.cancel();
    tempLongTermKey_.clear();
    passcode_ = SecureBytes();
    canRetrySetup_ = true;
    setupAuthSession_ = {};
}
