#include "Daemon/auto-unlock/SDAutoUnlockLockSession.h"

#include "Daemon/auto-unlock-keys/SDAutoUnlockEnvelope.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockTransport.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockVKXManager.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockWiFiRequest.h"
#include "Daemon/auto-unlock/UnlockAdvertisement.h"
#include "Daemon/auto-unlock/WatchDescriptions.h"
#include "Daemon/status/Preferences.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "Daemon/status/SmallUtilities.h"
#include "platform/log/TracePoint.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/settings/LockFacts.h"
#include "vuvidir/Localized.h"
#include "vuvidir/Logs.h"
#include "vuvidir/SFUtilities.h"

namespace {

constexpr Duration SDAutoUnlockZPLKPeerDiscoveryTimeout = 10s, SDAutoUnlockZPLKRangingTimeout = 10s;
constexpr Duration SDAutoUnlockWaitingForDisplayOrClamshellTimeout = 5s;
constexpr Duration SDAutoUnlockLockSessionConfirmationTimeout = 5s;

namespace lockTrace {
enum : std::uint32_t {
    connecting = 0x0108,
    linkInfoReceived = 0x010C,
    requestReceived = 0x0110,
    responseSent = 0x0114,
    tokenReceived = 0x0118,
    linkStarting = 0x011C,
    rangingStarted = 0x0124,
    rangingEnded = 0x012C,
};
}

// What the watch means by a code, in each of the messages that may carry one.
using CodeTexts = std::initializer_list<std::pair<autoUnlockCode::Code, std::string_view>>;

Error errorOfWatch(std::int64_t code, CodeTexts texts, std::string_view otherwise) {
    const auto found = std::ranges::find(texts, code, [](const auto& row) { return std::int64_t{row.first}; });
    return autoUnlockError(code, SFLocalizedStringForKey(found == texts.end() ? otherwise : found->second));
}

Error errorInRequest(std::int64_t code) {
    using namespace autoUnlockCode;
    return errorOfWatch(
        code,
        {{linkFailed, "Remote WiFi failure"},
         {watchNotReady, "Watch not in state to perform Auto Unlock"},
         {watchOffWrist, "Watch off wrist"},
         {watchLockedOffWrist, "Watch locked and off wrist"},
         {promptsDisabled, "Auth prompts disabled on remote"},
         {watchWiFiOff, SFIsFennamoorDevice() ? "UNLOCK_CUFFIN_WLAN_DISABLED" : "UNLOCK_CUFFIN_WIFI_DISABLED"}},
        "Remote VKX session failed");
}

Error errorInToken(std::int64_t code) {
    return errorOfWatch(code,
                        {{autoUnlockCode::authorizationNotPosted, "Error posting authorization request"},
                         {autoUnlockCode::authorizationDenied, "User denied authorization request"}},
                        "Auth token transfer failed");
}

Error errorInDecryptionFailure(std::int64_t code) {
    return errorOfWatch(code,
                        {{autoUnlockCode::unknownSender, "Watch Missing QDN Device For BT UUID"},
                         {autoUnlockCode::notFirstUnlocked, "Watch Not First Unlocked"},
                         {autoUnlockCode::noSessionKey, "Watch Missing Encryption Key"}},
                        "Decryption failure");
}

AttemptMeasurements::Watch measuredWatch(const SFAutoUnlockDevice& watch, int rssi,
                                         const SDAutoUnlockTransport& transport) {
    const QDNDevice device = transport.qdnDeviceForUniqueID(watch.uniqueID).value_or(QDNDevice());
    return {.deviceID = watch.uniqueID,
            .cuffinBuildVersion = watch.productBuildVersion,
            .wrivosVersion = SDAutoUnlockOSStringForOperatingSystemVersion(device.operatingSystemVersion),
            .modelID = transport.modelIdentifierForDeviceID(watch.uniqueID),
            .supportsAlwaysDirect = watch.supportsAlwaysDirect,
            .rssi = rssi};
}

std::string SDAutoUnlockUserStringForPeerState(SDVKXPeerState) {
    return SFLocalizedStringForKey("UNLOCK_EXPIRED_TEXT");
}

// As the key store has it: the status monitor lags behind.
bool keyBagIsUnlocked() { return Facts().get(facts::lockState) == facts::bagUnlocked; }

}  // namespace

SDAutoUnlockLockSession::SDAutoUnlockLockSession(const Basics& basics, SFAutoUnlockDevice watch, Attempt attempt)
    : SDAutoUnlockAuthSession(basics, "SDAutoUnlockLockSession",
                              {.deviceID = watch.uniqueID,
                               .bleDevice = SFBLEDevice{.identifier = watch.bluetoothID.value()},
                               .useEncryption = watch.supportsEncryption,
                               .useVKXToken = attempt.useVKXToken}),
      autoUnlockDevice(std::move(watch)),
      externalVCMContext_(std::move(attempt.externalVCMContext)),
      useProxy_(attempt.useProxy),
      measured_(*context_, measuredWatch(autoUnlockDevice, bleDevice_->rssi, *context_->transport), attempt.startDate,
                attempt.circumstances) {
    auto_unlock_log.notice("Creating lock session");
    attemptType_ = attempt.type;
    auto_unlock_log.notice("Watch info (model ID: %@, build: %@, os version: %@)", measured_.watch().modelID,
                           measured_.watch().cuffinBuildVersion, measured_.watch().wrivosVersion);
}

// Finding the watch

void SDAutoUnlockLockSession::onqueue_start() {
    using enum AttemptMeasurements::ConfigChange;
    for (const auto& [name, change] :
         {std::pair{kStatusClamshellStatusChanged, clamshell}, {kStatusExternalDisplaysChanged, display}})
        observers_.push_back(NotificationCenter::current()->observe(
            name, onSessionQueue([this, change = change](const Notification&) { configChanged(change); })));

    tracePoint(lockTrace::connecting);
    useVKXToken_ = useVKXToken_ && context_->keys->sessions.canCreateTokenSessionForDeviceID(deviceID_);
    auto_unlock_log.notice("Starting BLE connection %@", bleDevice_);
    measured_.connecting();
    connection_ = context_->startBLEConnection(
        *bleDevice_, useEncryption_ ? AutoUnlockContext::Link::plain : AutoUnlockContext::Link::encrypted);
    sendZPLKInfo();
    restartResponseTimer(peerMessageWait);
}

void SDAutoUnlockLockSession::sendZPLKInfo() {
    const auto info = openingInfo();
    if (!info) return;
    const auto sent = [this](const Error& error) {
        if (!error || canceled()) return;
        auto_unlock_log.error("Error sending ZPLK info %@", error);
        measured_.failedAt(AttemptPhase::linkInfoNotSent, error);
        fail(autoUnlockCode::requestFailed, "ZPLK info exchange failed");
    };
    const auto opening = envelope::opening(sessionID, info->data(), context_->keys->ltks.localDeviceID().value_or(""),
                                           useProxy_ ? envelope::Route::throughProxy : envelope::Route::direct);
    if (opening) return sendOverBLE(*opening, sent);
    auto_unlock_log.error("Not sending data, local device ID is NULL");
    sent(autoUnlockError(autoUnlockCode::noLocalDeviceID, "Missing local QDN ID"));
}

void SDAutoUnlockLockSession::sendUnlockRequest() {
    hop([this] {
        auto_unlock_log.notice("Sending SDAutoUnlockAuthSessionRequest");
        SDAutoUnlockAuthSessionRequest request;
        request.version = 1;
        sendOverBLE(wrapPayload(request, SDAutoUnlockMessageTypeAuthSessionRequest), [this](const Error& error) {
            if (!error) return;
            measured_.noteError(error);
            fail(autoUnlockCode::requestFailed, "Auth request failed");
        });
        restartResponseTimer(peerMessageWait);
    });
}

void SDAutoUnlockLockSession::handleFoundBLEDevice(const SFBLEDevice& sighting) {
    const Sighting seen = SDAutoUnlockWatchUnlockedOnWristInAdvertismentFromPeer(sighting) ? Sighting::available
                          : SDAutoUnlockWatchLockedOnWristInAdvertismentFromPeer(sighting) ? Sighting::lockedOnWrist
                                                                                           : Sighting::offWrist;
    hop([this, seen] {
        if (takesEventsOf(Step::exchangingKeys)) handleSighting(seen);
    });
}

// Only the first counts. Answers whether the session goes on.
bool SDAutoUnlockLockSession::handleSighting(Sighting sighting) {
    auto_unlock_log.notice("Found BLE device (available: %{public}@, locked on wrist: %{public}@, device: %@)",
                           flagText(sighting == Sighting::available), flagText(sighting == Sighting::lockedOnWrist),
                           autoUnlockDevice);
    if (std::exchange(sighted_, true)) return true;
    measured_.sighted();

    if (const Error error = vkxPeerProblem()) {
        notifyDelegateWithError(error);
    } else if (sighting == Sighting::lockedOnWrist) {
        fail(autoUnlockCode::watchLockedOnWrist, SFLocalizedStringForKey("UNLOCK_CUFFIN_LOCKED_ON_WRIST"));
    } else if (sighting == Sighting::offWrist) {
        fail(autoUnlockCode::watchOffWrist, "Watch Not On Wrist");
    } else {
        foundPeer_ = true;
        notifyDelegateOfConnection();
    }
    return foundPeer_;
}

Error SDAutoUnlockLockSession::vkxPeerProblem() const {
    const std::optional<Bytes> key = context_->keys->ltks.remoteLTKForDeviceID(deviceID_);
    const SDVKXPeerState state = key ? SDVKXGetPeerState(*key) : SDVKXPeerStateUnknown;
    if (state == SDVKXPeerStateOnlyEscrowAvailable || state == SDVKXPeerStateTokenAvailable) return {};
    auto_unlock_log.notice("Peer not available %{public}@", SDVKXPeerStateToString(state));
    return autoUnlockError(autoUnlockCode::peerExpired, SDAutoUnlockUserStringForPeerState(state));
}

void SDAutoUnlockLockSession::deviceConnected(const BLEConnectionReport& connection) {
    if (!isPeer(connection.device)) return;
    hop([this, connection] {
        if (!std::exchange(connected_, true)) measured_.connected(connection.start, connection.seconds);
    });
}

void SDAutoUnlockLockSession::setProxy(std::optional<std::string> model, double connectionTime) {
    measured_.connectedToProxy(std::move(model), connectionTime);
}

// The exchange. No message stops the response timer: each that is taken sets it anew, or leads to the end.

void SDAutoUnlockLockSession::handleMessage(const SDAutoUnlockSessionWrapper& wrapper) {
    connected_ = true;  // a connection that was there before is not announced
    const Bytes payload = wrapper.payload.value();
    switch (wrapper.messageType) {
        case SDAutoUnlockMessageTypeZPLKInfo: tracePoint(lockTrace::linkInfoReceived); return handleZPLKInfo(payload);
        case SDAutoUnlockMessageTypeSessionKeyExchangeRequest:
            tracePoint(lockTrace::requestReceived);
            auto_unlock_log.notice("Received SDUnlockSessionKeyExchangeRequest");
            if (step_ == Step::exchangingKeys) measured_.receivedKeyRequest();
            return handleSessionKeyExchangeRequest(proto::decodeOrEmpty<SDUnlockSessionKeyExchangeRequest>(payload));
        case SDAutoUnlockMessageTypeSessionAuthToken:
            tracePoint(lockTrace::tokenReceived);
            auto_unlock_log.notice("Received SDUnlockSessionAuthToken");
            return handleSessionAuthToken(payload);
        case SDAutoUnlockMessageTypeSessionConfirmationACK:
            if (step_ == Step::confirmingSuccess) handleConfirmationACK();
            return;
    }
}

void SDAutoUnlockLockSession::handleZPLKInfo(const Bytes& payload) {
    if (std::exchange(receivedZPLKInfo_, true) || !takesEventsOf(Step::exchangingKeys)) return;
    measured_.receivedZPLKInfo();

    const auto info = proto::decodeOrEmpty<SDAutoUnlockZPLKInfo>(payload);
    if (!takeRemoteZPLKInfo(info) && !info.errorCode.has())
        return confirmFailure(autoUnlockCode::linkFailed, "ZPLK Info Failure");
    if (info.version < SDAutoUnlockAuthSessionZPLKVersion &&
        booleanValueForPreference(SDAutoUnlockRestrictOldWatchDefault, true)) {
        const std::string text = formatText("Watch using old protocol (version: %d)", info.version.value());
        auto_unlock_log.error("%{public}@", text);
        return confirmFailure(autoUnlockCode::watchTooOld, text);
    }
    supportsConfirmationACK_ = info.supportsConfirmationACK;
    if (supportsConfirmationACK_) auto_unlock_log.notice("Session supports confirmation ACK");

    if (info.keyData.has() || info.errorCode.has()) {
        auto_unlock_log.notice("Using new protocol");
        SDUnlockSessionKeyExchangeRequest request;
        request.version = info.version;
        request.key = info.keyData.get();
        request.usingRecord = !info.useToken;
        if (info.errorCode.has()) request.errorCode = info.errorCode;
        handleSessionKeyExchangeRequest(request);
    } else if (info.version == SDAutoUnlockAuthSessionLegacyVersion) {
        auto_unlock_log.notice("Using legacy protocol");
        legacyProtocol_ = true;
    } else {
        confirmFailure(autoUnlockCode::requestFailed,
                       formatText("Received ZPLK Info message missing information (info: %@)", info));
    }
}

void SDAutoUnlockLockSession::handleSessionKeyExchangeRequest(const SDUnlockSessionKeyExchangeRequest& request) {
    if (canceled()) return auto_unlock_log.notice("Key exchange request: attempt cancelled");
    if (step_ != Step::exchangingKeys) return;
    const auto refuse = [this](const Error& error) {
        auto_unlock_log.error("handleSessionKeyExchangeRequest: %{public}@", error.text);
        sendUnlockConfirmation(error);
    };

    if (request.errorCode == autoUnlockCode::deviceLocked) {
        auto_unlock_log.error("Watch locked on wrist from connection");
        handleSighting(Sighting::lockedOnWrist);
        return;
    }
    if (request.errorCode.has()) return refuse(errorInRequest(request.errorCode));
    if (!request.key.has() || !request.usingRecord.has())
        return refuse(autoUnlockError(autoUnlockCode::requestFailed,
                                      formatText("Key exhange request is missing information (request: %@)", request)));
    if (!handleSighting(Sighting::available)) return auto_unlock_log.notice("Found device is not available");

    Result<Bytes> output = stepWithRequest(request);
    if (!output) return refuse(output.error());
    sendKeyExchangeResponseWithData(std::move(*output));
}

Result<Bytes> SDAutoUnlockLockSession::stepWithRequest(const SDUnlockSessionKeyExchangeRequest& request) {
    if (const auto earlier = std::exchange(vkxSession_, nullptr)) {
        auto_unlock_log.notice("Received fallback VKX session");
        earlier->resetSession();
    }
    SDAutoUnlockVKXManager& keys = *context_->keys;
    if (attemptType_ == AttemptType::unlock)
        vkxSession_ = keys.sessions.vkxAuthSessionForDeviceID(deviceID_, /*originator=*/false, request.usingRecord);
    else if (attemptType_ == AttemptType::authorization)
        vkxSession_ =
            keys.sessions.vkxAuthorizationSessionForDeviceID(deviceID_, /*originator=*/false, externalVCMContext_);
    else
        auto_unlock_log.error("Unexpected attempt type: %d", attemptType_);

    if (!vkxSession_ || !vkxSession_->sessionIsValid())
        return autoUnlockError(autoUnlockCode::keyStoreFailed, "Lock session invalid");
    if (auto output = vkxSession_->stepSessionWithData(request.key.value())) return std::move(*output);
    return autoUnlockError(autoUnlockCode::keyStoreFailed, "Exchange request step failed");
}

void SDAutoUnlockLockSession::sendKeyExchangeResponseWithData(Bytes stepData) {
    SDUnlockSessionKeyExchangeResponse response;
    response.version = 1;
    response.key = std::move(stepData);
    measured_.sendingExchangeResponse();
    auto_unlock_log.notice("Sending SDUnlockSessionKeyExchangeResponse");
    sendOverBLE(wrapPayload(response, SDAutoUnlockMessageTypeSessionKeyExchangeResponse), [this](const Error& error) {
        if (!error) return;
        measured_.failedAt(AttemptPhase::exchangeResponseNotSent, error);
        fail(autoUnlockCode::requestFailed, "Exchange response failed");
    });
    tracePoint(lockTrace::responseSent);
    restartResponseTimer(peerMessageWait);
}

void SDAutoUnlockLockSession::handleSessionAuthToken(const Bytes& payload) {
    if (canceled()) return auto_unlock_log.notice("Auth token: attempt cancelled");
    if (step_ == Step::confirmingFailure) return;
    if (step_ != Step::exchangingKeys) return auto_unlock_log.error("Auth token: Already received auth token");
    measured_.receivedToken();
    const auto refuse = [this](const Error& error) {
        auto_unlock_log.error("handleSessionAuthToken: %{public}@", error.text);
        sendUnlockConfirmation(error);
    };

    const auto message = proto::decodeOrEmpty<SDUnlockSessionAuthToken>(payload);
    if (message.errorCode.has()) return refuse(errorInToken(message.errorCode));
    if (!message.authToken.has()) return refuse(errorInToken(autoUnlockCode::requestFailed));
    measured_.acceptedToken();
    auto rangingKey = vkxSession_ ? vkxSession_->generateSessionToken() : std::nullopt;
    if (!rangingKey) return refuse(autoUnlockError(autoUnlockCode::keyStoreFailed, "Failed to generate ranging token"));
    if (!hasRemoteZPLKInfo()) return refuse(autoUnlockError(autoUnlockCode::linkFailed, "ZPLK Info Failure"));

    authToken_ = message.authToken.value();
    step_ = Step::ranging;
    startZPLK(std::move(*rangingKey));
    restartResponseTimer(SDAutoUnlockZPLKPeerDiscoveryTimeout);
}

void SDAutoUnlockLockSession::handleDecryptionFailure(std::int64_t code) {
    hop([this, code] {
        if (!canceled()) notifyDelegateWithError(errorInDecryptionFailure(code));
    });
}

// Ranging

void SDAutoUnlockLockSession::startZPLK(SecureBytes sessionRangingKey) {
    tracePoint(lockTrace::linkStarting);
    measured_.startingLink();

    const auto whileRanging = [this](auto handler) {
        return onSessionQueue([this, handler](const auto&... arguments) {
            if (takesEventsOf(Step::ranging)) (this->*handler)(arguments...);
        });
    };
    SDAutoUnlockWiFiRequest& request = makeWiFiRequest([this] {
        auto_unlock_log.notice("Starting wifi request");
        wifiRequestStartedHandler_(true);
    });
    request.rangingIntiator = true;
    request.setRangingPeer(rangingPeer(std::move(sessionRangingKey)));
    request.zplkStartedHandler = whileRanging(&SDAutoUnlockLockSession::handleZPLKStarted);
    request.peerFoundHandler = whileRanging(&SDAutoUnlockLockSession::handlePeerFound);
    request.rangingStartedHandler = whileRanging(&SDAutoUnlockLockSession::handleRangingStarted);
    request.rangingCompletedHandler = whileRanging(&SDAutoUnlockLockSession::handleRangingResults);
    activateWiFiRequest();
}

void SDAutoUnlockLockSession::handleZPLKStarted(int error) {
    auto_unlock_log.notice("ZPLK started");
    if (error != 0) return fail(autoUnlockCode::linkNotStarted, "ZPLK network failed to start");
    measured_.linkStarted();
}

void SDAutoUnlockLockSession::handlePeerFound(bool withLink) {
    auto_unlock_log.notice("Peer found (zplk up same time : %{public}@)", flagText(withLink));
    measured_.peerFound(withLink);
}

void SDAutoUnlockLockSession::handleRangingStarted() {
    auto_unlock_log.notice("Ranging started");
    tracePoint(lockTrace::rangingStarted);
    rangingStarted_ = true;
    measured_.rangingStarted();
    restartResponseTimer(SDAutoUnlockZPLKRangingTimeout);
}

void SDAutoUnlockLockSession::handleRangingResults(const wifi::RangingResults& results, const Error& error) {
    auto_unlock_log.notice("Ranging completed");
    tracePoint(lockTrace::rangingEnded);
    const RangingVerdict verdict = RangingVerdict::of(results, error);
    measured_.rangingCompleted(verdict);
    if (verdict.inRange) return handlePeerInRange();
    handlePeerOutOfRange(verdict.timeout);
}

void SDAutoUnlockLockSession::handlePeerInRange() {
    auto_unlock_log.notice("handlePeerInRange %{public}@", copyCurrentTime());
    consumeAuthTokenIfReady();
}

void SDAutoUnlockLockSession::handlePeerOutOfRange(const Error& timeout) {
    const Error error =
        timeout ? timeout : autoUnlockError(autoUnlockCode::outOfRange, SFLocalizedStringForKey("UNLOCK_OUT_OF_RANGE"));
    auto_unlock_log.error("handlePeerOutOfRange %{public}@", error.text);
    sendUnlockConfirmation(error);
}

// Unlocking

void SDAutoUnlockLockSession::configChanged(AttemptMeasurements::ConfigChange change) {
    if (!takesEventsOf(Step::waitingForDisplayOrClamshell)) return;
    measured_.configChanged(change);
    auto_unlock_log.notice(change == AttemptMeasurements::ConfigChange::display ? "Display config changed"
                                                                                : "Clamshell changed");
    consumeAuthTokenIfReady();
}

// Only for a watch that was measured in range.
void SDAutoUnlockLockSession::consumeAuthTokenIfReady() {
    const SDStatusMonitor& monitor = *context_->monitor;
    const bool hasUser = monitor.currentConsoleUser() != 0;
    const bool closed = monitor.clamshellClosed(), hasDisplay = monitor.externalDisplayConnected();
    auto_unlock_log.notice("Current user: %{public}@, clamshell closed: %{public}@, display connected: %{public}@",
                           flagText(hasUser), flagText(closed), flagText(hasDisplay));
    if (hasUser && closed && !hasDisplay) {
        auto_unlock_log.notice("Waiting for a display or clamshell change");
        if (std::exchange(step_, Step::waitingForDisplayOrClamshell) == Step::waitingForDisplayOrClamshell) return;
        measured_.waitingForDisplayOrClamshell();
        return restartResponseTimer(SDAutoUnlockWaitingForDisplayOrClamshellTimeout);
    }
    measured_.waitingEnded();

    const bool deviceWasLocked = !keyBagIsUnlocked();
    if (!vkxSession_->stepSessionWithData(authToken_)) {
        auto_unlock_log.error("consumeAuthTokenIfReady: %{public}@", "Auth token failed");
        return confirmFailure(autoUnlockCode::keyStoreFailed, "Auth token failed");
    }
    auto_unlock_log.notice("VKX Unlock succeeded");
    mustLockOnFailure_ = deviceWasLocked && attemptType_ == AttemptType::unlock;
    measured_.unlocked();
    sendUnlockConfirmation();
}

void SDAutoUnlockLockSession::lockKeyBagIfNeeded() {
    if (std::exchange(mustLockOnFailure_, false) && keyBagIsUnlocked()) SDVKXLockKeybag();
}

std::optional<Bytes> SDAutoUnlockLockSession::hintToken() const {
    const bool authorizes = attemptType_ == AttemptType::authorization && vkxSession_ && vkxSession_->sessionIsValid();
    return authorizes ? vkxSession_->generateVCMContextData() : std::nullopt;
}

// The end

void SDAutoUnlockLockSession::confirmFailure(std::int64_t code, std::string text) {
    sendUnlockConfirmation(autoUnlockError(code, std::move(text)));
}

void SDAutoUnlockLockSession::sendUnlockConfirmation(const Error& failure) {
    if (step_ == Step::confirmingFailure || step_ == Step::confirmingSuccess) return;
    step_ = failure ? Step::confirmingFailure : Step::confirmingSuccess;
    confirmedFailure_ = failure;
    measured_.noteError(failure);

    SDUnlockSessionConfirmation confirmation;
    confirmation.version = 1;
    confirmation.success = !failure;
    confirmation.supportsACK = supportsConfirmationACK_;
    measured_.sendingConfirmation();
    invalidateResponseTimer();
    auto_unlock_log.notice("Restarting confirmation timer");
    confirmationTimer_.arm(SDAutoUnlockLockSessionConfirmationTimeout);
    auto_unlock_log.notice("Sending SDUnlockSessionConfirmation");
    sendOverBLE(wrapPayload(confirmation, SDAutoUnlockMessageTypeSessionConfirmation),
                [this](const Error& error) { confirmationSent(error); });
}

void SDAutoUnlockLockSession::confirmationSent(const Error& sendError) {
    if (confirmedFailure_) return notifyDelegateWithError(confirmedFailure_);
    if (sendError) {
        auto_unlock_log.error("Error sending confirmation");
        measured_.noteError(sendError);
        return fail(autoUnlockCode::confirmationFailed, "Confirmation failed");
    }
    if (canceled()) return fail(autoUnlockCode::cancelled, "Attempt Cancelled");
    if (supportsConfirmationACK_) return auto_unlock_log.notice("Waiting for confirmation ack");
    handleConfirmationACK();
}

void SDAutoUnlockLockSession::handleConfirmationACK() {
    auto_unlock_log.notice("Received SDAutoUnlockSessionConfirmationACK");
    succeeded_ = true;
    measured_.succeeded();
    notifyDelegateWithError();
}

void SDAutoUnlockLockSession::handleConfirmationTimerFired() {
    auto_unlock_log.notice("Confirmation timer fired");
    if (confirmedFailure_) return notifyDelegateWithError(confirmedFailure_);
    mustLockOnFailure_ = false;  // the user has been at work for seconds
    fail(autoUnlockCode::confirmationFailed, "Confirmation failed");
}

void SDAutoUnlockLockSession::handleTimerFired() {
    using namespace autoUnlockCode;
    auto_unlock_log.notice("Timer fired");
    if (step_ == Step::ranging) {
        if (rangingStarted_) return confirmFailure(noRangingResults, "Ranging Timeout: Results Not Returned");
        measured_.failedAt(AttemptPhase::linkTimedOut);
        return confirmFailure(noRangingPeer, "Ranging Timeout: Couldn’t Find Peer");
    }
    if (step_ == Step::waitingForDisplayOrClamshell) {
        auto_unlock_log.notice("Timeout while waiting for a display or clamshell");
        measured_.waitingEnded();
        timedOutWithLidClosed_ = true;
        return confirmFailure(lidClosed, "Vantor Clamshelled Without Display");
    }
    if (!foundPeer_) return fail(watchNotFound, "Cuffin Not Found");
    if (!connected_) return fail(notConnected, "Watch Failed to Connect");
    measured_.failedAt(AttemptPhase::responseTimedOut);
    SDAutoUnlockAuthSession::handleTimerFired();
}

void SDAutoUnlockLockSession::cancel(CancelReason reason) {
    if (canceled()) return;
    otherSessionCancel_ = reason == CancelReason::otherSession;
    measured_.canceled(reason == CancelReason::scanTimedOut);
    auto_unlock_log.notice(succeeded_ ? "Lock session canceled after success (device ID: %@, session ID: %@)"
                                      : "Lock session canceled (device ID: %@, session ID: %@)",
                           deviceID_, sessionID);
    SDAutoUnlockAuthSession::cancel();
}

void SDAutoUnlockLockSession::onqueue_cancel() {
    if (otherSessionCancel_ || !started()) return SDAutoUnlockAuthSession::onqueue_cancel();
    lockKeyBagIfNeeded();
    confirmFailure(autoUnlockCode::cancelled, "Attempt Cancelled");
}

void SDAutoUnlockLockSession::handleCanceledAfterSuccess() {
    if (!succeeded_) return auto_unlock_log.notice("Not cancelled");
    auto_unlock_log.notice("Handling cancel at end");
    measured_.canceledAfterSuccess();
    lockKeyBagIfNeeded();
}

Error SDAutoUnlockLockSession::willEnd(Error error) {
    measured_.noteError(error);
    if (error) lockKeyBagIfNeeded();
    auto_unlock_log.notice("Invalidating confirmation timer");
    confirmationTimer_.cancel();

    auto_unlock_log.notice("Auth lock session notifying delegate with error: %@", error);
    if (!error)
        auto_unlock_log.notice("Automation: Success");
    else if (!otherSessionCancel_)
        auto_unlock_log.notice("Automation: Session Dismissed: %@", error.text);
    return error;
}

void SDAutoUnlockLockSession::invalidate() {
    SDAutoUnlockAuthSession::invalidate();
    observers_.clear();
    auto_unlock_log.notice("Stopping BLE connection");
    connection_.reset();
}
