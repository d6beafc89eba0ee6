#pragma once

#include "Daemon/paired-unlock/lock/Enabling.h"
#include "Daemon/paired-unlock/lock/StashResponder.h"
#include "Daemon/paired-unlock/lock/UnlockResponder.h"

// The end of paired unlock that is unlocked: it hands each message to the exchange that it belongs to, and tells the
// phone how things stand. Unlocking is on while the key store has an escrow record for the long-term keys. This class
// alone is never worn, and so refuses every unlock: a watch has a WatchLockManager.
class SDUnlockLockManager : public SDUnlockSessionManager {
public:
    static std::shared_ptr<SDUnlockLockManager> sharedLockManager();
    explicit SDUnlockLockManager(std::unique_ptr<Wrist> wrist = std::make_unique<Wrist>());
    void published();

    void enableUnlockWithDevice(std::string_view device, SecureBytes passcode, SFUnlockProtocol::FlagReply reply);
    void disableUnlockWithDevice(const SFUnlockProtocol::FlagReply& reply) override;
    bool unlockEnabled() override;
    std::vector<std::string> generateDebugInfo() override;

protected:
    void keyBagLockStateChange();
    void pairingEnded();  // the one of the security manager
    void resetAndClearState() override { unlock_.reset(); }
    void resetAll();

private:
    void didReceiveProtoData(ByteView data, std::uint16_t type) override;
    void qdnControllerSpaceDidBecomeAvailable() override;
    void handleStartLTK();
    void handleSessionKeyExchangeRequest(ByteView data);
    void handleSessionAuthToken(ByteView data);
    void handleUnlockStateRequest(ByteView data);

    Presence escrowRecordPresence();
    void checkKeyBagState();
    bool localDeviceLocked() const;
    void sendDeviceLockStateChanged(bool unlocked);

    void devicesDidFailToPair(const Notification&) override;
    SessionIDs sessionIDs() const override;
    bool deleteEnabledState() override;

    const std::unique_ptr<Wrist> wrist_;
    bool sentLockedState_ = false;  // for the locking that is under way
    LockKeyTransfer transfer_{*this};
    Enabling enabling_{*this, transfer_};
    UnlockResponder unlock_{*this, *wrist_};
    StashResponder stash_{*this};
};
