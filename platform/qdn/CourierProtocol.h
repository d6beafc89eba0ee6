#pragma once

#include "platform/ether/Envelope.h"
#include "platform/kondu/Interface.h"

// Between a program's QDN services and courierd.
namespace qdn {

inline constexpr std::string_view messagesServiceName = "com.velmar.courier.messages";

// What a program may have unfinished on one topic, and what an inbox holds of one topic and sender.
inline constexpr std::size_t backlogLettersMax = 1024, backlogBytesMax = 16 << 20, destinationsMax = 64;

// Its state is what earlier lives of programs have left unfinished on the topic: the count in the upper 32 bits, the
// bytes in the lower. Posted at each change.
inline std::string backlogName(std::string_view topic) { return "com.velmar.courier.backlog." + std::string(topic); }

// One send. The key of the first envelope names it, and the report is about that one.
struct Posting {
    std::vector<ether::Envelope> envelopes;
    Date deadline;
    Bytes payload;

    static void fields(auto& posting, auto field) {
        field("envelopes", posting.envelopes);
        field("deadline", posting.deadline);
        field("payload", posting.payload);
    }
};

// What a program has done, and must say again on a new connection until courierd has answered.
struct Deed {
    enum class Kind {
        finished,  // with what was delivered under that sender and key
        gaveUp,    // on the send of that key, which it has reported as failed itself
        withdrew,  // all sends whose identifier begins with that key, also those of its earlier lives
    };

    Kind kind = Kind::finished;
    ether::DeviceID from;
    std::string key;

    auto operator<=>(const Deed&) const = default;
    static void fields(auto& deed, auto field) {
        field("kind", deed.kind);
        field("from", deed.from);
        field("key", deed.key);
    }
};

struct Greeting {
    std::vector<Deed> deeds;
    std::vector<std::string> claimed;  // the keys of the sends whose reports and receipts are to come here
    std::vector<std::string> topics;   // that it serves

    static void fields(auto& greeting, auto field) {
        field("deeds", greeting.deeds);
        field("claimed", greeting.claimed);
        field("topics", greeting.topics);
    }
};

struct CourierMessages {
    virtual ~CourierMessages() = default;

    virtual void greet(Greeting greeting) = 0;  // a connection's first call
    virtual void post(Posting posting) = 0;     // one that is there already is passed over
    virtual void note(Deed deed) = 0;
    virtual void serve(std::vector<std::string> topics) = 0;  // in place of those before
};

struct CourierMessagesClient {
    virtual ~CourierMessagesClient() = default;

    // A message, a report or a receipt. It comes again, here or elsewhere, unless it is finished before the connection
    // ends.
    virtual void deliver(ether::Envelope envelope, Bytes payload) = 0;
    // So many more calls of greet, post and note are on disk. Said for several at once: a reply to each would cost
    // as much as the message.
    virtual void handled(std::size_t calls) = 0;
    virtual void refuse(std::string key, ether::Outcome outcome) = 0;  // a posting, before it counts as handled
    // Answered at once. The answer, or its failure, comes behind all that the program had sent.
    virtual void echo(kondu::Reply<Error> reply) = 0;
};

}  // namespace qdn

template <>
const kondu::Interface& kondu::interfaceOf<qdn::CourierMessages>();
template <>
const kondu::Interface& kondu::interfaceOf<qdn::CourierMessagesClient>();
