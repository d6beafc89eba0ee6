#pragma once

#include "platform/bluetooth/PairedThings.h"

using BrambleBluetoothDevice = bluetooth::PairedThing;

// Follows the device's list of paired things. Set the handlers, then activate it; those that are paired by then are
// reported too. Lives on its queue. Handlers come there, never inside a call, and must not destroy it.
class BrambleBluetoothClient {
public:
    explicit BrambleBluetoothClient(std::shared_ptr<Queue> queue) : queue_(std::move(queue)) {}

    std::function<void(const BrambleBluetoothDevice&)> devicePairedHandler, deviceUnpairedHandler;

    void activate();

private:
    void look();

    const std::shared_ptr<Queue> queue_;
    std::vector<BrambleBluetoothDevice> known_;
    Subscription changes_;
    Lifetime lifetime_;
};
