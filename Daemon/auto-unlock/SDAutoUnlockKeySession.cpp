#include "Daemon/auto-unlock/SDAutoUnlockKeySession.h"

#include "Daemon/auto-unlock-keys/SDAutoUnlockEnvelope.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockTransport.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockVKXManager.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockWiFiRequest.h"
#include "Daemon/auto-unlock/KeyState.h"
#include "Daemon/auto-unlock/PowerUse.h"
#include "Daemon/auto-unlock/SDAutoUnlockNotificationsManager.h"
#include "Daemon/paired-unlock/SDUnlockMessages.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/log/TracePoint.h"
#include "platform/power/SystemActivity.h"
#include "vuvidir/Logs.h"

namespace {

constexpr Duration SDAutoUnlockConfirmationTimeout = 2s, SDAutoUnlockKeySessionAssertionTimeout = 20s;
constexpr std::string_view keySessionClassName = "SDAutoUnlockKeySession";

std::string firstDeviceBehind(const SDAutoUnlockTransport& transport, const Uuid& bluetoothID) {
    const std::vector<std::string> cached = transport.cachedQDNDeviceIDsForBluetoothID(bluetoothID);
    if (!cached.empty()) return cached.front();
    return transport.qdnDeviceForBluetoothID(bluetoothID).value_or(QDNDevice()).uniqueIDOverride;
}

// Puts the step into the message, or else the code of its error.
void putStep(const Result<Bytes>& step, proto::bytes& field, proto::u32& errorCode) {
    if (step)
        field = *step;
    else
        errorCode = static_cast<std::uint32_t>(step.error().code);
}

}  // namespace

SDAutoUnlockKeySession::SDAutoUnlockKeySession(const Basics& basics, Lock lock)
    : SDAutoUnlockAuthSession(basics, keySessionClassName,
                              {.deviceID = firstDeviceBehind(*basics.context->transport, lock.bleDevice.identifier),
                               .bleDevice = lock.bleDevice,
                               .useEncryption = lock.useEncryption,
                               .useVKXToken = lock.useVKXToken}),
      type_(Type::undecided),
      wifiEnabled_(lock.wifiEnabled),
      watchCaches_(std::move(lock.watchCaches)),
      assertionTimer_(makeTimer([this] { handleAssertionTimerFired(); })) {
    auto_unlock_log.notice("Key session initialized (device id: %@)", deviceID_);
}

SDAutoUnlockKeySession::SDAutoUnlockKeySession(const Basics& basics, Bytes proxyRequestData)
    : SDAutoUnlockAuthSession(basics, keySessionClassName, {}),
      type_(Type::watchProxied),
      proxyRequestData_(std::move(proxyRequestData)),
      assertionTimer_(makeTimer([this] { handleAssertionTimerFired(); })) {}

SDAutoUnlockKeySession::~SDAutoUnlockKeySession() = default;

void SDAutoUnlockKeySession::onqueue_start() {
    restartResponseTimer(SDAutoUnlockAuthSessionSendTimeout);
    if (type_ == Type::watchProxied) handleProxyMessageFromPairedDevice(proxyRequestData_);
}

void SDAutoUnlockKeySession::deviceDisconnected(const SFBLEDevice& device) {
    if (!isPeer(device)) return;
    hop([this] {
        auto_unlock_log.notice("BLE peer disconnected (identifier: %@)", bleDevice_->identifier);
        fail(autoUnlockCode::notConnected, "BLE Peer disconnected");
    });
}

void SDAutoUnlockKeySession::keyStateChanged() {
    hop([this] {
        if (tokenSent_ && refusal()) invalidateWiFiRequest();
    });
}

// Receiving. No message stops the response timer: each that is taken sets it anew, or leads to the end.

void SDAutoUnlockKeySession::handleMessage(const SDAutoUnlockSessionWrapper& wrapper) {
    if (canceled()) return;
    if (type_ == Type::phoneProxy) return handleProxyMessageFromLock(wrapper);
    handleDefaultMessage(wrapper);
}

void SDAutoUnlockKeySession::handlePayload(const Bytes& payload, std::uint16_t type, const std::string& senderID) {
    const bool fromPairedDevice = senderID == context_->transport->pairedDeviceID();
    if (canceled() || !(fromPairedDevice || senderID == deviceID_)) return;
    if (type == SDAutoUnlockMessageTypeSessionKeyExchangeResponse) {
        handleSessionKeyExchangeResponse(payload);
    } else if (type == SDAutoUnlockMessageTypeSessionConfirmation) {
        handleUnlockConfirmation(payload);
    } else if (type == SDAutoUnlockMessageTypeProxyMessage && fromPairedDevice) {
        auto_unlock_log.notice("Received SDAutoUnlockMessageTypeProxyMessage");
        handleProxyMessageFromPairedDevice(payload);
    } else if (type == SDAutoUnlockMessageTypeProxyComplete && fromPairedDevice) {
        auto_unlock_log.notice("Received SDAutoUnlockMessageTypeProxyComplete");
        if (type_ == Type::phoneProxy) notifyDelegateWithError();
    }
}

void SDAutoUnlockKeySession::handleDefaultMessage(const SDAutoUnlockSessionWrapper& wrapper) {
    switch (wrapper.messageType) {
        case SDAutoUnlockMessageTypeZPLKInfo: return handleOpening(wrapper);
        case SDAutoUnlockMessageTypeAuthSessionRequest:
            return tracePoint(keyTrace::rangingEnded);  // a key measures nobody
        case SDAutoUnlockMessageTypeSessionKeyExchangeResponse:
            return handleSessionKeyExchangeResponse(wrapper.payload.value());
        case SDAutoUnlockMessageTypeSessionConfirmation: return handleUnlockConfirmation(wrapper.payload.value());
    }
}

// The opening

void SDAutoUnlockKeySession::handleOpening(const SDAutoUnlockSessionWrapper& wrapper) {
    if (exchangeResponse_) return;
    SDAutoUnlockDynamicStoreSetInProgress(true);
    auto_unlock_log.notice("Finished setting in progress");
    if (!takeSenderID(wrapper)) return fail(autoUnlockCode::unknownSender, "Sender is not the BLE peer");
    auto_unlock_log.notice("Received SDAutoUnlockMessageTypeZPLKInfo %@", sessionID);

    const bool isWatch = context_->role == AutoUnlockRole::key;
    if (type_ == Type::undecided && wrapper.useProxy && !isWatch) return handleInitialProxyMessageFromLock(wrapper);
    tracePoint(keyTrace::opened);
    if (type_ == Type::watchProxied)
        auto_unlock_log.notice("Set remote cache ID %lu, wrapper id %lu", wrapper.zplkCacheID.value(),
                               wrapper.zplkCacheID.value());
    else
        type_ = Type::direct;

    if (!handleZPLKInfo(wrapper.payload.value())) return;
    updateVKXSession();
    if (type_ == Type::direct && isWatch) sendZPLKInfoWithKeyData(beginVKXSession());
}

// Over BLE the name only chooses among the devices that have the sender's Bluetooth identifier.
bool SDAutoUnlockKeySession::takeSenderID(const SDAutoUnlockSessionWrapper& wrapper) {
    const std::optional<Uuid> sender = envelope::uuidIn(wrapper.senderID);
    if (!sender) return true;
    if (bleDevice_) {
        const auto behind = context_->transport->qdnDeviceIDsForBluetoothID(bleDevice_->identifier);
        const auto named = std::ranges::find(behind, sender, Uuid::parse);
        if (named == behind.end()) return false;
        deviceID_ = *named;
    } else {
        deviceID_ = sender->text();
    }
    auto_unlock_log.notice("Key session received device id: %@", deviceID_);
    return true;
}

bool SDAutoUnlockKeySession::handleZPLKInfo(const Bytes& payload) {
    const auto info = proto::decodeOrEmpty<SDAutoUnlockZPLKInfo>(payload);
    if (!takeRemoteZPLKInfo(info)) {
        auto_unlock_log.error("handleZPLKInfo: %{public}@", "ZPLK Info Failure");
        fail(autoUnlockCode::linkFailed, "ZPLK Info Failure");
        return false;
    }
    if (!std::exchange(loggedStart_, true)) logAutoUnlockEvent(SDAutoUnlockJoulebookStateStart);
    declareSystemActivityAssertion();
    useVKXToken_ = useVKXToken_ && info.useToken;
    attemptType_ = info.authPrompt ? AttemptType::authorization : AttemptType::unlock;
    legacyProtocol_ = info.version == SDAutoUnlockAuthSessionLegacyVersion;
    auto_unlock_log.notice(legacyProtocol_ ? "Using legacy protocol" : "Using new protocol");
    return true;
}

// Takes one of the two prepared sessions, if there are any, and closes the other.
void SDAutoUnlockKeySession::updateVKXSession() {
    const auto cache = context_->keys->sessions.vkxCacheForDeviceID(deviceID_);
    if (!cache) return;
    const bool takesToken = useVKXToken_ && cache->tokenVKXSession;
    vkxSession_ = takesToken ? cache->tokenVKXSession : cache->escrowVKXSession;
    if (const auto other = takesToken ? cache->escrowVKXSession : cache->tokenVKXSession)
        auto_unlock_log.notice(takesToken ? "Resetting escrow %{public}@" : "Resetting token %{public}@",
                               flagText(other->resetSession()));
    context_->keys->sessions.removeVKXCacheForDeviceID(deviceID_);
}

Error SDAutoUnlockKeySession::refusal() const {
    return context_->role == AutoUnlockRole::key ? KeyState::current().refusal() : Error();
}

Result<Bytes> SDAutoUnlockKeySession::beginVKXSession() {
    vkxSession_ = nullptr;
    if (const Error error = refusal()) return error;
    if (attemptType_ == AttemptType::authorization)
        return autoUnlockError(autoUnlockCode::promptsDisabled, "Auth prompts disabled on remote");

    const auto open = [this](bool usingEscrow) {
        vkxSession_ = context_->keys->sessions.vkxAuthSessionForDeviceID(deviceID_, /*originator=*/true, usingEscrow);
        return vkxSession_ && vkxSession_->sessionIsValid();
    };
    useVKXToken_ = useVKXToken_ && open(/*usingEscrow=*/false);
    if (useVKXToken_ || open(/*usingEscrow=*/true))
        if (auto firstStep = vkxSession_->stepSessionWithData()) return std::move(*firstStep);
    return autoUnlockError(autoUnlockCode::keyStoreFailed, "Key session invalid");
}

void SDAutoUnlockKeySession::sendZPLKInfoWithKeyData(const Result<Bytes>& keyData) {
    Result<Bytes> step = keyData;
    if (step && !wifiEnabled_ && !context_->monitor->wirelessEnabled()) {
        auto_unlock_log.notice("WiFi interface disabled");
        step = autoUnlockError(autoUnlockCode::watchWiFiOff, "WiFi interface disabled on Watch");
    }
    SDAutoUnlockZPLKInfo info;
    info.zplkInfo = zplkInfoData();
    if (step && !info.zplkInfo.has()) {
        auto_unlock_log.error("Failed zplk info serialization");
        step = context_->monitor->wirelessEnabled()
                   ? autoUnlockError(autoUnlockCode::linkFailed, "Failed to serialize ZPLK Info")
                   : autoUnlockError(autoUnlockCode::watchWiFiOff, "WiFi interface disabled on Watch");
    }

    auto_unlock_log.notice("Sending SDAutoUnlockZPLKInfo");
    info.version = SDAutoUnlockAuthSessionZPLKVersion;
    info.useToken = useVKXToken_;
    info.supportsConfirmationACK = true;
    putStep(step, info.keyData, info.errorCode);
    sendToLock(info, SDAutoUnlockMessageTypeZPLKInfo, [this](const Error& error) {
        if (!error) return;
        auto_unlock_log.error("Error sending SDAutoUnlockZPLKInfo (error: %@)", error);
        fail(autoUnlockCode::requestFailed, "ZPLK info exchange failed");
    });
    tracePoint(keyTrace::linkInfoSent);
    if (step)
        restartResponseTimer(SDAutoUnlockAuthSessionSendTimeout);
    else if (!info.zplkInfo.has())
        notifyDelegateWithError(step.error());
}

void SDAutoUnlockKeySession::sendKeyExchangeRequestWithData(const Result<Bytes>& keyData) {
    auto_unlock_log.notice("Sending SDUnlockSessionKeyExchangeRequest");
    SDUnlockSessionKeyExchangeRequest request;
    request.version = 1;
    request.usingRecord = !useVKXToken_;
    putStep(keyData, request.key, request.errorCode);
    sendToLock(request, SDAutoUnlockMessageTypeSessionKeyExchangeRequest, failingWith("Exchange request failed"));
    tracePoint(keyTrace::requestSent);
    restartResponseTimer(SDAutoUnlockAuthSessionSendTimeout);
}

// The token

void SDAutoUnlockKeySession::handleSessionKeyExchangeResponse(const Bytes& payload) {
    auto_unlock_log.notice("Received SDUnlockSessionKeyExchangeResponse");
    if (exchangeResponse_ || !hasRemoteZPLKInfo()) return;
    tracePoint(keyTrace::responseReceived);

    const auto response = proto::decodeOrEmpty<SDUnlockSessionKeyExchangeResponse>(payload);
    if (!response.key.has()) {
        auto_unlock_log.error("handleSessionKeyExchangeResponse: %{public}@",
                              response.keyFailed ? "Key failed" : "Exchange response missing key");
        return sendSessionAuthToken(
            autoUnlockError(response.keyFailed ? autoUnlockCode::keyStoreFailed : autoUnlockCode::requestFailed,
                            "Exchange response failed"));
    }
    exchangeResponse_ = response.key.value();
    restartResponseTimer(SDAutoUnlockAuthSessionSendTimeout);
    createWiFiRequest();
}

void SDAutoUnlockKeySession::createWiFiRequest() {
    zplkStart_ = context_->now();
    SDAutoUnlockWiFiRequest& request = makeWiFiRequest([this] { createAuthTokenIfReady(); });
    request.zplkStartedHandler = onSessionQueue([this](int error) {
        if (error != 0) {
            auto_unlock_log.error("handleZPLKInfo: %{public}@", "Starting ZPLK failed");
            return fail(autoUnlockCode::linkFailed, "Starting ZPLK failed");
        }
        tracePoint(keyTrace::linkUp);
        auto_unlock_log.notice("ZPLK network up with info %@", context_->monitor->zplkInfo());
        auto_unlock_log.notice("Automation: ZPLK started %0.2f", context_->now().secondsSince(zplkStart_));
    });
    activateWiFiRequest();
}

void SDAutoUnlockKeySession::setUnlockAllowed(bool allowed, int errorRequestingUnlock) {
    hop([=, this] {
        unlockAllowed_ = allowed;
        errorRequestingUnlock_ = errorRequestingUnlock;
        createAuthTokenIfReady();
    });
}

void SDAutoUnlockKeySession::createAuthTokenIfReady() {
    using namespace autoUnlockCode;
    const bool userRequestRequired = attemptType_ == AttemptType::authorization;
    if (canceled() || tokenSent_ || (userRequestRequired && !unlockAllowed_)) return;
    if (userRequestRequired && !*unlockAllowed_) {
        return sendSessionAuthToken(errorRequestingUnlock_ != 0
                                        ? autoUnlockError(authorizationNotPosted, "Error posting authorization request")
                                        : autoUnlockError(authorizationDenied, "User denied authorization request"));
    }
    if (wifiRequestStartedHandler_) sendSessionAuthToken(createAuthToken());
}

Result<Bytes> SDAutoUnlockKeySession::createAuthToken() {
    if (const Error error = refusal()) return error;
    auto token = vkxSession_ ? vkxSession_->stepSessionWithData(*exchangeResponse_) : std::nullopt;
    if (!token) return autoUnlockError(autoUnlockCode::keyStoreFailed, "Creating auth token failed");
    auto rangingKey = vkxSession_->generateSessionToken();
    if (!rangingKey) return autoUnlockError(autoUnlockCode::keyStoreFailed, "Failed to generate ranging session token");

    wifiRequest_->setRangingPeer(rangingPeer(std::move(*rangingKey)));
    auto_unlock_log.debug("Sending auth token %{public}@", Value(*token));
    return std::move(*token);
}

// An error ends the session too.
void SDAutoUnlockKeySession::sendSessionAuthToken(const Result<Bytes>& token) {
    if (!token) auto_unlock_log.error("%{public}@", token.error().text);
    auto_unlock_log.notice("Sending SDUnlockSessionAuthToken");
    SDUnlockSessionAuthToken message;
    message.version = 1;
    putStep(token, message.authToken, message.errorCode);
    tokenSent_ = true;
    sendToLock(message, SDAutoUnlockMessageTypeSessionAuthToken, [this](const Error& error) {
        if (error) return fail(autoUnlockCode::requestFailed, "Exchange request failed");
        wifiRequestStartedHandler_(true);
    });
    tracePoint(keyTrace::tokenSent);
    if (!token) return notifyDelegateWithError(token.error());
    restartResponseTimer(SDAutoUnlockAuthSessionSendTimeout);
}

// The end

void SDAutoUnlockKeySession::handleUnlockConfirmation(const Bytes& payload) {
    auto_unlock_log.notice("Received SDUnlockSessionConfirmation");
    if (shouldAlertOnNotify_) return;
    const auto confirmation = proto::decodeOrEmpty<SDUnlockSessionConfirmation>(payload);
    if (!confirmation.success) {
        auto_unlock_log.notice("Confirmation failed");
        return fail(autoUnlockCode::keyStoreFailed, "Confirmation failed");
    }
    // A recorded opening and its confirmation are both genuine. Only the token makes a session fresh.
    if (!tokenSent_) return auto_unlock_log.error("Ignoring a confirmation of success before the auth token");
    if (confirmation.supportsACK) sendConfirmationACK();
    auto_unlock_log.notice("Session confirmed %{public}@", flagText(vkxSession_ && vkxSession_->confirmSession()));
    if (!confirmation.supportsACK) notifyDelegateWithError();
}

void SDAutoUnlockKeySession::sendConfirmationACK() {
    auto_unlock_log.notice("Sending SDAutoUnlockSessionConfirmationACK");
    SDAutoUnlockSessionConfirmationACK acknowledgement;
    acknowledgement.version = 1;
    acknowledgement.success = true;
    shouldAlertOnNotify_ = true;
    restartResponseTimer(SDAutoUnlockConfirmationTimeout);
    sendToLock(acknowledgement, SDAutoUnlockMessageTypeSessionConfirmationACK,
               [this](const Error& error) { notifyDelegateWithError(error); });
}

Error SDAutoUnlockKeySession::willEnd(Error error) {
    auto_unlock_log.notice("Auth key session notifying delegate with error: %@", error);
    if (shouldAlertOnNotify_) alertOfUnlock();
    if (type_ == Type::watchProxied) sendProxyCompleteMessage();
    return error;
}

void SDAutoUnlockKeySession::alertOfUnlock() {
    auto_unlock_log.notice("Alerting on notify");
    if (attemptType_ == AttemptType::authorization)
        return auto_unlock_log.notice("Authorization allowed by request, not showing alert");
    context_->notificationsManager->showUnlockedByDeviceNotificationWithDeviceID(deviceID_);
}

void SDAutoUnlockKeySession::invalidate() {
    SDAutoUnlockAuthSession::invalidate();
    if (attemptType_ == AttemptType::authorization && !unlockAllowed_) {
        auto_unlock_log.notice("Removing authorization request");
        context_->notificationsManager->removeAuthorizationRequestNotification();
    }
    assertionTimer_.cancel();
    releaseIdleSleepAssertion();
    if (loggedStart_) logAutoUnlockEvent(SDAutoUnlockJoulebookStateEnd);
}

// Sending

void SDAutoUnlockKeySession::sendToLock(const proto::Record& message, SDAutoUnlockMessageType type,
                                        Completion completion) {
    if (type_ == Type::watchProxied)
        sendToPairedDevice(SDAutoUnlockMessageTypeProxyMessage, wrapPayload(message, type), std::move(completion));
    else
        sendOverBLE(wrapPayload(message, type), std::move(completion));
}

SDAutoUnlockKeySession::Completion SDAutoUnlockKeySession::failingWith(std::string text) {
    return [this, text](const Error& error) {
        if (!error) return;
        auto_unlock_log.error("Error sending request %@", error);
        fail(autoUnlockCode::requestFailed, text);
    };
}

// Power

void SDAutoUnlockKeySession::declareSystemActivityAssertion() {
    if (powerAssertion_) return auto_unlock_log.notice("Grabbing assertion we already have");
    powerAssertion_ = ::declareSystemActivityAssertion("AutoUnlock-Key", "key session");
    auto_unlock_log.notice("Restarting assertion timer");
    assertionTimer_.arm(SDAutoUnlockKeySessionAssertionTimeout);
}

void SDAutoUnlockKeySession::handleAssertionTimerFired() {
    auto_unlock_log.notice("Assertion timer fired");
    releaseIdleSleepAssertion();
}

void SDAutoUnlockKeySession::releaseIdleSleepAssertion() {
    if (std::exchange(powerAssertion_, nullptr)) auto_unlock_log.notice("Releasing key power assertion");
}

void SDAutoUnlockKeySession::logAutoUnlockEvent(std::string_view state) const {
    logAutoUnlockPowerEvent(JoulebookEventType::attempt, state,
                            bleDevice_ ? std::optional(bleDevice_->identifier) : std::nullopt);
}
