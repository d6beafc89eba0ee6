#pragma once

#include "vuvidir/SFScanClient.h"

// Reports the advertisements of one type, from anybody. A sighting is `triggered` only by an estimator that the owner
// has set in an earlier one. Needs kSFEntitlementClient.
class SFBLEScanner final : public SFScanClient {
public:
    explicit SFBLEScanner(bluetooth::Kind type) : type_(type) {}

    std::function<void(SFBLEDevice)> deviceFoundHandler, deviceLostHandler;
    std::function<void(SFBLEDevice, std::uint32_t changes)> deviceChangedHandler;

private:
    void choose(SFScanSettings& settings) const override { settings.type = type_; }
    bool reportFound(const SFDevice& device) override { return tell(deviceFoundHandler, device.bleDevice); }
    bool reportChanged(const SFDevice& device, std::uint32_t changes) override {
        return tell(deviceChangedHandler, device.bleDevice, changes);
    }
    bool reportLost(const SFDevice& device) override { return tell(deviceLostHandler, device.bleDevice); }

    const bluetooth::Kind type_;
};
