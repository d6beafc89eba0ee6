#pragma once

#include "Daemon/nearby/Sightings.h"
#include "platform/queues/Timer.h"
#include "vuvidir/DiscoveryRequests.h"
#include "vuvidir/nearby/SFProximityEstimator.h"

// One client's discovery or scanner: picks its devices out of the shared scans, and tells it who is found, changed and
// lost. Its timer runs only while it has devices. Lives on the agent's queue; owned by the client's connection.
class DeviceSearch {
public:
    DeviceSearch(Sightings& sightings, SFScanSettings settings, std::shared_ptr<SFSightingListener> listener);

    void update(SFScanSettings settings);

private:
    struct Advertised {
        Dictionary fields;
        Instant time;
    };
    struct Tracked {
        std::map<bluetooth::Kind, Advertised> advertised;  // by the types through which it has fitted
        SFBLEDevice sighting;                              // the latest, with the fields of all of those
        Instant strongEnoughAt, signalToldAt;
        std::optional<SFDevice> snapshot;  // nothing until it is found

        Bytes hashes;  // those that `contact` answers
        std::string contact;
        std::uint64_t lookup = 0;  // numbers the one that is under way

        std::shared_ptr<SFProximityEstimator> estimator;
        std::uint32_t estimatedAction = 0;
        SFProximityEstimator bubble{{.rssi = -45}};
    };
    using Devices = std::map<Uuid, Tracked>;

    std::vector<bluetooth::Kind> types() const;
    bool fits(const SFBLEDevice& sighting) const;
    bool passesFilter(const Uuid& identifier) const;
    void followDevice();

    void sighted(SFBLEDevice sighting);
    void reportOnceContactIsKnown(Tracked& device);
    SFDevice snapshotOf(Tracked& device);
    std::uint32_t changesBetween(const SFDevice& before, const SFDevice& now) const;
    void report(Tracked& device);
    void loseThose(const std::function<bool(const Tracked&)>& isLost);

    Sightings& sightings_;
    SFScanSettings settings_;
    const std::shared_ptr<SFSightingListener> listener_;
    Devices devices_;
    std::uint64_t lastLookup_ = 0;
    Timer silenceTimer_;
    std::vector<Subscription> scans_;
    Subscription factChanges_;
    Lifetime lifetime_;
};
