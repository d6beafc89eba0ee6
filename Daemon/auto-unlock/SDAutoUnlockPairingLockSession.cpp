#include "Daemon/auto-unlock/SDAutoUnlockPairingLockSession.h"

#include "Daemon/auto-unlock-keys/AutoUnlockDirectory.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockTransport.h"
#include "Daemon/auto-unlock/SetupProtocol.h"
#include "Daemon/auto-unlock/WatchDescriptions.h"
#include "Daemon/status/Preferences.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/keystore/Vaultine.h"
#include "platform/metrics/Metrics.h"

namespace {

constexpr Duration SDAutoUnlockLTKTimerTimeout = 15s, SDAutoUnlockWaitingForCloudPairingTimeout = 480s;
constexpr int SDAutoUnlockLTKTimerRetries = 5;

}  // namespace

SDAutoUnlockPairingLockSession::SDAutoUnlockPairingLockSession(const Basics& basics, Request request)
    : SDAutoUnlockPairingSession(basics, "SDAutoUnlockPairingLockSession", request.device.uniqueID),
      requestedDevice(std::move(request.device)),
      passcode_(std::move(request.passcode)) {
    results_ = {.keyDeviceModel = context_->transport->modelIdentifierForDeviceID(deviceID_),
                .upsell = request.upsellDevice,
                .responseTimeout = metrics::clampTo<std::uint32_t>(static_cast<double>(responseTimeout_.seconds)),
                .responseTimeoutFromServer = responseTimeout_.fromServer,
                .messageTimeout = metrics::clampTo<std::uint32_t>(static_cast<double>(messageTimeout_.seconds)),
                .messageTimeoutFromServer = messageTimeout_.fromServer,
                .setupRetry = request.setupRetryDevice,
                .cuffinOldLTKSyncStatus = -1,
                .cuffinNewLTKSyncStatus = -1};
    if (const auto watch = context_->transport->qdnDeviceForUniqueID(deviceID_)) {
        results_.cuffinBuildVersion = watch->productBuildVersion;
        results_.wrivosVersion = SDAutoUnlockOSStringForOperatingSystemVersion(watch->operatingSystemVersion);
        auto_unlock_log.notice("Created session (OS version: %@, build: %@, device: %@)", results_.wrivosVersion,
                               results_.cuffinBuildVersion, watch);
    }
    auto_unlock_log.notice(
        "Updated timeouts (responseTimeout: %ld, responseTimeoutFromServer: %@, messageTimeout: %ld, "
        "messageTimeoutFromServer: %@)",
        responseTimeout_.seconds, flagText(responseTimeout_.fromServer), messageTimeout_.seconds,
        flagText(messageTimeout_.fromServer));
}

void SDAutoUnlockPairingLockSession::updateForCloudPairing() {
    hop([this] {
        if (!canceled() && step_ == Step::awaitingCloudPairing) handleSuccessfulPairing();
    });
}

void SDAutoUnlockPairingLockSession::onqueue_start() {
    if (canceled()) return;
    if (const Error error = refusal()) return notifyDelegateWithError(error);
    sendSetupRequest();
}

void SDAutoUnlockPairingLockSession::onqueue_cancel() {
    fail(autoUnlockCode::cancelled, "Pairing lock session canceled");
}

Error SDAutoUnlockPairingLockSession::refusal() const {
    using namespace autoUnlockCode;
    if (const Error error = generatedError()) return error;
    if (requestedDevice.placeholder) {
        auto_unlock_log.notice("Device is placeholder");
        if (context_->transport->localDeviceQDNRegistered())
            return setupErrorWithTexts(watchNotSignedIn, userInfoForWatchNotSignedIn);
        auto_unlock_log.notice("Vantor not QDN registered");
        return setupErrorWithTexts(computerNotSignedIn, userInfoForVantorNotSignedIn);
    }
    if (!context_->keys->viewSyncing()) {
        auto_unlock_log.notice("Not enabling, view not syncing");
        return autoUnlockError(viewNotSyncing, "View not syncing");
    }
    if (context_->monitor->internetSharingEnabled()) {
        auto_unlock_log.notice("Internet Vuvidir enabled");
        return setupErrorWithTexts(internetSharing, userInfoForInternetSharing);
    }
    if (passcode_.empty()) {
        auto_unlock_log.error("Invalid parameters (passcode = %{public}@)", flagText(false));
        return autoUnlockError(noPasscode, "No password");
    }
    if (!validatePasscode()) {
        auto_unlock_log.notice("Passcode can't unlock keybag");
        return setupErrorWithTexts(wrongPasscode, userInfoForKeychainMismatch);
    }
    return {};
}

bool SDAutoUnlockPairingLockSession::validatePasscode() const {
    auto_unlock_log.notice("Validating passcode");
    const int status = VTNUnlockDevice(passcode_);
    auto_unlock_log.notice(status == kVTNSuccess ? "Passcode validated" : "Passcode invalid (error: %d)", status);
    return status == kVTNSuccess;
}

void SDAutoUnlockPairingLockSession::sendSetupRequest() {
    SDUnlockSetupRequest request;
    request.version = 1;
    request.ltkHash = context_->keys->ltks.ltkHashForLocalLTK();
    context_->keys->ltks.updateLTKs();
    request.remoteNeedsLTK = !context_->keys->ltks.remoteLTKForDeviceID(deviceID_);
    auto_unlock_log.notice("Sending SDUnlockSetupRequest %@", request);
    step_ = Step::awaitingSession;
    setupMessage_ =
        send(SDAutoUnlockMessageTypePairingSetupRequest, request, requestNotSent, autoUnlockCode::setupRequestNotSent);
}

SDAutoUnlockPairingLockSession::SentMessage SDAutoUnlockPairingLockSession::send(SDAutoUnlockMessageType type,
                                                                                 const proto::Record& message,
                                                                                 ErrorType errorType,
                                                                                 autoUnlockCode::Code code) {
    SDAutoUnlockOutgoingMessage outgoing =
        messageTo(deviceID_, type, message.data(), fromSeconds(static_cast<double>(messageTimeout_.seconds)));
    outgoing.wantsACK = true;
    const auto sent = onSessionQueue([=, this](bool success, const Error& error) {
        if (success) return;
        setupError_ = error;
        results_.errorType = errorType;
        fail(code, "Setup request failed");
    });
    restartResponseTimer(fromSeconds(static_cast<double>(responseTimeout_.seconds)));
    return {context_->transport->sendPayload(outgoing, sent), context_->now()};
}

void SDAutoUnlockPairingLockSession::didReceiveMessageACKForIdentifier(const std::string& identifier) {
    hop([this, identifier] {
        auto_unlock_log.notice("Received ACK (identifier: %@, setup ID: %@, token ID: %@)", identifier,
                               setupMessage_.identifier, tokenMessage_.identifier);
        results_.receivedSetupACK |= identifier == setupMessage_.identifier;
        results_.receivedTokenACK |= identifier == tokenMessage_.identifier;
    });
}

void SDAutoUnlockPairingLockSession::handlePayload(const Bytes& payload, std::uint16_t type,
                                                   const std::string& senderID) {
    if (senderID != deviceID_) return;
    if (type == SDAutoUnlockMessageTypePairingSetupSessionCreated && step_ == Step::awaitingSession) {
        results_.keyRequestExchangeSeconds = context_->now().secondsSince(setupMessage_.date);
        auto_unlock_log.notice("Received SDUnlockSetupSessionCreated");
        invalidateResponseTimer();
        handleSetupSessionCreated(payload);
    } else if (type == SDAutoUnlockMessageTypePairingSetupCreateRecord && step_ == Step::awaitingRecord) {
        results_.tokenExchangeSeconds = context_->now().secondsSince(tokenMessage_.date);
        auto_unlock_log.notice("Received SDUnlockSetupCreateRecord");
        invalidateResponseTimer();
        handleSetupCreateRecord(payload);
    } else if (type == SDAutoUnlockMessageTypePairingKeyDeviceLocked) {
        handleKeyDeviceLocked();
    }
}

void SDAutoUnlockPairingLockSession::handleSetupSessionCreated(const Bytes& payload) {
    if (canceled()) return auto_unlock_log.notice("Pairing session canceled for session created");
    step_ = Step::awaitingLTK;
    const auto decoded = proto::decode<SDUnlockSetupSessionCreated>(payload);
    if (decoded) sessionCreatedMessage_ = *decoded;

    const SDUnlockSetupSessionCreated& answer = sessionCreatedMessage_;
    if (answer.cuffinOldLTKSyncStatus.has()) results_.cuffinOldLTKSyncStatus = answer.cuffinOldLTKSyncStatus;
    if (answer.cuffinNewLTKSyncStatus.has()) results_.cuffinNewLTKSyncStatus = answer.cuffinNewLTKSyncStatus;
    if (answer.ltkHash.has()) auto_unlock_log.notice("Remote LTK Hash: %@", toHex(answer.ltkHash.value()));
    if (!ltkHashMatches(*context_->keys, deviceID_, answer.ltkHash.get()))
        context_->keys->ltks.checkRemoteLTKForDeviceID(deviceID_);

    if (!decoded || answer.errorCode.has()) return handleRefusalOfWatch();
    context_->keys->ltks.updateLTKs();
    handleEscrowSessionRequest();
}

void SDAutoUnlockPairingLockSession::handleRefusalOfWatch() {
    using namespace autoUnlockCode;
    namespace reason = SDUnlockFailureReason;
    constexpr struct {
        std::uint32_t bits, errorType;
        Code code;
        SetupTexts texts;
    } reasons[] = {
        {reason::companionKeysNotSyncing, companionNotSyncing, watchNotReady, userInfoCompanionViewNotSyncing},
        {reason::noPasscode | reason::noWristDetection, watchWithoutBoth, watchNotReady,
         userInfoForNoWristDetectionNoPasscode},
        {reason::noPasscode, watchWithoutPasscode, watchNotReady, userInfoForNoPasscode},
        {reason::noWristDetection, watchWithoutWristDetection, watchNotReady, userInfoForNoWristDetection},
        {reason::companionNeedsUnlock, 0, companionLocked, userInfoForPellixNeedsUnlock},
    };
    constexpr std::pair<Code, std::string_view> keyProblems[] = {
        {watchLacksKey, "Watch missing LTK for Vantor"},
        {watchHasOldKey, "Watch has old LTK for Vantor"},
        {noKeysFromCompanion, "Watch missing LTK and is unable to communicate with Companion to potentially sync it"},
    };

    const std::uint32_t given = sessionCreatedMessage_.failureReasons, code = sessionCreatedMessage_.errorCode;
    if (sessionCreatedMessage_.failureReasons.has()) auto_unlock_log.notice("Received failure reasons %d", given);
    for (const auto& row : reasons) {
        if ((given & row.bits) != row.bits) continue;
        results_.errorType = row.errorType;
        return failWithTexts(row.code, row.texts);
    }

    auto_unlock_log.error("Error in session created response: %d", code);
    for (const auto& [problem, line] : keyProblems) {
        if (problem != code) continue;
        auto_unlock_log.notice(line);
        return failWithTexts(code, userInfoForMissingLTK);
    }
    fail(code, code == watchNotReady ? "Watch not in state to perform Auto Unlock" : "");
}

bool SDAutoUnlockPairingLockSession::remoteLTKFits() const {
    return context_->keys->ltks.ltkExistsForKeyDevice(deviceID_) &&
           ltkHashMatches(*context_->keys, deviceID_, sessionCreatedMessage_.ltkHash.get());
}

void SDAutoUnlockPairingLockSession::handleEscrowSessionRequest() {
    using namespace autoUnlockCode;
    if (canceled()) return auto_unlock_log.notice("Pairing session canceled for session request");

    const SDUnlockSetupSessionCreated& answer = sessionCreatedMessage_;
    const std::uint32_t version = answer.version;
    if (version < SDAutoUnlockSetupSessionVersion &&
        booleanValueForPreference(SDAutoUnlockRestrictOldWatchDefault, true)) {
        auto_unlock_log.notice("Setup received response from old watch (version: %d)", version);
        return failWithTexts(watchTooOld, userInfoForOldProtocol);
    }
    if (version > SDAutoUnlockSetupSupportedVersion) {
        auto_unlock_log.notice("Setup received response from new watch (version: %d)", version);
        return failWithTexts(watchTooNew, userInfoForNewProtocol);
    }
    if (!answer.token.has()) {
        auto_unlock_log.error("handleEscrowSessionRequest: %{public}@",
                              "Auto Unlock: Missing information for escrow session (has token = NO, token = (null))");
        return fail(noSetupToken, "Request failure");
    }
    if (!remoteLTKFits()) {
        if (answer.ltkSyncing) return restartLTKTimer();
        const bool exists = context_->keys->ltks.ltkExistsForKeyDevice(deviceID_);
        auto_unlock_log.notice("LTK invalid (exists: %{public}@, hash matches: %{public}@)", flagText(exists),
                               flagText(!answer.ltkHash.has()));
        return failWithTexts(exists ? remoteKeyDiffers : noRemoteKey, userInfoForMissingLTK);
    }

    const auto opened = context_->keys->sessions.vkxPairingSessionForDeviceID(deviceID_, /*originator=*/false);
    vkxSession_ = opened.valueOr(nullptr);
    if (!vkxSession_ || !vkxSession_->sessionIsValid()) {
        auto_unlock_log.error("VKX session invalid");
        if (opened.error().code == noRemoteKey) return failWithTexts(noRemoteKey, userInfoForMissingLTK);
        return fail(opened ? keyStoreFailed : opened.error().code, "Invalid VKX session");
    }
    if (auto output = vkxSession_->stepSessionWithData(answer.token.value()))
        return sendCreateEscrowSecretWithStepData(std::move(*output));
    auto_unlock_log.error("handleEscrowSessionRequest: %{public}@", "Could not setup escrow session");
    fail(lockFirstStepFailed, "Request failure");
}

void SDAutoUnlockPairingLockSession::restartLTKTimer() {
    auto_unlock_log.notice("Restarting LTK timer");
    ltkTimer_.arm(SDAutoUnlockLTKTimerTimeout);
}

void SDAutoUnlockPairingLockSession::handleLTKTimerFired() {
    context_->keys->ltks.checkRemoteLTKForDeviceID(deviceID_);
    if (remoteLTKFits()) return handleEscrowSessionRequest();
    if (ltkTimerRetryCount_++ < SDAutoUnlockLTKTimerRetries) return restartLTKTimer();
    auto_unlock_log.notice("Timed out waiting for LTK to sync");
    failWithTexts(autoUnlockCode::keyNeverSynced, userInfoForMissingLTK);
}

void SDAutoUnlockPairingLockSession::sendCreateEscrowSecretWithStepData(Bytes stepData) {
    auto_unlock_log.notice("Sending SDUnlockSetupCreateSecret");
    SDUnlockSetupCreateSecret message;
    message.sessionID = sessionCreatedMessage_.sessionID;
    message.token = std::move(stepData);
    step_ = Step::awaitingRecord;
    tokenMessage_ = send(SDAutoUnlockMessageTypePairingSetupCreateSecret, message, secretNotSent,
                         autoUnlockCode::createSecretNotSent);
}

void SDAutoUnlockPairingLockSession::handleSetupCreateRecord(const Bytes& payload) {
    if (canceled()) return auto_unlock_log.notice("Pairing session canceled for session request");
    const auto record = proto::decodeOrEmpty<SDUnlockSetupCreateRecord>(payload);
    if (const Error error = finalizeRecord(record)) {
        auto_unlock_log.error("handleSetupCreateRecord: %{public}@", error.text);
        return fail(error.code, "Record failure");
    }

    SDAutoUnlockVKXManager& keys = *context_->keys;
    if (!keys.pairings.setCompanionID(record.pairedDeviceID.value(), deviceID_) ||
        !keys.pairings.setPairingID(sessionID.text(), deviceID_))
        return fail(autoUnlockCode::keyStoreFailed, "Failed to store the pairing record");
    results_.companionDeviceModel = context_->transport->modelIdentifierForDeviceID(record.pairedDeviceID.value());

    const auto rangingKey = vkxSession_->generateSessionToken();
    if (!rangingKey) return fail(autoUnlockCode::lockTokenNotMade, "Failed to create session token");
    if (!keys.secrets.storeRangingKey(*rangingKey, deviceID_))
        return fail(autoUnlockCode::lockTokenNotStored, "Failed to store session token");
    handleSuccessfulPairing();
}

Error SDAutoUnlockPairingLockSession::finalizeRecord(const SDUnlockSetupCreateRecord& record) {
    using namespace autoUnlockCode;
    if (record.errorCode.has() || !record.token.has()) {
        const std::int64_t code = record.errorCode.has() ? std::int64_t{record.errorCode} : recordNotMade;
        return autoUnlockError(code, formatText("Auto Unlock: Creating escrow record failed (error code: %d)", code));
    }
    if (!vkxSession_->stepSessionWithData(record.token.value()))
        return autoUnlockError(lockFinalStepFailed, "Final step failed");
    if (const std::int64_t code = vkxSession_->finalizeEscrowPairing(std::exchange(passcode_, {})))
        return autoUnlockError(code, "Finalizing pairing failed");
    if (!record.pairedDeviceID.has())
        return autoUnlockError(noCompanion, "Pairing response missing companion device ID");
    return {};
}

void SDAutoUnlockPairingLockSession::handleSuccessfulPairing() {
    AutoUnlockDirectory& directory = *context_->directory;
    SFAutoUnlockDevice watch;
    if (const auto device = context_->transport->qdnDeviceForUniqueID(deviceID_))
        watch = directory.autoUnlockDeviceForQDNDevice(*device, AutoUnlockDirectory::CloudPairing::optional).value();

    if (watch.unlockEnabled && watch.bluetoothID && (watch.proxyBluetoothID || watch.supportsAlwaysDirect)) {
        auto_unlock_log.notice("Enabled for device: %@", watch);
        return notifyDelegateWithError();
    }
    if (watch.bluetoothID && watch.proxyBluetoothID) {
        auto_unlock_log.error("Unlock not enabled and cloud pairing not syncing after pairing (device: %@)", watch);
        return fail(autoUnlockCode::notEnabledAfterPairing, "Unlock not enabled after pairing");
    }

    const std::optional<std::string> companionID = context_->keys->pairings.companionIDForWatchID(deviceID_);
    auto_unlock_log.notice("Waiting for cloud pairing (Watch ID: %@, Companion ID: %@)", deviceID_, companionID);
    std::vector<std::string> toRetry;
    if (!watch.bluetoothID) toRetry.push_back(deviceID_);
    if (!watch.proxyBluetoothID && companionID) toRetry.push_back(*companionID);
    if (!companionID) auto_unlock_log.fault("Missing proxy companion QDN ID -- this shouldn't happen");
    auto_unlock_log.notice("Retrying cloud pairing for specific devices %@", Value(toArray(toRetry)));
    directory.cloudPairRetries.triggerCloudPairRetryWithShortRetryDeviceIDs(toRetry);
    // Changes of other devices do not prolong the wait.
    if (std::exchange(step_, Step::awaitingCloudPairing) != Step::awaitingCloudPairing)
        restartResponseTimer(SDAutoUnlockWaitingForCloudPairingTimeout);
}

void SDAutoUnlockPairingLockSession::handleKeyDeviceLocked() {
    results_.keyDeviceLocked = true;
    auto_unlock_log.notice("Received SDAutoUnlockMessageTypePairingKeyDeviceLocked");
    if (canceled()) return auto_unlock_log.notice("Not notified of locked device, session canceled");
    failWithTexts(autoUnlockCode::watchNotReady, userInfoForWatchLocked);
}

void SDAutoUnlockPairingLockSession::handleTimerFired() {
    using namespace autoUnlockCode;
    auto_unlock_log.notice("Response timer fired");
    results_.errorType = responseTimedOut;
    switch (step_) {
        case Step::awaitingSession: return fail(noSetupResponse, "Timeout waiting for response to initial request");
        case Step::awaitingRecord:
            return fail(noTokenResponse, "Timeout waiting for response to token exchange request");
        case Step::awaitingCloudPairing: return failWithTexts(notCloudPaired, userInfoForNotCloudPaired);
        default: return fail(requestFailed, "Request timeout");
    }
}

void SDAutoUnlockPairingLockSession::failWithTexts(std::int64_t code, const SetupTexts& texts) {
    notifyDelegateWithError(setupErrorWithTexts(code, texts));
}

Error SDAutoUnlockPairingLockSession::willEnd(Error error) {
    auto_unlock_log.notice("Pairing lock session notifying delegate with error: %@", error);
    passcode_ = SecureBytes();
    auto_unlock_log.notice("Invalidate LTK timer");
    ltkTimer_.cancel();
    logResults(error);
    return setupErrorForUser(error);
}

void SDAutoUnlockPairingLockSession::logResults(const Error& error) {
    results_.setupSucceeded = !error;
    if (const Error& cause = setupError_ ? setupError_ : error) {
        results_.errorDomain = cause.domain;
        results_.errorCode = static_cast<std::uint32_t>(cause.code);
    }

    WatchBookkeeping& watches = context_->directory->watches;
    const bool watchIsMissing = error.code == autoUnlockCode::watchNotSignedIn;
    results_.cuffinExistedInUnlockList = !watchIsMissing || watches.cuffinExistedInUnlockList();
    if (watchIsMissing && results_.cuffinExistedInUnlockList) results_.cuffinLastSeen = watches.lastSeenWatchDate();

    const std::optional<Bytes> hash = sessionCreatedMessage_.ltkHash.get();
    results_.vantorOldLTKSyncStatus =
        context_->keys->ltks.ltkSyncStatusForDeviceID(deviceID_, hash, LTKView::legacy) != 0;
    results_.vantorNewLTKSyncStatus =
        context_->keys->ltks.ltkSyncStatusForDeviceID(deviceID_, hash, LTKView::modern) != 0;
    SDAutoUnlockLogSetupResults(results_);
}
