#pragma once

#include <mutex>

#include "vuvidir/nearby/SFDevice.h"
#include "vuvidir/nearby/SFProximityEstimator.h"

// How strong a signal must be for each purpose: the preference "proximityTable" over the built-in values. For any
// queue.
class ProximityTable {
public:
    // The most specific entry for this device's model and the peer's; nothing for a key that nobody knows.
    std::optional<SFProximityInfo> info(std::string_view key, std::string_view peerModel = {});
    std::shared_ptr<SFProximityEstimator> estimatorForAction(std::uint32_t actionType, std::string_view peerModel);

    void prefsChanged();

private:
    std::optional<SFProximityInfo> overridden(std::string_view key, std::string_view peerModel);

    std::mutex mutex_;
    std::optional<Value> overrides_;  // read when first needed
    std::string ownModel_;
};
