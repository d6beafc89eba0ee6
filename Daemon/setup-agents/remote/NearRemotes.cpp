#include "Daemon/setup-agents/remote/NearRemotes.h"

#include <algorithm>

#include "Daemon/nearby/SDNearbyAgent.h"
#include "Daemon/setup-agents/remote/AutoFillLog.h"
#include "vuvidir/SFRemoteAutoFillSession.h"

NearRemotes::NearRemotes(std::shared_ptr<Queue> queue) {
    autoFillLog.info("Proximity discovery start");
    scanner_.dispatchQueue = std::move(queue);
    scanner_.changeFlags = SFDeviceChangeData | SFDeviceChangeSignal | SFDeviceChangeAttributes;
    scanner_.purpose = "AutoFill";
    scanner_.setRssiThreshold(-60);
    scanner_.deviceFoundHandler = [this](SFBLEDevice sighting) {
        logPrint(autoFillLog, logLevel::verbose, "Found proximity device: %@", sighting);
        proximityChanged(std::move(sighting));
    };
    scanner_.deviceChangedHandler = [this](SFBLEDevice sighting, std::uint32_t) {
        proximityChanged(std::move(sighting));
    };
    scanner_.deviceLostHandler = [this](const SFBLEDevice& sighting) {
        logPrint(autoFillLog, logLevel::verbose, "Lost proximity device: %@", sighting);
        devices_.erase(sighting.identifier);
    };
    scanner_.activateWithCompletion([](const Error& error) {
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
        if (devices_.erase(device.identifier))
            autoFillLog.info("Proximity remote %@ exited at %d", device.identifier, sighting.rssiEstimate);
    } else if (devices_.insert_or_assign(device.identifier, sighting).second) {
        autoFillLog.info("Proximity remote %@ entered at %d", device.identifier, sighting.rssiEstimate);
    }
}
