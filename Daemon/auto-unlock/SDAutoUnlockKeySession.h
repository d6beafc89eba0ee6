#pragma once

#include "Daemon/auto-unlock/SDAutoUnlockAuthSession.h"
#include "platform/values/Result.h"

class SystemActivityAssertion;
struct WatchCaches;

// The other side of an attempt. A watch answers the lock's opening (301) with its first step, its answer (8) with the
// token (9), lets itself be measured, and acknowledges the confirmation (10, 11). A phone may stand in between and
// relay. The two roles of the relay are in KeySessionRelay.cpp.
class SDAutoUnlockKeySession final : public SDAutoUnlockAuthSession {
public:
    enum class Type { undecided, direct, phoneProxy, watchProxied };

    struct Lock {
        SFBLEDevice bleDevice;
        bool useEncryption = false, useVKXToken = false;
        bool wifiEnabled = false;  // of this device, as last heard
        std::shared_ptr<WatchCaches> watchCaches;
    };

    SDAutoUnlockKeySession(const Basics& basics, Lock lock);
    SDAutoUnlockKeySession(const Basics& basics, Bytes proxyRequestData);  // the lock's opening, from the phone
    ~SDAutoUnlockKeySession() override;

    const std::optional<SFBLEDevice>& bleDevice() const { return bleDevice_; }
    void deviceDisconnected(const SFBLEDevice& device);
    void keyStateChanged();  // a watch that may no longer unlock is no longer measured
    void invalidate() override;

    // The key's first step, or why there is none: in its 301, or for a lock of the old protocol as a message of its
    // own.
    void sendZPLKInfoWithKeyData(const Result<Bytes>& keyData);
    void sendKeyExchangeRequestWithData(const Result<Bytes>& keyData);
    // The user's answer, where the lock has asked for a prompt.
    void setUnlockAllowed(bool allowed, int errorRequestingUnlock);

private:
    void onqueue_start() override;
    void handleMessage(const SDAutoUnlockSessionWrapper& wrapper) override;
    void handlePayload(const Bytes& payload, std::uint16_t type, const std::string& senderID) override;
    Error willEnd(Error error) override;

    void handleDefaultMessage(const SDAutoUnlockSessionWrapper& wrapper);
    void handleOpening(const SDAutoUnlockSessionWrapper& wrapper);
    bool takeSenderID(const SDAutoUnlockSessionWrapper& wrapper);
    bool handleZPLKInfo(const Bytes& payload);
    void updateVKXSession();
    Result<Bytes> beginVKXSession();
    Error refusal() const;
    void handleSessionKeyExchangeResponse(const Bytes& payload);
    void createWiFiRequest();
    void createAuthTokenIfReady();
    Result<Bytes> createAuthToken();
    void sendSessionAuthToken(const Result<Bytes>& token);
    void handleUnlockConfirmation(const Bytes& payload);
    void sendConfirmationACK();
    void alertOfUnlock();
    void sendToLock(const proto::Record& message, SDAutoUnlockMessageType type, Completion completion);
    Completion failingWith(std::string text);

    void declareSystemActivityAssertion();
    void handleAssertionTimerFired();
    void releaseIdleSleepAssertion();
    void logAutoUnlockEvent(std::string_view state) const;

    // KeySessionRelay.cpp
    void handleInitialProxyMessageFromLock(SDAutoUnlockSessionWrapper wrapper);
    void sendCachedKeyExchangeRequestWithWrapper(SDAutoUnlockSessionWrapper wrapper);
    void handleProxyMessageFromLock(const SDAutoUnlockSessionWrapper& wrapper);
    void handleProxyMessageFromPairedDevice(const Bytes& data);
    void sendToKey(SDAutoUnlockMessageType type, const SDAutoUnlockSessionWrapper& wrapper);
    void sendToPairedDevice(SDAutoUnlockMessageType type, const SDAutoUnlockSessionWrapper& wrapper,
                            Completion completion);
    void sendProxyCompleteMessage();

    Type type_;
    const bool wifiEnabled_ = false;
    const std::shared_ptr<WatchCaches> watchCaches_;
    const Bytes proxyRequestData_;

    std::optional<Bytes> exchangeResponse_;  // the lock's step, kept until the link is ours
    std::optional<bool> unlockAllowed_;
    int errorRequestingUnlock_ = 0;
    bool tokenSent_ = false, shouldAlertOnNotify_ = false, loggedStart_ = false;
    Date zplkStart_;

    std::unique_ptr<SystemActivityAssertion> powerAssertion_;
    Timer assertionTimer_;
};

inline constexpr Duration SDAutoUnlockAuthSessionSendTimeout = 15s;  // for each step

namespace keyTrace {
enum : std::uint32_t {
    opened = 0x0108,
    linkInfoSent = 0x010C,
    requestSent = 0x0110,
    responseReceived = 0x0114,
    tokenSent = 0x0118,
    linkUp = 0x0120,
    rangingEnded = 0x012C,
    relayingFromLock = 0x0130,
    sentToWatch = 0x0134,
    relayingFromWatch = 0x0138,
    sentToLock = 0x013C,
};
}
