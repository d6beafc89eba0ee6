#pragma once

#include <deque>

#include "platform/queues/Timer.h"
#include "vuvidir/nearby/Connections.h"

namespace nearby {

// The connection with one peer: its clients, the frames on their way, and one link at a time. A link is up once the
// called side has sent its welcome, so that of two links that cross only one ever carries a frame.
// Lives on the queue of its table, and takes itself out of it when nothing is left.
class Connection {
public:
    using Client = Connections::Client;
    using Completion = Connections::Completion;

    Connection(Connections& table, const Uuid& peer);

    void addClient(Client client, Secrecy secrecy);
    void removeClient(Client client);
    void drop();
    void called(std::unique_ptr<bluetooth::Link> link);

    bool takes(const Frame& frame) const;
    void send(Client client, Frame frame, Completion done);
    std::size_t room() const;

    bool isUp() const { return up_; }
    LinkInfo info() const;
    std::string state() const;

private:
    enum class Origin { here, peer };

    struct Outgoing {
        Frame frame;
        bool needsEncryption;
        Instant deadline;
        Completion done;
    };

    // A call only changes what is wanted. The links are brought in line with it in a task of its own.
    void reviewSoon();
    void review();

    void dial();
    void adopt(std::unique_ptr<bluetooth::Link> link);
    void use(std::unique_ptr<bluetooth::Link> link, Origin origin);
    void cameUp();
    void raiseIfWanted();
    Secrecy secrecyWanted() const;

    void received(const Bytes& packet);
    void pump();
    void sent();
    void giveUpWaiting();
    void fail(const Error& error);
    void loseLink(const Error& error);        // the clients stay, and get the next one
    void endWithClients(const Error& error);  // they go with the link
    void loseFrames();

    Connections& table_;
    const Uuid peer_;
    std::map<Client, Secrecy> clients_;

    std::unique_ptr<bluetooth::Link> link_;
    std::unique_ptr<bluetooth::Link> parked_;  // the peer's call, while link_ is in its way
    Origin origin_ = Origin::here;
    bool up_ = false, raising_ = false, dropped_ = false, reviewDue_ = false;
    Instant begun_;
    LinkInfo info_;

    std::deque<Outgoing> waiting_, underWay_;
    std::size_t outgoingSize_ = 0;
    std::uint8_t nextNumber_ = 0;
    Reassembly incoming_;

    Timer incomingTimer_, outgoingTimer_, waitTimer_;
    Lifetime lifetime_;
};

}  // namespace nearby
