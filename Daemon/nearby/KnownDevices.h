#pragma once

#include <map>
#include <set>

#include "platform/bluetooth/PairedThings.h"
#include "platform/qdn/Roster.h"
#include "vuvidir/nearby/SFDevice.h"

// What this device knows of a peer by its Bluetooth identifier alone: its own and paired devices, its paired things,
// and the QDN identifiers that it was told. For any queue; the answers follow each change of devices or account at
// once.
class KnownDevices {
public:
    explicit KnownDevices(const Device& device);

    std::optional<ether::KnownPeer> ownOrPaired(const Uuid& identifier);
    std::optional<ether::KnownPeer> activePairedDevice();
    std::vector<ether::KnownPeer> all() { return roster_.peers(); }
    bool isPairedThing(const Uuid& identifier);

    // The sighting with all that is known of its sender, but for the contact. A paired thing counts as paired.
    SFDevice describe(const SFBLEDevice& sighting);

    std::set<Uuid> bluetoothIDs(std::string_view modelPrefix = {});  // of those that QDN has one for
    void addCachedQDNIdentifier(std::string qdnIdentifier, const Uuid& identifier);

    // Posts the QDN notifications on the queue, after `changed`, which also hears of who is near and of paired things.
    void watch(const std::shared_ptr<Queue>& queue, const void* poster, Task changed);
    void stopWatching() { watches_.clear(); }
    std::string state();

private:
    struct CachedIdentifier {
        std::string qdnIdentifier;
        Instant added;
    };

    std::optional<bluetooth::PairedThing> pairedThing(const Uuid& identifier);
    std::vector<QDNDevice> devicesWithoutReach();
    void look(const void* poster, const Task& changed);

    const Device& device_;
    qdn::Roster roster_;

    std::mutex mutex_;
    std::map<Uuid, CachedIdentifier> cachedIdentifiers_;
    std::optional<std::vector<bluetooth::PairedThing>> things_;  // read when first asked for

    // On the watching queue
    std::optional<QDNAccount> announcedAccount_;
    std::vector<QDNDevice> announcedDevices_;
    std::vector<Subscription> watches_;
};

inline constexpr std::string_view SDNotificationNameQDNAccountsChanged = "SDNotificationNameQDNAccountsChanged";
inline constexpr std::string_view SDNotificationNameQDNDevicesChanged = "SDNotificationNameQDNDevicesChanged";
