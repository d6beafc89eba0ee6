#pragma once

#include "platform/ether/Frame.h"

// The messages of ServiceID::push.
namespace push {

using Receive = ether::MessageWithoutFields<1>;

// Comes again on the next channel until it is Taken.
struct Push {
    static constexpr std::uint8_t number = 2;
    std::string key, topic;
    Dictionary userInfo;

    static void fields(auto& push, auto field) {
        field("key", push.key);
        field("topic", push.topic);
        field("user-info", push.userInfo);
    }
};

struct Taken {
    static constexpr std::uint8_t number = 3;
    std::string key;

    static void fields(auto& taken, auto field) { field("key", taken.key); }
};

}  // namespace push
