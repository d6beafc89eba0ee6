#pragma once

#include "platform/bluetooth/Scanner.h"
#include "platform/ether/Frame.h"

// The messages of ServiceID::air. A channel has one advertisement or one scan, until it is closed.
namespace ether::air {

struct Advertise {
    static constexpr std::uint8_t number = 1;
    bluetooth::Kind kind{};
    Bytes data;
    double interval = 1;  // seconds
    std::uint8_t part = 0;

    static void fields(auto& advertise, auto field) {
        field("kind", advertise.kind);
        field("data", advertise.data);
        field("interval", advertise.interval);
        field("part", advertise.part);
    }
};

struct Scan {
    static constexpr std::uint8_t number = 2;
    bluetooth::Kind kind{};
    bluetooth::ScanFilter filter;
    std::uint64_t round = 0;  // comes back in each Heard, to tell them from those of the scan before

    static void fields(auto& scan, auto field) {
        field("kind", scan.kind);
        bluetooth::ScanFilter::fields(scan.filter, field);
        field("round", scan.round);
    }
};

struct Heard {
    static constexpr std::uint8_t number = 3;
    bluetooth::Sighting sighting;
    std::uint64_t round = 0;

    static void fields(auto& heard, auto field) {
        field("sender", heard.sighting.sender);
        field("data", heard.sighting.data);
        field("signal", heard.sighting.rssi);
        field("round", heard.round);
    }
};

}  // namespace ether::air
