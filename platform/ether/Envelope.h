#pragma once

#include "platform/ether/DeviceInfo.h"

namespace ether {

inline constexpr std::size_t payloadSizeMax = 1 << 20, envelopeSizeMax = 4096;

// How the sending of a message has ended. These are also the codes of QDNSendErrorDomain.
enum class Outcome : std::uint8_t {
    arrived = 0,
    timedOut = 1,
    replaced = 2,
    noRoute = 3,  // it would have had to wait, and was not to
    unknownDestination = 4,
    noSpace = 5,
    signedOut = 6,
    refused = 7,  // malformed, on an unknown topic, or from an address that is not the sender's
    notStored = 8,
};

// All that is said about one message to one destination, apart from its payload.
struct Envelope {
    enum class Kind : std::uint8_t { message, receipt, report };  // a report never leaves its device
    enum class Route : std::uint8_t { any, local, near };

    std::string key;  // the sender's choice, and never used again by it
    Kind kind = Kind::message;
    DeviceID from, to;
    std::string fromAddress, toAddress;  // of a message to another person, whose devices etherd finds
    std::string topic;
    std::string identifier;  // what programs know it by
    std::uint16_t type = 0;
    bool isResponse = false, isDictionary = false;
    std::string peerResponseIdentifier, queueOne;
    Route route = Route::any;
    bool fireAndForget = false, nonWaking = false, wantsReceipt = false;
    Date received;      // by etherd, and by its clock
    Date receivedHere;  // the same moment by the clock of the device that has it now
    bool waited = false;
    std::string about;  // of a report or a receipt: the message's key
    Outcome outcome = Outcome::arrived;

    bool isWithinBounds() const;
    bool replaces(const Envelope& older) const {
        return !queueOne.empty() && queueOne == older.queueOne && from == older.from && to == older.to &&
               toAddress == older.toAddress && topic == older.topic;
    }

    // Most are empty most of the time, and are then not written.
    static void fields(auto& envelope, auto anyField) {
        const auto field = [&]<class T>(std::string_view name, T& member) {
            if (!std::is_const_v<T> || member != T()) anyField(name, member);
        };
        field("key", envelope.key);
        field("kind", envelope.kind);
        field("from", envelope.from);
        field("to", envelope.to);
        field("from-address", envelope.fromAddress);
        field("to-address", envelope.toAddress);
        field("topic", envelope.topic);
        field("identifier", envelope.identifier);
        field("type", envelope.type);
        field("response", envelope.isResponse);
        field("dictionary", envelope.isDictionary);
        field("answers", envelope.peerResponseIdentifier);
        field("queue-one", envelope.queueOne);
        field("route", envelope.route);
        field("fire-and-forget", envelope.fireAndForget);
        field("non-waking", envelope.nonWaking);
        field("wants-receipt", envelope.wantsReceipt);
        field("received", envelope.received);
        field("received-here", envelope.receivedHere);
        field("waited", envelope.waited);
        field("about", envelope.about);
        field("outcome", envelope.outcome);
    }
};

}  // namespace ether
