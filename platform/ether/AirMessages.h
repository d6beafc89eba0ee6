/*
 * Defines the messages for advertising, scanning and hearing advertisements. Their numbers, 1 to
 * 5, tell them apart and must stay distinct.
 */
#pragma once

#include "platform/ether/Frame.h"

// The messages of ServiceID::air.
namespace ether::air {

inline constexpr std::size_t advertisementSizeMax = 255;

struct Advertise {
    static constexpr std::uint8_t number = 1;
    Bytes data;

    static void fields(auto& advertise, auto field) { field("data", advertise.data); }
};

using StopAdvertising = MessageWithoutFields<2>;
using Scan = MessageWithoutFields<3>;
using StopScanning = MessageWithoutFields<4>;

struct Heard {
    static constexpr std::uint8_t number = 5;
    Bytes data;
    int signal = 0;

    // The message is auto so that one list of fields can serve a const message and one being
    // filled.
    static void fields(auto& heard, auto field) {
        field("data", heard.data);
        field("signal", heard.signal);
    }
};

}  // namespace ether::air
