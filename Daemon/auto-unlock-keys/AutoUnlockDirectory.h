#pragma once

#include <map>
#include <mutex>
#include <set>

#include "Daemon/auto-unlock-keys/SDAutoUnlockUtilities.h"
#include "Daemon/auto-unlock-keys/WatchBookkeeping.h"
#include "platform/qdn/QDNDevice.h"
#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"
#include "vuvidir/SFAutoUnlockDevice.h"

class SDAutoUnlockTransport;
class SDAutoUnlockVKXManager;

inline constexpr std::string_view kSDApproveBluetoothIDsChanged = "ApproveBluetoothIDsChanged";  // in this program

// Describes the user's devices to the rest of auto-unlock: what each can do, and whether it is enabled. It asks
// transport and keys, and neither knows of it, so it may be asked on any queue of the daemon and in any callback. Lists
// are made one at a time, on a queue of its own. It lives as long as the daemon.
class AutoUnlockDirectory : public std::enable_shared_from_this<AutoUnlockDirectory> {
public:
    using Records = std::vector<SFAutoUnlockDevice>;  // in the order in which the transport has the devices
    enum class CloudPairing { optional, required };
    enum class Cached { no, yes };

    static std::shared_ptr<AutoUnlockDirectory> sharedDirectory();
    AutoUnlockDirectory();
    void published();

    // Lists
    Records autoUnlockEligibleDevices() { return autoUnlockEligibleDevicesWithCloudPairing(CloudPairing::required); }
    Records autoUnlockEligibleDevicesWithCloudPairing(CloudPairing cloudPairing);
    Records enabledAutoUnlockDevices() { return enabledAutoUnlockDevicesUsingCache(Cached::no); }
    Records enabledAutoUnlockDevicesUsingCache(Cached cached);
    Records connectionCacheDevices();
    std::set<Uuid> approveBluetoothIDs();
    void updateApproveBluetoothIDs();

    // Records. The cached ones are made anew whenever the keys have changed.
    std::optional<SFAutoUnlockDevice> autoUnlockDeviceForDeviceID(std::string_view deviceID);
    std::optional<SFAutoUnlockDevice> autoUnlockDeviceForBluetoothID(const Uuid& bluetoothID,
                                                                     Cached cached = Cached::no);
    std::optional<SFAutoUnlockDevice> autoUnlockDeviceForQDNDevice(const QDNDevice& device,
                                                                   CloudPairing cloudPairing = CloudPairing::required,
                                                                   Cached cached = Cached::no);
    std::optional<Uuid> proxyBluetoothDeviceIDForDeviceID(const std::string& watchID) const;  // of the watch's phone
    static SFAutoUnlockDevice placeholderDevice();
    void refreshAutoUnlockDeviceCache();
    void clearAutoUnlockDeviceCache();

    static std::string modelNameForDevice(const QDNDevice& device);
    static std::string nameForDevice(const QDNDevice& device);
    static bool watchVersionEligibleForDevice(const QDNDevice& device);

    static bool showIDInName();
    static bool showOtherDevices();
    static bool disableEncryption();

    WatchBookkeeping watches;
    CloudPairRetries cloudPairRetries;

private:
    SFAutoUnlockDevice buildRecord(const QDNDevice& device) const;
    Records onqueue_autoUnlockEligibleDevices(CloudPairing cloudPairing);
    Records onqueue_enabledAutoUnlockDevicesUsingCache(Cached cached);

    const std::shared_ptr<SDAutoUnlockTransport> transport_;
    const std::shared_ptr<SDAutoUnlockVKXManager> keys_;
    const AutoUnlockRole role_ = SDAutoUnlockLocalRole();
    const std::shared_ptr<Queue> queue_;
    std::vector<Subscription> observers_;

    std::mutex mutex_;  // for all below it, and never held over a call
    std::map<std::string, SFAutoUnlockDevice> autoUnlockDeviceCache_;
    std::uint64_t deviceCacheClearings_ = 0;
    std::optional<std::set<Uuid>> cachedApproveBluetoothIDs_;
};
