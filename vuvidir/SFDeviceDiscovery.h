#pragma once

#include "vuvidir/SFScanClient.h"

// Finds the devices and accessories that its flags ask for, with all that is known of them. One that was found stays
// although it no longer fits the flags, so that the end of its need can be seen. Needs kSFEntitlementClient.
class SFDeviceDiscovery final : public SFScanClient {
public:
    std::uint32_t discoveryFlags = 0;  // SFDiscoveryFlags; counts at the activation
    std::uint32_t fastScanMode = 0;    // changes nothing: a scan misses no advertisement

    std::function<void(SFDevice)> deviceFoundHandler, deviceLostHandler;
    std::function<void(SFDevice, std::uint32_t changes)> deviceChangedHandler;

private:
    void choose(SFScanSettings& settings) const override { settings.discoveryFlags = discoveryFlags; }
    bool reportFound(const SFDevice& device) override { return tell(deviceFoundHandler, device); }
    bool reportChanged(const SFDevice& device, std::uint32_t changes) override {
        return tell(deviceChangedHandler, device, changes);
    }
    bool reportLost(const SFDevice& device) override { return tell(deviceLostHandler, device); }
};
