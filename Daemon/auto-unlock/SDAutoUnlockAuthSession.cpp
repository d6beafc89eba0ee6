#include "Daemon/auto-unlock/SDAutoUnlockAuthSession.h"

#include "Daemon/auto-unlock-keys/SDAutoUnlockEncryptedEnvelope.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockVKXManager.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockWiFiRequest.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockZPLKInfo.h"
#include "Daemon/auto-unlock/Ranging.h"
#include "Daemon/nearby/SDNearbyAgent.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "vuvidir/Logs.h"

SDAutoUnlockAuthSession::SDAutoUnlockAuthSession(const Basics& basics, std::string_view className, Peer peer)
    : SDAutoUnlockPairingSession(basics, className, std::move(peer.deviceID)),
      bleDevice_(std::move(peer.bleDevice)),
      useEncryption_(peer.useEncryption),
      useVKXToken_(peer.useVKXToken) {}

bool SDAutoUnlockAuthSession::accepts(const UnlockFrame& frame) const {
    return frame.sessionID == sessionID && isPeer(frame.sender) &&
           (useEncryption_ ? frame.wasEncrypted : frame.isProtected());
}

void SDAutoUnlockAuthSession::handleMessageWithWrapper(SDAutoUnlockSessionWrapper wrapper) {
    hop([this, wrapper] { handleMessage(wrapper); });
}

void SDAutoUnlockAuthSession::invalidate() {
    SDAutoUnlockPairingSession::invalidate();
    invalidateWiFiRequest();
}

SDAutoUnlockSessionWrapper SDAutoUnlockAuthSession::wrapPayload(const proto::Record& message,
                                                                SDAutoUnlockMessageType type) const {
    return envelope::forBLE(type, sessionID, message.data());
}

void SDAutoUnlockAuthSession::sendOverBLE(const SDAutoUnlockSessionWrapper& plain, Completion completion) {
    const auto send = [&](const SDAutoUnlockSessionWrapper& wrapper) {
        context_->nearbyAgent->sendUnlockData(wrapper.data(), *bleDevice_, onSessionQueue(std::move(completion)));
    };
    if (!useEncryption_) {
        auto_unlock_log.notice("Using BLE encryption");
        return send(plain);
    }
    if (deviceID_.empty()) return auto_unlock_log.fault("Session missing device ID for encrypted send");

    auto_unlock_log.notice("Encryption start");
    if (const auto encrypted = envelope::encrypted(plain, deviceID_, *context_->keys)) {
        auto_unlock_log.notice("Using encryption with wrapper %{private}@", encrypted);
        return send(*encrypted);
    }
    auto_unlock_log.error("Error encrypting message (data: (null), authTag: (null), nonce: (null))");
    fail(autoUnlockCode::encryptionFailed, "Encryption failed");
}

std::optional<Bytes> SDAutoUnlockAuthSession::zplkInfoData() {
    localZPLKInfo_ = context_->monitor->zplkInfo();
    auto_unlock_log.notice("Using ZPLK info %@", localZPLKInfo_);
    return SDAutoUnlockZPLKInfoDataForDictionary(localZPLKInfo_);
}

std::optional<SDAutoUnlockZPLKInfo> SDAutoUnlockAuthSession::openingInfo() {
    SDAutoUnlockZPLKInfo info;
    info.zplkInfo = zplkInfoData();
    if (!info.zplkInfo.has()) {
        auto_unlock_log.error("Missing ZPLK Info");
        fail(autoUnlockCode::requestFailed, "ZPLK info retrieval failed");
        return std::nullopt;
    }
    auto_unlock_log.notice("Sending SDAutoUnlockZPLKInfo");
    info.version = SDAutoUnlockAuthSessionZPLKVersion;
    info.useToken = useVKXToken_;
    info.authPrompt = attemptType_ == AttemptType::authorization;
    return info;
}

bool SDAutoUnlockAuthSession::takeRemoteZPLKInfo(const SDAutoUnlockZPLKInfo& info) {
    const std::optional<Dictionary> linkInfo = SDAutoUnlockZPLKInfoDictionaryForData(info.zplkInfo.value());
    auto_unlock_log.notice("Received ZPLK Info %@", linkInfo);
    if (!linkInfo || !linkAddressIn(*linkInfo)) {
        auto_unlock_log.error("Deserializing ZPLK info failed %@", info);
        return false;
    }
    remoteZPLKInfo_ = linkInfo;
    return true;
}

SDAutoUnlockWiFiRequest& SDAutoUnlockAuthSession::makeWiFiRequest(Task linkIsOurs) {
    wifiRequest_ = std::make_shared<SDAutoUnlockWiFiRequest>();
    wifiRequest_->zplkInfo = remoteZPLKInfo_.value();
    if (!localZPLKInfo_) zplkInfoData();
    if (localZPLKInfo_) (*wifiRequest_->zplkInfo)[kZPLKOwnInfoKey] = *localZPLKInfo_;
    wifiRequest_->queueAvailableHandler =
        onSessionQueue([this, linkIsOurs](const SDAutoUnlockWiFiRequest::StartHandler& start) {
            wifiRequestStartedHandler_ = start;
            linkIsOurs();
        });
    wifiRequest_->setInvalidationHandler([] { auto_unlock_log.notice("WiFi request invalidated"); });
    return *wifiRequest_;
}

SDAutoUnlockRangingPeer SDAutoUnlockAuthSession::rangingPeer(SecureBytes sessionRangingKey) const {
    const Bytes address = linkAddressIn(remoteZPLKInfo_.value()).value();
    auto key =
        legacyProtocol_ ? context_->keys->secrets.rangingKeyForDeviceID(deviceID_) : std::move(sessionRangingKey);
    return {rangingPeerWithKey(address, std::move(key)), address};
}

void SDAutoUnlockAuthSession::activateWiFiRequest() {
    wifiRequest_->activateWithCompletion(
        [](const Error& error) { auto_unlock_log.error("Activation error: %@", error); });
}

void SDAutoUnlockAuthSession::invalidateWiFiRequest() {
    if (const auto request = std::exchange(wifiRequest_, nullptr)) {
        request->setInvalidationHandler(nullptr);
        // A start that the peer has never met would stay for 30 s, and be met by the peer's next attempt.
        if (wifiRequestStartedHandler_) wifiRequestStartedHandler_(false);
        request->invalidate();
    }
}
