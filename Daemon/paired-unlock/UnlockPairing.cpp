#include "Daemon/paired-unlock/UnlockPairing.h"

#include "platform/pairing/PairedRegistryDevice.h"

UnlockPairing UnlockPairing::of(const PairedRegistryDevice* device) {
    if (!device) return {};
    const auto text = [&](std::string_view property) {
        return device->valueForProperty(property).to<std::string>().value_or("");
    };
    const auto identifier = device->valueForProperty(PairedRegistryDevicePropertyPairingID).to<Uuid>();
    return {identifier ? identifier->text() : "", text(PairedRegistryDevicePropertyLocalPairingDataStorePath),
            text(PairedRegistryDevicePropertyDeviceNameString)};
}
