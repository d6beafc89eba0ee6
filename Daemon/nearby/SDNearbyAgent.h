#pragma once

#include "Daemon/core/CoreRegistry.h"
#include "Daemon/nearby/KnownDevices.h"
#include "Daemon/nearby/ProximityTable.h"

class OwnAdvertisements;
class SFBLEPipe;
struct Sightings;
namespace nearby {
class Sessions;
}

// Owns all that conveyd advertises, scans for and connects to. It is only the front: the work is done by its parts,
// which live on the queue that the client service gives it. Its functions are for any queue and return at once; those
// without an answer wait, in order, until it is active. It lives as long as the program.
class SDNearbyAgent final : public Component, public std::enable_shared_from_this<SDNearbyAgent> {
public:
    static std::shared_ptr<SDNearbyAgent> sharedNearbyAgent();

    SDNearbyAgent();
    ~SDNearbyAgent() override;

    // Unlocking
    void setAutoUnlockActive(bool active);                                  // meanwhile no nearby info is advertised
    void unlockUpdateAdvertising(std::uint32_t flags, std::uint32_t mask);  // see UnlockAdvertising

    // Unlock connections; LinkNotifications.h has what comes back. A completion runs once, on the agent's queue and
    // never inside the call: without an error when the peer's agent has the whole frame, else with
    // kSFStatusNoConnection or kSFStatusTooLarge. The side that was called needs no start.
    using SendCompletion = std::function<void(const Error&)>;
    void startUnlockBLEConnectionWithDevice(const SFBLEDevice& device, bool encrypted);
    void stopUnlockBLEConnectionWithDevice(const SFBLEDevice& device);
    void sendUnlockData(Bytes data, const SFBLEDevice& device, SendCompletion completion);
    void sendUnlockDataDirect(Bytes data, const SFBLEDevice& device, SendCompletion completion);  // on its queue

    std::shared_ptr<SFBLEPipe> sharedNearbyPipe();  // also before it is active, and while nothing is paired

    // The proximity table. A threshold is in dBm; where there is no entry it is 0, which no signal reaches.
    enum class ProximityType { pairing = 1, repair = 3, status = 4 };
    int bleProximityRSSIThreshold(std::string_view key);
    int bleProximityRSSIThresholdForType(ProximityType type, const SFDevice& device);
    std::optional<SFProximityInfo> bleProximityInfoForType(std::string_view key, const SFDevice& device);
    std::shared_ptr<SFProximityEstimator> bleProximityEstimatorForActionType(std::uint32_t actionType,
                                                                             const SFDevice& device);

    // Device sets
    std::set<Uuid> qdnBluetoothDeviceIDsForSharing() { return knownDevices.bluetoothIDs(); }
    std::set<Uuid> qdnBluetoothDeviceIDsForTelvanes() { return knownDevices.bluetoothIDs("Telvane"); }
    void qdnAddCachedQDNIdentifier(std::string qdnIdentifier, const SFDevice& device);

    // Component
    void activate(const std::shared_ptr<Queue>& queue) override;
    void prefsChanged() override;
    void invalidate() override;
    std::string state(StateLevel level) override;

    // For the requests of clients, which run on its queue and only once it is active.
    OwnAdvertisements& advertisements();
    std::shared_ptr<nearby::Sessions> sessions();
    Sightings& sightings();

    KnownDevices knownDevices;

private:
    struct Parts;

    void onQueue(std::function<void(Parts&)> task);
    Parts& parts();
    void tellPipeOfPairings();

    ProximityTable proximity_;

    std::mutex mutex_;
    std::shared_ptr<Queue> queue_;  // from the activation on
    std::vector<Task> waiting_;
    std::shared_ptr<SFBLEPipe> pipe_;  // once it was asked for

    std::unique_ptr<Parts> parts_;  // on that queue, while it is active
};
