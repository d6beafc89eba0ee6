#pragma once

#include "platform/ether/Envelope.h"
#include "platform/ether/Frame.h"

// The messages of ServiceID::messages. A sender and a receiver use a channel each.
namespace ether::messages {

// The sender has these keys unfinished, and withdraws all its other messages. The reports that are due come first, then
// Resumed.
struct Resume {
    static constexpr std::uint8_t number = 1;
    std::vector<std::string> keys;

    static void fields(auto& resume, auto field) { field("keys", resume.keys); }
};

struct Resumed : Resume {  // with the keys that need not be submitted again
    static constexpr std::uint8_t number = 2;
};

// A key that etherd has already is passed over.
struct Submit {
    static constexpr std::uint8_t number = 3;
    Envelope envelope;
    double timeoutSeconds = 0;
    Bytes payload;

    static void fields(auto& submit, auto field) {
        Envelope::fields(submit.envelope, field);
        field("timeout", submit.timeoutSeconds);
        field("payload", submit.payload);
    }
};

// Comes again after each Resume until it is settled. None comes for a time-out: the sender has a clock of its own.
struct Report {
    static constexpr std::uint8_t number = 4;
    std::string key;
    Outcome outcome = Outcome::arrived;

    static void fields(auto& report, auto field) {
        field("key", report.key);
        field("outcome", report.outcome);
    }
};

// The sender is done with these keys: etherd forgets the report, or withdraws the message if it still waits.
struct Settle : Resume {
    static constexpr std::uint8_t number = 5;
};

struct Offer {
    static constexpr std::uint8_t number = 7;
    Envelope envelope;
    Bytes payload;
    double secondsOld = 0;  // since etherd received it, so that the clocks may differ

    static void fields(auto& offer, auto field) {
        Envelope::fields(offer.envelope, field);
        field("payload", offer.payload);
        field("seconds-old", offer.secondsOld);
    }
};

template <std::uint8_t messageNumber>
struct AboutOffer {
    static constexpr std::uint8_t number = messageNumber;
    DeviceID from;
    std::string key;

    static void fields(auto& about, auto field) {
        field("from", about.from);
        field("key", about.key);
    }
};

using Stored = AboutOffer<8>;    // answered with Release or Discard
using NoRoom = AboutOffer<9>;    // nothing more of that sender and topic is offered on this channel
using Release = AboutOffer<10>;  // it was in time: programs may have it. Comes again until it is Released
using Discard = AboutOffer<11>;

// This channel takes the device's messages from now on. Of those that it holds, the ones that have not been judged are
// discarded and offered again: an etherd that has just started may know a later one and not yet an earlier one.
struct Receive {
    static constexpr std::uint8_t number = 6;
    std::vector<Release> held;

    static void fields(auto& receive, auto field) { field("held", receive.held); }
};

struct Released {
    static constexpr std::uint8_t number = 12;
    std::vector<Release> releases;

    static void fields(auto& released, auto field) { field("releases", released.releases); }
};

struct LookUp {
    static constexpr std::uint8_t number = 13;
    std::vector<std::string> addresses;

    static void fields(auto& lookUp, auto field) { field("addresses", lookUp.addresses); }
};

struct Found {
    static constexpr std::uint8_t number = 14;
    bool online = false;                 // else nothing was looked up
    std::vector<std::string> addresses;  // those that somebody has

    static void fields(auto& found, auto field) {
        field("online", found.online);
        field("addresses", found.addresses);
    }
};

// From an onlooker: a message in any name, which needs no route and no listing, and waits for the device.
struct Inject {
    static constexpr std::uint8_t number = 15;
    DeviceID from, to;
    std::string topic;
    std::uint16_t type = 0;
    Bytes payload;

    static void fields(auto& inject, auto field) {
        field("from", inject.from);
        field("to", inject.to);
        field("topic", inject.topic);
        field("type", inject.type);
        field("payload", inject.payload);
    }
};

struct Injected {
    static constexpr std::uint8_t number = 16;
    std::string refusal;  // empty: the neighbourhood has it

    static void fields(auto& injected, auto field) { field("refusal", injected.refusal); }
};

}  // namespace ether::messages
