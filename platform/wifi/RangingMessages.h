#pragma once

#include "platform/ether/DeviceInfo.h"
#include "platform/ether/Frame.h"

// The messages of ServiceID::ranging. A channel is one end of one peer-to-peer link; closing it stops that.
namespace ether::ranging {

inline constexpr std::size_t challengeSize = 16, proofSize = 32;

// Answered with Up, as soon as that can be, or with Down.
struct Start {
    static constexpr std::uint8_t number = 1;
    Bytes peerAddress;

    static void fields(auto& start, auto field) { field("peer-address", start.peerAddress); }
};

struct Up {
    static constexpr std::uint8_t number = 2;
    DeviceID self, peer;

    static void fields(auto& up, auto field) {
        field("self", up.self);
        field("peer", up.peer);
    }
};

struct Down {
    static constexpr std::uint8_t number = 3;
    int code = 0;  // a posix::Code

    static void fields(auto& down, auto field) { field("code", down.code); }
};

struct Question {
    static constexpr std::uint8_t number = 4;
    Bytes challenge;

    static void fields(auto& question, auto field) { field("challenge", question.challenge); }
};

struct Answer {
    static constexpr std::uint8_t number = 5;
    Bytes proof;
    double metres = 0;  // set by etherd

    static void fields(auto& answer, auto field) {
        field("proof", answer.proof);
        field("metres", answer.metres);
    }
};

// Shows that the responder has the key, and is of use for this question between these two devices only.
Bytes proofOf(ByteView key, ByteView challenge, const DeviceID& initiator, const DeviceID& responder);

}  // namespace ether::ranging
