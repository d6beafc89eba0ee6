#pragma once

#include "platform/bluetooth/Advertisement.h"
#include "platform/values/Value.h"

class SFProximityEstimator;

// A peer as the radio knows it at one moment: a sighting, the sender of a frame, or just an identifier to connect to.
// Only `identifier` and `paired` come from the neighbourhood; all that is advertised is the peer's own word.
struct SFBLEDevice {
    Uuid identifier;  // the Bluetooth identifier
    bluetooth::Kind advertisementType{};
    Dictionary advertisementFields;       // see AdvertisementFields.h
    int rssi = 0;                         // dBm; 0 without a sighting
    int smoothedRSSI = 0, rssiFloor = 0;  // the mean and the weakest of the last three
    int rssiEstimate = 0;                 // as the estimator has it
    bool triggered = false, insideBubble = false;
    bool paired = false;
    bool encrypted = false;  // the link over which a frame came

    // These stay in one program, and are the same in all reports of a device from found to lost.
    Instant foundTicks;
    std::shared_ptr<std::shared_ptr<SFProximityEstimator>> estimatorSlot;

    std::shared_ptr<SFProximityEstimator> setupProximityEstimator() const;
    void setSetupProximityEstimator(std::shared_ptr<SFProximityEstimator> estimator);

    Bytes bluetoothAddress() const;  // six bytes, or none
    std::optional<Uuid> counterpartIdentifier() const;
    std::string description() const;

    static void fields(auto& device, auto field) {
        field("identifier", device.identifier);
        field("type", device.advertisementType);
        field("fields", device.advertisementFields);
        field("rssi", device.rssi);
        field("smoothedRSSI", device.smoothedRSSI);
        field("rssiFloor", device.rssiFloor);
        field("rssiEstimate", device.rssiEstimate);
        field("triggered", device.triggered);
        field("insideBubble", device.insideBubble);
        field("paired", device.paired);
        field("encrypted", device.encrypted);
    }
};
