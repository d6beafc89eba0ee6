#pragma once

#include "platform/ether/Layout.h"

// The messages of ServiceID::directory.
namespace ether::directory {

// An own or paired device, as the device that watches sees it.
struct Peer {
    DeviceInfo info;
    bool near = false, local = false;

    bool operator==(const Peer&) const = default;
    static void fields(auto& peer, auto field) {
        field("info", peer.info);
        field("near", peer.near);
        field("local", peer.local);
    }
};

// States the device's pairings, and asks for Peers: now and at each change. Replaces an earlier one.
struct Watch {
    static constexpr std::uint8_t number = 1;
    std::vector<Pairing> pairings;
    std::vector<DeviceID> remembered;  // the peers that the device knows of

    static void fields(auto& watch, auto field) {
        field("pairings", watch.pairings);
        field("remembered", watch.remembered);
    }
};

struct Peers {
    static constexpr std::uint8_t number = 2;
    std::vector<Peer> peers;
    std::vector<DeviceID> unknown;  // remembered ones that the directory has never heard of
    bool online = false;            // of the device that watches

    bool operator==(const Peers&) const = default;
    static void fields(auto& peers, auto field) {
        field("peers", peers.peers);
        field("unknown", peers.unknown);
        field("online", peers.online);
    }
};

// Each of the following requests gets one Answer, in order.

using List = MessageWithoutFields<3>;

struct SetDistance : Distance {
    static constexpr std::uint8_t number = 4;
};

struct AddCut : Cut {
    static constexpr std::uint8_t number = 5;
};

// Takes away the cuts between two devices; with one device all its cuts; with none all there are.
struct Join {
    static constexpr std::uint8_t number = 6;
    DeviceID first, second;

    static void fields(auto& join, auto field) {
        field("first", join.first);
        field("second", join.second);
    }
};

// With all that waits from it and for it. Refused while it runs.
struct Forget {
    static constexpr std::uint8_t number = 7;
    DeviceID device;

    static void fields(auto& forget, auto field) { field("device", forget.device); }
};

struct Answer {
    static constexpr std::uint8_t number = 8;
    std::string refusal;  // empty: done
    Layout layout;        // as it is afterwards

    static void fields(auto& answer, auto field) {
        field("refusal", answer.refusal);
        field("layout", answer.layout);
    }
};

}  // namespace ether::directory
