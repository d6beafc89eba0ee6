#pragma once

#include "Daemon/auto-unlock-keys/AutoUnlockInterfaces.h"
#include "Daemon/auto-unlock/AutoUnlockObservers.h"
#include "Daemon/core/CoreRegistry.h"
#include "Daemon/status/Providers.h"

struct AttemptRequest;

// The hub of auto-unlock, for the computer that is unlocked, the watch that unlocks it and the watch's phone. It is
// only the front: the work is done by its parts (ManagerParts.h), on its queue. Its functions are for any queue and
// return at once, but for the state dump. It lives as long as the program.
class SDAutoUnlockSessionManager final : public Component,
                                         public AutoUnlockProvider,
                                         public AutoUnlockSessions,
                                         public UnlockAttemptProvider,
                                         public SDAutoUnlockTransportClient,
                                         public std::enable_shared_from_this<SDAutoUnlockSessionManager> {
public:
    struct Parts;

    static std::shared_ptr<SDAutoUnlockSessionManager> sharedManager();
    SDAutoUnlockSessionManager();
    ~SDAutoUnlockSessionManager() override;
    void published();

    void start();
    void onQueue(std::function<void(Parts&)> task);

    // The requests of clients
    void addObserver(const std::shared_ptr<Observer>& observer) override;
    void removeObserver(const std::shared_ptr<Observer>& observer) override { observers_.remove(observer); }
    void repairCloudPairing() override;
    void eligibleDevicesRequestFromBundleID(std::string bundleID, SFUnlockProtocol::DevicesReply reply) override;
    void enableAutoUnlockWithDevice(SFAutoUnlockDevice device, SecureBytes passcode) override;
    void cancelEnablingAutoUnlockForDevice(SFAutoUnlockDevice device) override;
    void cancelEnablingAllDevices() override;
    void disableAutoUnlockForDevice(SFAutoUnlockDevice device, SFUnlockProtocol::FlagReply reply) override;
    void attemptAutoUnlockForType(std::int64_t type) override;
    void attemptAutoUnlock(AttemptRequest request);
    void cancelAutoUnlock() override {}  // a running attempt goes on
    void autoUnlockStateWithCompletionHandler(SFUnlockProtocol::AutoUnlockStateReply reply) override;
    void authPromptInfoWithCompletionHandler(SFUnlockProtocol::PromptInfoReply reply) override;

    // For the rest of the daemon
    bool attemptInProgress() override;
    void sendDisableMessageToDeviceID(const std::string& deviceID,
                                      const std::optional<std::string>& pairingID) override;
    void sendWatchInfoIfNeeded(bool force) override;
    void clearAllKeysWithTokens() override;
    std::string state(StateLevel level) override;

private:
    void transportDidChangeDevices() override;
    void transportDidChangeNearbyState() override;
    void transportDidReceiveProxyTrigger() override;
    void didReceivePairingRequestWithSessionID(const Uuid& sessionID, const std::string& deviceID,
                                               const Bytes& requestData) override;
    void didReceiveProxyRequestWithSessionID(const Uuid& sessionID, const Bytes& requestData) override;
    void didReceiveDisableMessage(const Bytes& data, const std::string& deviceID) override;
    void didReceiveWatchInfo(const Bytes& data, SDAutoUnlockMessageType type) override;

    const std::shared_ptr<Queue> sessionManagerQueue_;
    AutoUnlockObservers observers_;
    std::unique_ptr<Parts> parts_;
};
