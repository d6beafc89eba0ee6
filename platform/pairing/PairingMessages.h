#pragma once

#include "platform/ether/DeviceInfo.h"
#include "platform/ether/Frame.h"
#include "platform/pairing/PairingFile.h"

// The messages of ServiceID::pairing. One channel of a device states its pairings; each attempt to pair has another.
namespace ether::pairings {

struct Claim {
    Uuid pairingID;
    DeviceID peer;
    bool active = false;

    bool operator==(const Claim&) const = default;
    static void fields(auto& claim, auto field) {
        field("pairing-id", claim.pairingID);
        field("peer", claim.peer);
        field("active", claim.active);
    }
};

// All pairings of the device. Answered with a PeerState for each of the `peers`, whenever that one can be reached or
// has something else to say.
struct State {
    static constexpr std::uint8_t number = 1;
    std::vector<Claim> claims;
    std::vector<DeviceID> peers;

    static void fields(auto& state, auto field) {
        field("claims", state.claims);
        field("peers", state.peers);
    }
};

struct PeerState {
    static constexpr std::uint8_t number = 2;
    DeviceID peer;
    std::vector<Claim> claims;  // those that name the receiver

    static void fields(auto& state, auto field) {
        field("peer", state.peer);
        field("claims", state.claims);
    }
};

// When a second device offers the same code, both get Met, or Abort if they are not near.
struct Offer {
    static constexpr std::uint8_t number = 3;
    Uuid code;

    static void fields(auto& offer, auto field) { field("code", offer.code); }
};

struct Met {
    static constexpr std::uint8_t number = 4;
    DeviceInfo peer;
    Uuid pairingID;

    static void fields(auto& met, auto field) {
        field("peer", met.peer);
        field("pairing-id", met.pairingID);
    }
};

// To the other side of the attempt. From the watch: it has reached the stage. From the phone: it is to.
struct Step {
    static constexpr std::uint8_t number = 5;
    ::pairing::Stage stage{};

    static void fields(auto& step, auto field) { field("stage", step.stage); }
};

// Ends the attempt. From the other side, or from etherd when that is gone or no longer near.
struct Abort {
    static constexpr std::uint8_t number = 6;
    static constexpr std::size_t reasonSizeMax = 1024;
    std::string reason;

    static void fields(auto& abort, auto field) { field("reason", abort.reason); }
};

}  // namespace ether::pairings
