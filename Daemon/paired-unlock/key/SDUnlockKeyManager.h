#pragma once

#include "Daemon/paired-unlock/key/KeySetup.h"
#include "Daemon/paired-unlock/key/KeyTransfer.h"
#include "Daemon/paired-unlock/key/RemoteUnlock.h"
#include "Daemon/paired-unlock/key/StashRequest.h"
#include "Daemon/paired-unlock/key/StateRequest.h"

// The phone's end of paired unlock: it hands each message and event to the exchange that it belongs to, and follows the
// pairing registry. Unlocking is on while it holds the long-term keys and the escrow secret of the active watch.
class SDUnlockKeyManager final : public SDUnlockSessionManager {
public:
    static std::shared_ptr<SDUnlockKeyManager> sharedKeyManager();
    SDUnlockKeyManager();
    void published();

    bool unlockEnabled() override;
    void unlockStateForDevice(SFUnlockProtocol::StateReply reply) override;
    void establishStashBagWithCompletionHandler(SFUnlockProtocol::FlagReply reply) override;
    std::vector<std::string> generateDebugInfo() override;

private:
    void didReceiveProtoData(ByteView data, std::uint16_t type) override;
    void qdnControllerNearbyStateChanged() override;
    void handleRemoteLockStateChanged(ByteView data);
    void syncUnlockEnabled(bool enabledOnWatch);
    bool isKnownToBeDisabled();

    void addObservers() override;
    void keyBagLockStateChange();
    void handleUILockStateChange();

    void checkDevicePairingState();
    void devicesDidUnpair(const Notification& notification);
    void devicesDidFailToPair(const Notification& notification) override;
    void pairingEnded(const Notification& notification, std::string_view lineWithoutDevice);
    void handleActiveDeviceUpdated();

    SessionIDs sessionIDs() const override;
    void resetAndClearState() override { unlock_.resetAndClearState(); }
    bool deleteEnabledState() override;
    static void disableUnlockPairingForSecurityManager(const SDUnlockSecurityManager& manager);

    KeyTransfer transfer_{*this};
    RemoteUnlock unlock_{*this};
    KeySetup setup_{*this, unlock_};
    StashRequest stash_{*this};
    StateRequest state_;
};
