/*
 * Compares each newly loaded list of paired things with the last one, by identifier, and reports
 * what was added or removed.
 */
#include "platform/bluetooth/BrambleBluetoothClient.h"

#include <algorithm>

void BrambleBluetoothClient::activate() {
    changes_ = bluetooth::PairedThings().observe(queue_, [this] { look(); });
    // Queued, so that the handlers do not run inside activate().
    queue_->async(lifetime_.guard([this] { look(); }));
}

void BrambleBluetoothClient::look() {
    const auto tellOfThoseMissing = [](const auto& devices, const auto& among, const auto& handler) {
        for (const BrambleBluetoothDevice& device : devices)
            if (handler && !std::ranges::count(among, device.identifier, &BrambleBluetoothDevice::identifier))
                handler(device);
    };
    const auto now = bluetooth::PairedThings().load();
    // A failed load keeps the old list; taking it as empty would report everything as unpaired.
    if (!now) return;
    const std::vector<BrambleBluetoothDevice> before = std::exchange(known_, *now);
    tellOfThoseMissing(known_, before, devicePairedHandler);
    tellOfThoseMissing(before, known_, deviceUnpairedHandler);
}
