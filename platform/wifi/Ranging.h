#pragma once

#include <variant>

#include "platform/crypto/SecureBytes.h"
#include "platform/values/Value.h"

// Who is measured, and what comes of it. Each has two forms, and a result has the form of its peer.

// The driver's form is a dictionary.
inline constexpr std::string_view kRangingStationMacKey = "STATION_MAC", kRangingKeyKey = "RANGING_PMK";
inline constexpr std::string_view kRangingStatusKey = "RANGING_STATUS", kRangingDistanceKey = "RANGING_DISTANCE";

namespace wifi {

// The location framework's form.
struct SecurePeer {
    Bytes macAddress;
    SecureBytes secureRangingKey;
};

struct Measurement {
    static constexpr double unlockMetresMax = 3.0;  // this far is too far

    Bytes peer;  // its address
    double distance = 0;
    bool shouldUnlock = false;

    bool operator==(const Measurement&) const = default;
};

using RangingPeer = std::variant<SecurePeer, Dictionary>;
using RangingResult = std::variant<Measurement, Dictionary>;
using RangingResults = std::vector<RangingResult>;

}  // namespace wifi
