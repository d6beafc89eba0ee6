#pragma once

#include "platform/ether/Frame.h"

// The messages of ServiceID::link. A channel listens on one port and has the links that come to it, or asks for one
// link.
namespace ether::link {

using Number = std::uint64_t;  // of a link, from 1; the same at both ends

// How many packets an end may have sent that the other has not taken yet. One more ends the link.
inline constexpr std::size_t window = 32;

struct Listen {
    static constexpr std::uint8_t number = 1;
    std::string port;

    static void fields(auto& listen, auto field) { field("port", listen.port); }
};

using StopListening = MessageWithoutFields<2>;  // the channel keeps its links

// Answered with Opened, as soon as that can be, or with Ended for the link 0.
struct Connect {
    static constexpr std::uint8_t number = 3;
    Uuid peer;
    std::string port;
    bool encrypted = false;

    static void fields(auto& connect, auto field) {
        field("peer", connect.peer);
        field("port", connect.port);
        field("encrypted", connect.encrypted);
    }
};

struct Opened {
    static constexpr std::uint8_t number = 4;
    Number link = 0;
    Uuid peer;
    bool encrypted = false;

    static void fields(auto& opened, auto field) {
        field("link", opened.link);
        field("peer", opened.peer);
        field("encrypted", opened.encrypted);
    }
};

struct Packet {
    static constexpr std::uint8_t number = 5;
    Number link = 0;
    Bytes data;

    static void fields(auto& packet, auto field) {
        field("link", packet.link);
        field("data", packet.data);
    }
};

struct Taken {
    static constexpr std::uint8_t number = 6;
    Number link = 0;
    std::uint32_t count = 0;  // of packets, since the last Taken

    static void fields(auto& taken, auto field) {
        field("link", taken.link);
        field("count", taken.count);
    }
};

template <std::uint8_t messageNumber>
struct AboutLink {
    static constexpr std::uint8_t number = messageNumber;
    Number link = 0;

    static void fields(auto& message, auto field) { field("link", message.link); }
};

using Encrypt = AboutLink<7>;  // answered with Encrypted, which the other end gets too if that is news, or Stranger
using Encrypted = AboutLink<8>;
using Stranger = AboutLink<9>;

// From an end, which then hears nothing more of the link, or to one.
struct Ended {
    static constexpr std::uint8_t number = 10;
    Number link = 0;
    int code = 0;  // a posix::Code; 0: closed in good order

    static void fields(auto& ended, auto field) {
        field("link", ended.link);
        field("code", ended.code);
    }
};

}  // namespace ether::link
