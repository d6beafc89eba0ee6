#pragma once

#include <functional>

#include "platform/queues/Time.h"
#include "platform/values/Error.h"

namespace bluetooth {

// What an advertisement is about; a scan hears one kind. Any other number is carried too.
enum class Kind : std::uint8_t {
    peripheral = 1,
    serviceWake = 5,
    accessory = 7,
    activity = 12,
    tetheringTarget = 13,
    tetheringSource = 14,
    nearbyInfo = 16,
    watchSetup = 17,
    action = 18,
};

inline constexpr std::size_t advertisementSizeMax = 255;
inline constexpr Duration intervalMin = 100ms, intervalMax = 1s;

struct Sighting {
    Uuid sender;   // the Bluetooth identifier, as the neighbourhood knows it
    Bytes data;    // any bytes at all: they are a stranger's
    int rssi = 0;  // dBm
};

// The neighbourhood could not be reached, or was lost (posix::connectionReset). Nothing need be done about it: what was
// started is on the air again when the neighbourhood is back.
using Interruption = std::function<void(const Error&)>;

}  // namespace bluetooth
