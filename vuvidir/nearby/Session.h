#pragma once

#include <deque>
#include <variant>

#include "platform/crypto/SecureBytes.h"
#include "platform/queues/Timer.h"
#include "vuvidir/nearby/Connections.h"
#include "vuvidir/nearby/Message.h"
#include "vuvidir/nearby/PinChannel.h"

namespace nearby {

class Sessions;

inline constexpr Duration sessionStepLimit = 10s;  // to open a session, and for one try of a PIN
inline constexpr Duration requestLimit = 30s;

// One end of a session: a client of the connection with its peer. It begins once it is as proven as it can be without a
// PIN. Lives on the queue of its table, which holds it until it has ended.
//
// Handlers and completions may run inside a call: they are to pass the word on, and must call nothing here.
class Session : public std::enable_shared_from_this<Session> {
public:
    using Completion = Connections::Completion;
    using Responded = std::function<void(Result<Message>)>;

    struct Address {
        Uuid peer;
        TlsRole role;          // the client has opened it
        std::uint32_t number;  // the opener's
        auto operator<=>(const Address&) const = default;
    };

    struct Handlers {
        std::function<void(const SFSessionInfo&)> began, secured;
        std::function<void(const Message&)> received;
        PinEnteringEnd::Prompt prompt;
        Completion ended;  // once, also if it never began. No error: one of the owners has ended it
    };

    Session(Sessions& table, const Address& address, std::uint64_t sessionID);

    // One of these two comes first. With a contact's identifier the peer must prove to be that contact.
    void open(std::string service, std::string contactIdentifier);
    void accept(const Dictionary& request, std::shared_ptr<PinJudge> judge);

    // Messages wait, in order, while the session opens and while a PIN is tried. One that is too large fails alone;
    // when too many wait, the session ends.
    void send(const Message& message, Completion done = {});
    void sendRequest(Message request, Responded responded);

    // At the opening end. Completes at once for a session that is proven already.
    void pairSetup(bool stayPaired, Completion done);
    void tryPIN(std::string_view pin);  // later, if the service has said that it judges none yet

    void end(const Error& error = {});  // what the connection has accepted is still sent

    // For the table
    void received(Step step, ByteView body);
    void linkCameUp();
    void linkEnded();
    void finish(const Error& error);  // without a word to the peer

    bool hasBegun() const { return std::holds_alternative<Plain>(state_) || std::holds_alternative<Secured>(state_); }
    const SFSessionInfo& info() const { return info_; }

    const Address address;
    Handlers handlers;

private:
    // It opens, proves the ends as well as it can, and then runs plain or secured. A PIN still secures a plain one.
    struct Opening {
        std::string service, contactWanted;
        bool peerKnowsOfIt;
    };
    struct Proving {
        std::unique_ptr<Proof> proof;
    };
    struct Plain {
        std::unique_ptr<Proof> pinProof;  // while one is under way
    };
    struct Secured {
        std::unique_ptr<SecureChannel> channel;
    };
    struct Over {};
    using State = std::variant<Opening, Proving, Plain, Secured, Over>;

    struct Held {
        Bytes message;
        Completion done;
    };
    struct Request {
        Instant deadline;
        Responded responded;
    };

    Proof::Context proofContext();
    void sendStep(Step step, ByteView body);
    void transmit(const Bytes& message, Completion done);
    bool isOver() const { return std::holds_alternative<Over>(state_); }
    Proof* proofUnderWay() const;
    bool holdsMessages() const;
    bool takesPlainMessages() const;

    // What the peer's step does in each state
    Result<void> handle(Step step, ByteView body);
    Result<void> handleIn(const Opening& opening, Step step, ByteView body);
    Result<void> handleIn(const Proving& proving, Step step, ByteView body);
    Result<void> handleIn(Plain& plain, Step step, ByteView body);
    Result<void> handleIn(const Secured& secured, Step step, ByteView body);
    static Result<void> handleIn(const Over& over, Step step, ByteView body);

    Result<void> accepted(const Dictionary& answer, const std::string& contactWanted);
    Result<void> prove(SFProof way, ByteView key, const std::string& contactWanted = {});
    Result<void> deliver(ByteView bytes);
    void advance(const Error& error = {});
    void settle(const Proof::Outcome& outcome, std::unique_ptr<SecureChannel> channel = {});

    void answer(std::uint64_t request, Result<Message> response);
    void expireRequests();

    Sessions& table_;
    SFSessionInfo info_;
    State state_;
    std::shared_ptr<PinJudge> judge_;  // at the service's end
    Completion pairingDone_;
    SecureBytes waitingPIN_;
    Completion stepSent_;  // goes with the next step

    std::deque<Held> held_;
    std::size_t heldSize_ = 0;
    std::map<std::uint64_t, Request> requests_;  // and so by their deadlines
    std::uint64_t lastRequest_ = 0;

    Timer stepTimer_, requestTimer_, waitingPINTimer_;
};

}  // namespace nearby
