#pragma once

#include "platform/values/Error.h"
#include "platform/wifi/Ranging.h"

// The two ends of a measurement: whom to measure with which key, and what the results mean.

inline constexpr double SDAutoUnlockAuthSessionMaxRangeDistance = 3.0;  // metres; this far is too far

// The address in a device's link information, unless it is missing or malformed.
std::optional<Bytes> linkAddressIn(const Dictionary& zplkInfo);

// The key is filled up to 64 bytes; without the preference "AUUseRangingKey" nothing but fill is left of it.
wifi::RangingPeer rangingPeerWithKey(const Bytes& address, std::optional<SecureBytes> key);

struct RangingVerdict {
    static RangingVerdict of(const wifi::RangingResults& results, const Error& error);

    bool inRange = false;
    bool shouldUnlock = false;       // by the location framework's own rule
    std::optional<double> distance;  // metres
    Error timeout;                   // when that is why there is no distance
    std::optional<Array> wifiRangingResults;
};
