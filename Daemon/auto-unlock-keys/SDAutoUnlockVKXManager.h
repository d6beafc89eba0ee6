#pragma once

#include <atomic>

#include "Daemon/auto-unlock-keys/KeyStoreSessions.h"
#include "Daemon/auto-unlock-keys/LTKExchange.h"
#include "Daemon/auto-unlock-keys/LongTermKeys.h"
#include "Daemon/auto-unlock-keys/MessageCipher.h"
#include "Daemon/auto-unlock-keys/PairingRecords.h"
#include "Daemon/auto-unlock-keys/UnlockSecrets.h"

// Posted inside the daemon, on whichever queue has made the change, when there may be another answer to what a device
// can do or whether it is enabled.
inline constexpr std::string_view SDAutoUnlockVKXManagerKeysChangedNotification =
    "SDAutoUnlockVKXManagerKeysChangedNotification";

// The one owner of auto-unlock's keys. They lie in its parts; here is what takes several of these: who unlocks whom,
// how a pairing ends, and what follows from a new key. For any queue of the daemon; it lives as long as that.
class SDAutoUnlockVKXManager final : public SDAutoUnlockTransportClient,
                                     public std::enable_shared_from_this<SDAutoUnlockVKXManager> {
    const std::shared_ptr<SDAutoUnlockTransport> transport_ = SDAutoUnlockTransport::sharedTransport();

public:
    using DeviceID = std::string;

    static std::shared_ptr<SDAutoUnlockVKXManager> sharedManager();
    SDAutoUnlockVKXManager();
    void published();

    void start();
    void handleKeyBagLockStateChanged();  // at each change
    void screenLockUnlocked();
    void consoleUserChanged();
    void handleManagementChanged();  // tells clients that list the watches, when it forbids or allows the feature
    bool viewSyncing() const;
    std::string state();

    // Who unlocks whom
    bool deviceEnabledAsKey(const DeviceID& deviceID);  // it can unlock this device
    bool localDeviceEnabledAsKey();                     // this device can unlock another
    bool deviceEnabledAsKeyForAnyDevice();
    bool deviceEnabledAsKeyForAnyQDNDevice();
    void updateDynamicStoreEnabled();

    bool disablePairingWithKeyDevice(const DeviceID& watchID);
    void disablePairingForAllKeyDevices();
    void deleteEscrowSecretForAllDevices();

    PairingRecords pairings{[this] { enabledDevicesMayHaveChanged(); }};  // of a lock; other devices keep none
    UnlockSecrets secrets{[this] { keysChanged(); }};
    LongTermKeys ltks{*transport_,
                      {.localLTKChanged = [this](LocalLTK::Outcome outcome) { localLTKChanged(outcome); },
                       .remoteLTKsMayHaveChanged = [this] { enabledDevicesMayHaveChanged(); }}};
    KeyStoreSessions sessions{ltks, secrets};
    MessageCipher cipher{*transport_, secrets};
    LTKExchange exchange{transport_, ltks};

private:
    void didReceivePayload(const Bytes& payload, std::uint16_t type, const DeviceID& deviceID) override;
    void transportDidChangeDevices() override;

    void addObservers();
    void velmarAccountSignedOut();
    void deviceFirstUnlocked();
    void updateRangingKeysIfNeccesary();
    void localLTKChanged(LocalLTK::Outcome outcome);
    void enabledDevicesMayHaveChanged();
    void keysChanged();
    bool escrowSecretExistsForAnyOf(const std::vector<DeviceID>& deviceIDs);
    std::shared_ptr<AutoUnlockSessions> sessionManager() const;

    Program& program_;
    const std::shared_ptr<SDStatusMonitor> monitor_;
    const AutoUnlockRole role_ = SDAutoUnlockLocalRole();
    const std::shared_ptr<Queue> dynamicStoreQueue_;
    std::atomic<bool> autoUnlockDisabledDueToManagement_ = false;
    std::vector<Subscription> observers_;
};
