/*
 * Scans for accessories and passes on the sightings and the loss of the one that the card is
 * about. Found and changed devices take the same path through _deviceFound, which also fixes the
 * identifier when none is known yet.
 */
#include "Cardstage/ProximityPairing/AccessoryTracker.h"

#include "platform/bluetooth/Address.h"

AccessoryTracker::AccessoryTracker(const Log& log, const AccessoryCardUserInfo& accessory, Handlers handlers,
                                   Follows follows)
    : log_(log),
      handlers_(std::move(handlers)),
      follows_(follows),
      address_(parseBluetoothAddress(accessory.deviceAddress)),
      identifier_(follows == Follows::justPaired ? std::nullopt : accessory.deviceIdentifier) {
    discovery_.changeFlags = SFDeviceChangeData | SFDeviceChangeSignal | SFDeviceChangeAttributes;
    discovery_.discoveryFlags = SFDiscoveryAccessories;
    discovery_.setScanRate(SFScanRateHigh);
    discovery_.deviceFoundHandler = [this](const SFDevice& device) { _deviceFound(device); };
    discovery_.deviceChangedHandler = [this](const SFDevice& device, std::uint32_t) { _deviceFound(device); };
    discovery_.deviceLostHandler = [this](const SFDevice& device) {
        // Even with Follows::all only the loss of the card's own accessory counts.
        if (device.identifier != identifier_) return;
        log_.info("Auto-dismiss on lost %@", device.bleDevice);
        // The handler may destroy this tracker, so a copy of it is called, which outlives
        // handlers_.
        Handler{handlers_.lost}(device);
    };
    // The completion holds a copy of the log and not `this`, so it does not depend on the tracker.
    discovery_.activateWithCompletion([log](const Error& error) {
        if (error) return log.info("### Discovery start failed: %{public}@", error);
        log.info("Discovery started");
    });
}

void AccessoryTracker::_deviceFound(const SFDevice& device) {
    if (!identifier_ && !device.needsSetup && device.bleDevice.bluetoothAddress() == address_) {
        log_.info("Matched BD ADDR %@ to UUID %@ -> %@", *formattedBluetoothAddress(*address_), device.identifier,
                  device);
        identifier_ = device.identifier;
    }
    // The sighting that has just supplied the identifier is passed on too. Nothing may follow this
    // call, since the handler may destroy the tracker.
    if (device.identifier == identifier_ || follows_ == Follows::all) Handler{handlers_.sighted}(device);
}

bool lidIsClosed(const SFDevice& device) { return device.bleDevice.advertisementFields.get("lc", 0u) != 0; }
