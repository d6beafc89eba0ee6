#pragma once

#include <memory>
#include <optional>

struct SFBLEDevice;

// One entry of the proximity table.
struct SFProximityInfo {
    int rssi = 0;  // the threshold, in dBm

    bool operator==(const SFProximityInfo&) const = default;
};

// Decides whether one device is close enough to act on: from when the mean of its signal reaches the threshold until
// it is 5 dB below. For one queue at a time.
class SFProximityEstimator {
public:
    explicit SFProximityEstimator(SFProximityInfo info) : info_(info) {}
    static std::shared_ptr<SFProximityEstimator> proximityEstimatorWithProximityInfo(std::optional<SFProximityInfo>);

    bool update(int smoothedRSSI);                    // answers the decision
    void updateWithSFBLEDevice(SFBLEDevice& device);  // sets its `triggered` and `rssiEstimate`
    int estimatedRSSI() const { return estimatedRSSI_; }

private:
    const SFProximityInfo info_;
    int estimatedRSSI_ = 0;
    bool triggered_ = false;
};
