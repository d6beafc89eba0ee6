#include "Daemon/setup-agents/remote/NearRemotes.h"

#include <algorithm>

#include "Daemon/nearby/SDNearbyAgent.h"
#include "Daemon/setup-agents/remote/AutoFillLog.h"
#include "vuvidir/SFRemoteAutoFillSession.h"

NearRemotes::NearRemotes(std::shared_ptr<Queue> queue) {
    autoFillLog.info("Proximity discovery start");
    proximityDiscovery_.dispatchQueue = std::move(queue);
    proximityDiscovery_.changeFlags = SFDeviceChangeData | SFDeviceChangeSignal | SFDeviceChangeAttributes;
    proximityDiscovery_.purpose = "AutoFill";
    proximityDiscovery_.setRssiThreshold(-60);
    proximityDiscovery_.deviceFoundHandler = [this](SFBLEDevice sighting) {
        logPrint(autoFillLog, logLevel::verbose, "Found proximity device: %@", sighting);
        proximityChanged(std::move(sighting));
    };
    proximityDiscovery_.deviceChangedHandler = [this](SFBLEDevice sighting, std::uint32_t) {
        proximityChanged(std::move(sighting));
    };
    proximityDiscovery_.deviceLostHandler = [this](const SFBLEDevice& sighting) {
        logPrint(autoFillLog, logLevel::verbose, "Lost proximity device: %@", sighting);
        proximityDevices_.erase(sighting.identifier);
    };
    proximityDiscovery_.activateWithCompletion([](const Error& error) {
        error ? autoFillLog.error("### Proximity discovery start failed: %@", error)
              : autoFillLog.info("Proximity discovery started");
    });
}

NearRemotes::~NearRemotes() { autoFillLog.info("Proximity discovery stop"); }

void NearRemotes::proximityChanged(SFBLEDevice sighting) {
    SFDevice device;
    device.updateWithBLEDevice(sighting);
    if (std::ranges::count(SFTVRemoteModels, device.model) == 0) return;
    if (!sighting.setupProximityEstimator())
        sighting.setSetupProximityEstimator(SFProximityEstimator::proximityEstimatorWithProximityInfo(
            SDNearbyAgent::sharedNearbyAgent()->bleProximityInfoForType("rafp", device)));
    if (const auto estimator = sighting.setupProximityEstimator()) estimator->updateWithSFBLEDevice(sighting);

    if (!sighting.triggered) {
        if (proximityDevices_.erase(device.identifier))
            autoFillLog.info("Proximity remote %@ exited at %d", device.identifier, sighting.rssiEstimate);
    } else if (proximityDevices_.insert_or_assign(device.identifier, sighting).second) {
        autoFillLog.info("Proximity remote %@ entered at %d", device.identifier, sighting.rssiEstimate);
    }
}
