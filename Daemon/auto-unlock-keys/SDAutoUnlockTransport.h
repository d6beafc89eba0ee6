#pragma once

#include <map>
#include <mutex>
#include <set>

#include "Daemon/auto-unlock-keys/AutoUnlockInterfaces.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockUtilities.h"
#include "Daemon/auto-unlock-keys/WatchBookkeeping.h"
#include "platform/qdn/QDNService.h"
#include "vuvidir/SFAutoUnlockDevice.h"

class SDAutoUnlockPipe;

inline constexpr std::string_view kSDApproveBluetoothIDsChanged = "ApproveBluetoothIDsChanged";  // in this program

// Carries the messages of auto-unlock between the user's devices, and describes those devices. For any queue of the
// daemon; it lives as long as that. Messages wait until there are both a primary client and the key-store manager.
class SDAutoUnlockTransport final : public AutoUnlockPeers,
                                    public std::enable_shared_from_this<SDAutoUnlockTransport>,
                                    private QDNServiceDelegate {
public:
    using Client = SDAutoUnlockTransportClient;
    using Records = std::vector<SFAutoUnlockDevice>;  // in the order of qdnDevices()
    enum class CloudPairing { optional, required };
    enum class Cached { no, yes };

    static constexpr std::string_view unlockTopic = "com.velmar.private.ferrix.kinvale.unlock";
    static constexpr std::string_view activityTopic = "com.velmar.private.ferrix.kinvale.activity";

    static std::shared_ptr<SDAutoUnlockTransport> sharedTransport();
    SDAutoUnlockTransport();
    ~SDAutoUnlockTransport() override;

    // Clients (SDAutoUnlockTransport.cpp). They are held weakly, and count from the moment of the call.
    void setPrimaryClient(std::weak_ptr<Client> client);
    void setKeys(std::weak_ptr<AutoUnlockKeys> keys) override;
    void addClient(std::weak_ptr<Client> client, const std::string& identifier);  // the text of its session's UUID
    void removeClientForIdentifier(const std::string& identifier);

    // Sending
    std::optional<std::string> sendPayload(const SDAutoUnlockOutgoingMessage& message,
                                           SendCompletion completion) override;
    // To the paired device. The completion comes once, on the client queue; with code 103 after the whole seconds.
    void sendPipePayload(const std::optional<Bytes>& payload, SDAutoUnlockMessageType type,
                         const std::optional<Uuid>& sessionID, double timeoutSeconds,
                         std::function<void(const Error&)> completion);

    // Lists (SDAutoUnlockTransportDevices.cpp). These wait for the transport queue: never ask from a send's completion.
    Records autoUnlockEligibleDevices() { return autoUnlockEligibleDevicesWithCloudPairing(CloudPairing::required); }
    Records autoUnlockEligibleDevicesWithCloudPairing(CloudPairing cloudPairing);
    Records enabledAutoUnlockDevices() { return enabledAutoUnlockDevicesUsingCache(Cached::no); }
    Records enabledAutoUnlockDevicesUsingCache(Cached cached);
    Records connectionCacheDevices();
    std::vector<std::string> devicesWithLTKs() override;
    void refreshAutoUnlockDeviceCache() override;
    std::set<Uuid> approveBluetoothIDs();
    void updateApproveBluetoothIDs();

    // Records
    std::optional<SFAutoUnlockDevice> autoUnlockDeviceForDeviceID(std::string_view deviceID);
    std::optional<SFAutoUnlockDevice> autoUnlockDeviceForBluetoothID(const Uuid& bluetoothID,
                                                                     Cached cached = Cached::no);
    std::optional<SFAutoUnlockDevice> autoUnlockDeviceForQDNDevice(const QDNDevice& device,
                                                                   CloudPairing cloudPairing = CloudPairing::required,
                                                                   Cached cached = Cached::no);
    static SFAutoUnlockDevice placeholderDevice();
    void clearAutoUnlockDeviceCache();

    // Looking up; AutoUnlockPeers has more
    std::vector<QDNDevice> qdnDevices() const override { return qdnService_.devices(); }
    std::optional<QDNDevice> qdnDeviceForBluetoothID(const Uuid& bluetoothID) const;
    std::vector<std::string> cachedQDNDeviceIDsForBluetoothID(const Uuid& bluetoothID) const override;
    std::vector<std::string> qdnVantorDeviceIDs() const;
    std::optional<Uuid> bluetoothIDForQDNID(std::string_view deviceID) const;
    std::vector<Uuid> bluetoothDeviceIdentifiers() const;
    std::optional<Uuid> proxyBluetoothDeviceIDForDeviceID(const std::string& watchID) const;
    std::optional<std::string> deviceNameForDeviceID(std::string_view deviceID) const;
    std::optional<std::string> modelIdentifierForDeviceID(std::string_view deviceID) const;
    SFAutoUnlockDeviceType deviceTypeForDeviceID(std::string_view deviceID) const;  // an unknown one: computer
    static SFAutoUnlockDeviceType deviceTypeForDevice(const QDNDevice& device);
    static std::string modelNameForDevice(const QDNDevice& device);
    static std::string nameForDevice(const QDNDevice& device);
    static bool watchVersionEligibleForDevice(const QDNDevice& device);
    bool deviceNearby() const;  // the paired one
    bool activityServiceHasWatch() const;
    bool localDeviceQDNRegistered() const;

    static bool showIDInName();
    static bool showOtherDevices();
    static bool disableEncryption();

    std::string state() const;
    void logDevices() const;
    void logBluetoothIDCache() const override;

    void resetCuffinExisted() override { watches.resetCuffinExisted(); }

    WatchBookkeeping watches;
    CloudPairRetries cloudPairRetries;

private:
    struct Send {
        Date date;
        SendCompletion completion;
    };

    void incomingUnhandledProtobuf(QDNService&, const Account&, const QDNProtobuf& protobuf, const std::string& fromID,
                                   const QDNMessageContext& context) override;
    void didSendWithSuccess(QDNService&, const Account&, const std::string& identifier, bool success,
                            const Error& error, const QDNMessageContext&) override;
    void hasBeenDeliveredWithContext(QDNService&, const Account&, const std::string& identifier,
                                     const QDNMessageContext&) override;
    void devicesChanged(QDNService&, const Devices&) override;
    void nearbyDevicesChanged(QDNService&, const Devices& nearby) override;

    void listenIfReady();
    void followDevices();
    void deliver(const QDNProtobuf& protobuf, const std::string& fromID, const QDNMessageContext& context);
    bool pairingRequestIsValidForDeviceID(const std::string& deviceID, const QDNMessageContext& context) const;
    std::optional<QDNDevice> destinationOf(const SDAutoUnlockOutgoingMessage& message) const;
    std::optional<Send> takeSend(const std::string& identifier, bool success);
    std::shared_ptr<Client> primaryClient() const;
    std::shared_ptr<AutoUnlockKeys> keys() const;
    std::shared_ptr<Client> clientFor(const std::string& identifier) const;
    void onClientQueue(std::function<void(SDAutoUnlockTransport&)> task);

    void updateBluetoothIDCache();
    SFAutoUnlockDevice buildRecord(const QDNDevice& device) const;
    Records onqueue_autoUnlockEligibleDevices(CloudPairing cloudPairing);
    Records onqueue_enabledAutoUnlockDevicesUsingCache(Cached cached);
    bool ltkExistsFor(const QDNDevice& device) const;
    static std::string descriptionOf(const Devices& devices);

    Program& program_;
    const AutoUnlockRole role_ = SDAutoUnlockLocalRole();
    const std::shared_ptr<Queue> transportQueue_, clientQueue_;
    const std::shared_ptr<SDAutoUnlockPipe> pipe_;

    mutable std::mutex mutex_;  // for all below it, and never held over a call
    std::weak_ptr<Client> primaryClient_;
    std::weak_ptr<AutoUnlockKeys> keys_;
    bool listening_ = false;
    std::map<std::string, std::weak_ptr<Client>> clientMap_;
    std::map<std::string, Send> sends_;
    std::map<std::string, std::string> sendIdentifierToSessionID_;  // of those that await a receipt
    std::map<std::string, SFAutoUnlockDevice> autoUnlockDeviceCache_;
    std::uint64_t deviceCacheClearings_ = 0;
    std::map<Uuid, std::vector<std::string>> cachedBluetoothIDToUniqueIDs_;
    std::optional<std::set<Uuid>> cachedApproveBluetoothIDs_;

    QDNService qdnService_{unlockTopic}, activityService_{activityTopic};
};
