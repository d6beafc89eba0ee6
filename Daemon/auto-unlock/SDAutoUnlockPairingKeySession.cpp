#include "Daemon/auto-unlock/SDAutoUnlockPairingKeySession.h"

#include "Daemon/auto-unlock-keys/SDAutoUnlockTransport.h"
#include "Daemon/auto-unlock/KeyState.h"
#include "Daemon/auto-unlock/SetupProtocol.h"
#include "Daemon/status/Preferences.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/notices/NotificationCenter.h"

namespace {

constexpr Duration SDAutoUnlockSetupMessageTimeout = 45s, SDAutoUnlockPairingResponseTimeout = 60s;
constexpr Duration companionKeysWait = 45s, companionAskInterval = 3s;
constexpr int answersWithoutKeyMax = 5;

std::uint32_t setupAnswerVersion(const SDStatusMonitor& monitor) {
    const bool newRanging =
        booleanValueForPreference("AUUseNewWatchVersion", false) || monitor.deviceRequiresNewRanging();
    auto_unlock_log.notice("Device using new ranging: %{public}@", flagText(newRanging));
    if (newRanging) return SDAutoUnlockSetupNewRangingVersion;
    return booleanValueForPreference("AUUseOldProtocolVersion", false) ? SDAutoUnlockSetupOldVersion
                                                                       : SDAutoUnlockSetupSessionVersion;
}

}  // namespace

SDAutoUnlockPairingKeySession::SDAutoUnlockPairingKeySession(const Basics& basics, std::string deviceID,
                                                             const Bytes& requestData)
    : SDAutoUnlockPairingSession(basics, "SDAutoUnlockPairingKeySession", std::move(deviceID)),
      request_(proto::decodeOrEmpty<SDUnlockSetupRequest>(requestData)) {}

void SDAutoUnlockPairingKeySession::invalidate() {
    SDAutoUnlockPairingSession::invalidate();
    askAgainTimer_.cancel();
    ltkChanges_.cancel();
}

void SDAutoUnlockPairingKeySession::onqueue_start() {
    if (context_->role != AutoUnlockRole::key) return restartResponseTimer(SDAutoUnlockPairingResponseTimeout);
    ltkChanges_ = NotificationCenter::current()->observe(
        SDAutoUnlockVKXManagerWatchLTKsUpdatedNotification,
        onSessionQueue([this](const Notification& notification) { watchLTKsChanged(notification.userInfo); }));
    handleSetupRequest();
}

void SDAutoUnlockPairingKeySession::onqueue_cancel() {
    fail(autoUnlockCode::cancelled, "Pairing key session canceled");
}

void SDAutoUnlockPairingKeySession::handleSetupRequest() {
    if (canceled()) return;
    const KeyState state = KeyState::current();
    const CompanionState companion = companion_.value_or(CompanionState());
    std::uint32_t reasons = 0;
    if (!state.hasPasscode) reasons |= SDUnlockFailureReason::noPasscode;
    if (state.wristDetectDisabled) reasons |= SDUnlockFailureReason::noWristDetection;
    if (companion.viewNotSyncing) reasons |= SDUnlockFailureReason::companionKeysNotSyncing;
    if (companion.needsUnlock) reasons |= SDUnlockFailureReason::companionNeedsUnlock;
    if (reasons != 0 || state.lost || SDAutoUnlockDisallowedDueToManagement())
        return refuse(autoUnlockError(autoUnlockCode::watchNotReady, "Watch not in state to perform Auto Unlock"),
                      reasons);
    if (!state.unlocked) {
        sendKeyDeviceLocked();
        return fail(autoUnlockCode::deviceLocked, "Device locked");
    }

    context_->keys->ltks.updateLTKs();
    if (remoteLTKFits() && (companion_ || !request_.remoteNeedsLTK)) return openPairingSession();
    waitingForLTK_ = true;
    if (companion_) return askAgainTimer_.arm(companionAskInterval);
    restartResponseTimer(companionKeysWait);
    askCompanion();
}

bool SDAutoUnlockPairingKeySession::remoteLTKFits() const {
    return context_->keys->ltks.ltkExistsForKeyDevice(deviceID_) &&
           ltkHashMatches(*context_->keys, deviceID_, request_.ltkHash.get());
}

void SDAutoUnlockPairingKeySession::askCompanion() {
    if (!waitingForLTK_) return;
    context_->keys->exchange.fetchLTKsFromCompanionForDeviceID({.deviceID = deviceID_,
                                                                .needsLTK = !remoteLTKFits(),
                                                                .remoteNeedsLTK = request_.remoteNeedsLTK,
                                                                .checkViewState = true});
}

void SDAutoUnlockPairingKeySession::watchLTKsChanged(const Dictionary& userInfo) {
    auto_unlock_log.notice("Watch LTKs changed (user info: %@)", userInfo);
    if (!waitingForLTK_) return;
    if (userInfo.empty()) return auto_unlock_log.notice("Response missing view syncing state");

    waitingForLTK_ = false;
    companion_ = {.viewNotSyncing = !userInfo.get(SDAutoUnlockVKXManagerCompanionViewSyncing, true),
                  .needsUnlock = userInfo.get(SDAutoUnlockVKXManagerCompanionNeedsUnlock, false),
                  .currentlySyncing = userInfo.get(SDAutoUnlockVKXManagerCompanionCurrentlySyncing, false)};
    if (companion_->viewNotSyncing || companion_->needsUnlock || remoteLTKFits() || companion_->currentlySyncing)
        return handleSetupRequest();
    // It may be the answer about another computer that is being enabled.
    if (++answersWithoutKey_ < answersWithoutKeyMax) {
        waitingForLTK_ = true;
        return askCompanion();
    }

    const bool exists = context_->keys->ltks.ltkExistsForKeyDevice(deviceID_);
    auto_unlock_log.notice("Incorrect LTK (deviceID: %@, ltk exists: %{public}@, hashes match: %{public}@)", deviceID_,
                           flagText(exists), flagText(!request_.ltkHash.has()));
    refuse(autoUnlockError(exists ? autoUnlockCode::watchHasOldKey : autoUnlockCode::watchLacksKey, "Incorrect LTK"));
}

void SDAutoUnlockPairingKeySession::openPairingSession() {
    const auto opened = context_->keys->sessions.vkxPairingSessionForDeviceID(deviceID_, /*originator=*/true);
    if (!opened) return refuse(opened.error());
    vkxSession_ = *opened;
    const std::optional<Bytes> firstStep = vkxSession_->stepSessionWithData();
    if (!firstStep) return refuse(autoUnlockError(autoUnlockCode::keyStoreFailed, "Invalid VKX session"));

    SDUnlockSetupSessionCreated answer;
    answer.token = firstStep;
    if (request_.remoteNeedsLTK) answer.ltkSyncing = true;
    sendSetupSessionCreated(answer);
}

void SDAutoUnlockPairingKeySession::handlePayload(const Bytes& payload, std::uint16_t type,
                                                  const std::string& senderID) {
    if (senderID != deviceID_ || type != SDAutoUnlockMessageTypePairingSetupCreateSecret) return;
    auto_unlock_log.notice("Received SDUnlockSetupCreateSecret");
    invalidateResponseTimer();
    handleCreateEscrowSecret(payload);
}

void SDAutoUnlockPairingKeySession::handleCreateEscrowSecret(const Bytes& payload) {
    if (canceled()) return auto_unlock_log.notice("Pairing canceled for create secret");
    const Result<Bytes> stepData = createEscrowSecret(payload);
    sendSetupCreateEscrowRecordStepData(stepData);
    if (!stepData) {
        auto_unlock_log.error("handleCreateEscrowSecret: %{public}@", stepData.error().text);
        return fail(stepData.error().code, "Request failure");
    }
    auto_unlock_log.notice("Pairing Enabled");
    notifyDelegateWithError();
    context_->keys->updateDynamicStoreEnabled();
}

Result<Bytes> SDAutoUnlockPairingKeySession::createEscrowSecret(const Bytes& payload) {
    using namespace autoUnlockCode;
    if (!KeyState::current().unlocked) return autoUnlockError(deviceLocked, "Device locked");
    const auto message = proto::decodeOrEmpty<SDUnlockSetupCreateSecret>(payload);
    if (!message.token.has()) return autoUnlockError(noStepData, "No remote step data in message");
    const auto output = vkxSession_ ? vkxSession_->stepSessionWithData(message.token.value()) : std::nullopt;
    if (!output) return autoUnlockError(keyStepFailed, "Could not complete step");

    const auto rangingKey = vkxSession_->generateSessionToken();
    if (!rangingKey) return autoUnlockError(keyTokenNotMade, "Failed to create session token");
    if (!context_->keys->secrets.storeRangingKey(*rangingKey, deviceID_))
        return autoUnlockError(keyTokenNotStored, "Failed to store session token");

    const auto secret = vkxSession_->generateEscrowSecret();
    if (!secret) return autoUnlockError(secretNotMade, "Failed to create escrow secret");
    if (!context_->keys->secrets.storeEscrowSecret(*secret, sessionID.text(), deviceID_))
        return autoUnlockError(secretNotStored, "Failed to store escrow secret");
    return *output;
}

void SDAutoUnlockPairingKeySession::handleTimerFired() {
    if (!waitingForLTK_) return fail(autoUnlockCode::noAnswerFromComputer, "Timeout waiting for response from Vantor");
    auto_unlock_log.notice("Timeout waiting for LTK response from Companion");
    refuse(autoUnlockError(autoUnlockCode::noKeysFromCompanion, "Timeout waiting for LTKs"));
}

Error SDAutoUnlockPairingKeySession::willEnd(Error error) {
    auto_unlock_log.notice("Pairing key session notifying delegate with error: %@", error);
    return error;
}

void SDAutoUnlockPairingKeySession::refuse(const Error& error, std::uint32_t failureReasons) {
    SDUnlockSetupSessionCreated answer;
    answer.errorCode = static_cast<std::uint32_t>(error.code);
    if (failureReasons != 0) answer.failureReasons = failureReasons;
    sendSetupSessionCreated(answer);
    notifyDelegateWithError(error);
}

void SDAutoUnlockPairingKeySession::sendSetupSessionCreated(SDUnlockSetupSessionCreated answer) {
    SDAutoUnlockVKXManager& keys = *context_->keys;
    answer.version = setupAnswerVersion(*context_->monitor);
    answer.ltkHash = keys.ltks.ltkHashForLocalLTK();
    answer.cuffinOldLTKSyncStatus =
        keys.ltks.ltkSyncStatusForDeviceID(deviceID_, request_.ltkHash.get(), LTKView::legacy);
    answer.cuffinNewLTKSyncStatus =
        keys.ltks.ltkSyncStatusForDeviceID(deviceID_, request_.ltkHash.get(), LTKView::modern);
    send(SDAutoUnlockMessageTypePairingSetupSessionCreated, answer);
    restartResponseTimer(SDAutoUnlockPairingResponseTimeout);
}

void SDAutoUnlockPairingKeySession::sendSetupCreateEscrowRecordStepData(const Result<Bytes>& stepData) {
    SDUnlockSetupCreateRecord record;
    if (stepData) {
        record.token = *stepData;
        record.pairedDeviceID = context_->transport->pairedDeviceID();
    } else {
        record.errorCode = static_cast<std::uint32_t>(stepData.error().code);
    }
    send(SDAutoUnlockMessageTypePairingSetupCreateRecord, record);
}

void SDAutoUnlockPairingKeySession::sendKeyDeviceLocked() {
    SDAutoUnlockKeyDeviceLocked message;
    message.version = 1;
    context_->transport->sendPayloadWithErrorHandler(
        messageTo(deviceID_, SDAutoUnlockMessageTypePairingKeyDeviceLocked, message.data(),
                  SDAutoUnlockSetupMessageTimeout),
        [](const Error&) { auto_unlock_log.error("Sending key device locked failed"); });
}

void SDAutoUnlockPairingKeySession::send(SDAutoUnlockMessageType type, const proto::Record& message) {
    context_->transport->sendPayloadWithErrorHandler(
        messageTo(deviceID_, type, message.data(), SDAutoUnlockSetupMessageTimeout),
        onSessionQueue([this](const Error&) { fail(autoUnlockCode::requestFailed, "Setup created response failed"); }));
}
