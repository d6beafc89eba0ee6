#pragma once

#include "platform/ether/Spool.h"

class Random;

// How pushes wait, in etherd for a device and in courierd for a program.
namespace push {

inline constexpr std::size_t waitingMax = 64, userInfoSizeMax = 64 << 10;

struct Destination {
    std::string receiver;  // a device, or a delegate port
    std::string account, topic;
};

// An equal push gives way to the new one, and so does the oldest when waitingMax wait on the topic.
Result<void> enqueue(ether::Spool& spool, const Destination& destination, const Dictionary& userInfo, Random& random);

Dictionary userInfoIn(ByteView payload);

}  // namespace push
