#pragma once

#include "platform/ether/Frame.h"

// The messages of ServiceID::wifi. A channel is one access point with its hosts, or one device's join.
namespace ether::joining {

using Number = std::uint64_t;  // of a join, from 1; the same at both ends

inline constexpr std::size_t proofSize = 32;  // of a challenge, and of its answer

template <std::uint8_t messageNumber>
struct AboutNetwork {
    static constexpr std::uint8_t number = messageNumber;
    std::string name;

    static void fields(auto& message, auto field) { field("name", message.name); }
};

template <std::uint8_t messageNumber>
struct AboutJoin {
    static constexpr std::uint8_t number = messageNumber;
    Number join = 0;
    Bytes data;

    static void fields(auto& message, auto field) {
        field("join", message.join);
        field("data", message.data);
    }
};

using Offer = AboutNetwork<1>;
using Join = AboutNetwork<2>;  // answered with a Challenge, or with Ended

using Asked = AboutJoin<3>;      // to the access point
using Challenge = AboutJoin<4>;  // from it
using Answer = AboutJoin<5>;     // to it: the HMAC-SHA256 of the challenge under the network's key
using Joined = AboutJoin<6>;     // from it

// From the access point, or to either end. Nothing more is heard of the join.
struct Ended {
    static constexpr std::uint8_t number = 7;
    Number join = 0;
    int code = 0;  // a posix::Code

    static void fields(auto& ended, auto field) {
        field("join", ended.join);
        field("code", ended.code);
    }
};

}  // namespace ether::joining
