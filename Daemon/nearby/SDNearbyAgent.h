#pragma once

#include "Daemon/core/CoreRegistry.h"
#include "Daemon/nearby/KnownDevices.h"

class OwnAdvertisements;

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

    // Device sets
    std::set<Uuid> qdnBluetoothDeviceIDsForSharing() { return knownDevices.bluetoothIDs(); }
    std::set<Uuid> qdnBluetoothDeviceIDsForTelvanes() { return knownDevices.bluetoothIDs("Telvane"); }
    void qdnAddCachedQDNIdentifier(std::string qdnIdentifier, const SFDevice& device);

    // Component
    void activate(const std::shared_ptr<Queue>& queue) override;
    void invalidate() override;
    std::string state(StateLevel level) override;

    // For the requests of clients, which run on its queue and only once it is active.
    OwnAdvertisements& advertisements();

    KnownDevices knownDevices;

private:
    struct Parts;

    void onQueue(std::function<void(Parts&)> task);
    Parts& parts();

    std::mutex mutex_;
    std::shared_ptr<Queue> queue_;  // from the activation on
    std::vector<Task> waiting_;

    std::unique_ptr<Parts> parts_;  // on that queue, while it is active
};
