#pragma once

#include "platform/ether/DeviceInfo.h"
#include "platform/ether/Frame.h"

// The messages of ServiceID::tap.
namespace ether::tap {

// Answered with Listening; from then on a Carried comes for each thing, except while the line is behind.
struct Listen {
    static constexpr std::uint8_t number = 1;
    bool payloads = false;

    static void fields(auto& listen, auto field) { field("payloads", listen.payloads); }
};

using Listening = MessageWithoutFields<2>;

struct Carried {
    static constexpr std::uint8_t number = 3;
    Date time;
    DeviceID from, to;
    std::string fromName, toName;
    ServiceID service{};
    std::string topic, type;
    std::uint64_t size = 0;
    std::optional<Bytes> payload;

    static void fields(auto& carried, auto field) {
        field("time", carried.time);
        field("from", carried.from);
        field("to", carried.to);
        field("from-name", carried.fromName);
        field("to-name", carried.toName);
        field("service", carried.service);
        field("topic", carried.topic);
        field("type", carried.type);
        field("size", carried.size);
        field("payload", carried.payload);
    }
};

}  // namespace ether::tap
