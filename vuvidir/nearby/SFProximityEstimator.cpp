#include "vuvidir/nearby/SFProximityEstimator.h"

#include "vuvidir/nearby/SFBLEDevice.h"

namespace {

constexpr std::int64_t hysteresisDecibels = 5;

}  // namespace

std::shared_ptr<SFProximityEstimator> SFProximityEstimator::proximityEstimatorWithProximityInfo(
    std::optional<SFProximityInfo> info) {
    return info ? std::make_shared<SFProximityEstimator>(*info) : nullptr;
}

bool SFProximityEstimator::update(int smoothedRSSI) {
    estimatedRSSI_ = smoothedRSSI;
    triggered_ = triggered_ ? smoothedRSSI > info_.rssi - hysteresisDecibels : smoothedRSSI >= info_.rssi;
    return triggered_;
}

void SFProximityEstimator::updateWithSFBLEDevice(SFBLEDevice& device) {
    device.triggered = update(device.smoothedRSSI);
    device.rssiEstimate = estimatedRSSI_;
}
