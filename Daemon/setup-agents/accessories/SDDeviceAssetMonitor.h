#pragma once

#include <map>

#include "Daemon/core/CoreRegistry.h"
#include "platform/bluetooth/BrambleBluetoothClient.h"
#include "vuvidir/SFDeviceAssetManager.h"

class PairedRegistryDevice;

// One request for a product's pictures.
struct SDDeviceAssetTask {
    enum class State { outstanding, completedMatch, completedFallback };

    State state = State::outstanding;  // also after a failure
    Date date;
    SFDeviceAssetQuery query;

    std::string description() const;
};

// From the first unlock on, has the pictures of this phone, its watches and its headphones fetched ahead of time, and
// removed with the last device that needs them. Lives on the main queue.
class SDDeviceAssetMonitor final : public Component {
public:
    static std::shared_ptr<SDDeviceAssetMonitor> sharedAssetMonitor();

    void activate(const std::shared_ptr<Queue>&) override;
    std::string state(StateLevel level) override;

private:
    void activateIfReady();
    void getAssetForSelfIfAppropriate();
    void setUpWatchesMonitor();
    void watchPaired(const PairedRegistryDevice& watch);
    void watchUnpaired(const PairedRegistryDevice& watch);
    void setUpBluetoothDeviceMonitor();
    void bluetoothDevicePaired(const BrambleBluetoothDevice& device);
    void bluetoothDeviceUnpaired(const BrambleBluetoothDevice& device);
    void downloadAssetsForQuery(const SFDeviceAssetQuery& query);
    // `neededBy`: another device with the same query, if there is one.
    void cleanUpAssets(const SFDeviceAssetQuery& query, const std::string& removed,
                       const std::optional<std::string>& neededBy) const;

    const std::shared_ptr<Queue> queue_ = SFMainQueue();
    const SFDeviceAssetManager deviceAssetManager_{queue_};
    bool activated_ = false;
    std::vector<SDDeviceAssetTask> tasks_;
    std::map<Uuid, SFDeviceAssetQuery> bluetoothDevices_;  // the headphones among them
    BrambleBluetoothClient bluetoothClient_{queue_};
    std::vector<Subscription> observers_;
    Lifetime lifetime_;
};
