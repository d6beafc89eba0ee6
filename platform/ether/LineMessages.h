#pragma once

#include "platform/ether/DeviceInfo.h"
#include "platform/ether/Frame.h"

// The messages of ServiceID::line.
namespace ether {

// A line's first frame, and again whenever the device's facts change. The identifier stays.
struct Hello {
    static constexpr std::uint8_t number = 1;
    int version = 0;
    DeviceInfo device;  // without an identifier: an onlooker, which may use the directory and the tap
    // Several programs describe one device, at their own pace: one lower than another's latest changes nothing.
    std::uint64_t revision = 0;

    static void fields(auto& hello, auto field) {
        field("version", hello.version);
        field("device", hello.device);
        field("revision", hello.revision);
    }
};

using Welcome = MessageWithoutFields<2>;

struct Refusal {
    static constexpr std::uint8_t number = 3;
    std::string reason;

    static void fields(auto& refusal, auto field) { field("reason", refusal.reason); }
};

}  // namespace ether
