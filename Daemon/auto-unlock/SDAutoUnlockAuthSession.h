#pragma once

#include "Daemon/auto-unlock/SDAutoUnlockPairingSession.h"
#include "Daemon/auto-unlock/UnlockFrame.h"
#include "platform/crypto/SecureBytes.h"

class SDAutoUnlockWiFiRequest;
struct SDAutoUnlockRangingPeer;

inline constexpr std::uint32_t SDAutoUnlockAuthSessionZPLKVersion = 3, SDAutoUnlockAuthSessionLegacyVersion = 1;

// What the two sides of an attempt share: envelopes over BLE, plain or encrypted, the exchange of link information,
// and the request for the peer-to-peer link.
class SDAutoUnlockAuthSession : public SDAutoUnlockPairingSession {
public:
    bool isPeer(const SFBLEDevice& device) const { return bleDevice_ && bleDevice_->identifier == device.identifier; }
    bool accepts(const UnlockFrame& frame) const;
    void handleMessageWithWrapper(SDAutoUnlockSessionWrapper wrapper);

    void invalidate() override;

protected:
    using Completion = std::function<void(const Error&)>;

    struct Peer {
        std::string deviceID;
        std::optional<SFBLEDevice> bleDevice;
        bool useEncryption = false, useVKXToken = false;
    };

    SDAutoUnlockAuthSession(const Basics& basics, std::string_view className, Peer peer);

    virtual void handleMessage(const SDAutoUnlockSessionWrapper& wrapper) = 0;

    SDAutoUnlockSessionWrapper wrapPayload(const proto::Record& message, SDAutoUnlockMessageType type) const;
    // The completion comes on the session's queue. When the envelope cannot be encrypted the session ends instead.
    void sendOverBLE(const SDAutoUnlockSessionWrapper& plain, Completion completion);

    std::optional<Bytes> zplkInfoData();                // this device's, as it is now
    std::optional<SDAutoUnlockZPLKInfo> openingInfo();  // what a lock says first; without it the session has ended
    bool takeRemoteZPLKInfo(const SDAutoUnlockZPLKInfo& info);  // false: it has no usable address
    bool hasRemoteZPLKInfo() const { return remoteZPLKInfo_.has_value(); }

    // These two need the peer's link information. The caller sets the request's handlers, and then activates it.
    SDAutoUnlockWiFiRequest& makeWiFiRequest(Task linkIsOurs);
    SDAutoUnlockRangingPeer rangingPeer(SecureBytes sessionRangingKey) const;
    void activateWiFiRequest();
    void invalidateWiFiRequest();

    const std::optional<SFBLEDevice> bleDevice_;
    const bool useEncryption_;
    bool useVKXToken_;
    bool legacyProtocol_ = false;  // it ranges with the stored key, not with the attempt's own
    AttemptType attemptType_ = AttemptType::unlock;
    std::shared_ptr<SDAutoUnlockWiFiRequest> wifiRequest_;
    std::function<void(bool start)> wifiRequestStartedHandler_;  // once the link is ours

private:
    std::optional<Dictionary> localZPLKInfo_, remoteZPLKInfo_;
};
