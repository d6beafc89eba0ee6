#pragma once

#include <list>
#include <map>

#include "platform/log/Log.h"
#include "platform/queues/Lifetime.h"
#include "vuvidir/nearby/Fragments.h"

namespace nearby {

class Connection;

inline constexpr Log link_log{"nearby_link"};
inline constexpr std::string_view framePort = "com.velmar.sharing.frames";

inline constexpr std::size_t connectionsMax = 32, strangersMax = 16;
inline constexpr std::size_t waitingSizeMax = 1 << 20;  // on one connection
inline constexpr Duration unfinishedLimit = 10s;        // for a frame that has begun to cross, in either direction

// What a client needs of the link. Only own and paired devices can have an encrypted one.
enum class Secrecy { plain, ifPossible, required };

struct LinkInfo {
    Uuid peer;
    bool encrypted = false;
    Date connectStart;  // when the link was asked for, or came in
    Duration connectTime{};
};

// The connections of one port: one for each peer, whoever opened it. The side that opened a link closes it with its
// last client, once all accepted frames are sent. A side that was called, and still has clients when the link ends,
// opens the next one; else its clients go with the link.
//
// Lives on its queue. Handlers and completions never run inside a call, and may call anything here; they must not
// destroy it. With its end the links die, and nothing more is called.
class Connections {
public:
    using Client = std::uint64_t;  // whatever tells the clients of one connection apart
    using Completion = std::function<void(const Error&)>;
    using FrameHandler = std::function<void(const LinkInfo&, const Frame&)>;

    struct Options {
        std::string_view port = framePort;
        Uuid ownIdentifier;                           // of two links that cross, that of the lower identifier stays
        std::function<bool(const Uuid&)> isKnown;     // an own or paired device; without it all are strangers
        std::function<bool(const LinkInfo&)> admits;  // a peer that calls; without it all are let in
        Duration waitLimit = forever;                 // of a frame, for its link
    };

    struct Observer {
        std::function<void(const LinkInfo&)> connected;
        std::function<void(const LinkInfo&, const Error&)> disconnected;  // after the link's last frame and completion
        std::function<void(const Uuid& peer)> clientsDropped;             // a link has ended for good, or never came
    };

    Connections(std::shared_ptr<Queue> queue, Options options);
    ~Connections();

    void setFrameHandler(std::uint8_t type, FrameHandler handler) { frameHandlers_[type] = std::move(handler); }
    Subscription observe(Observer observer);  // not to be cancelled inside one of its handlers

    // Opens the connection if need be. A client is there once, with the most that it has asked for. Fails when there
    // are too many connections.
    Result<void> addClient(const Uuid& peer, Client client, Secrecy secrecy);
    void removeClient(const Uuid& peer, Client client);
    void drop(const Uuid& peer);  // ends the connection with all its clients

    // Completes once: without an error when the peer has the whole frame, with kSFStatusTooLarge, or with
    // kSFStatusNoConnection. It waits for the link, and for its encryption if the client requires that. The client need
    // not have been added: then it answers on a connection that is there.
    void send(const Uuid& peer, Client client, Frame frame, Completion done = {});
    std::size_t room(const Uuid& peer) const;  // for payloads that may still be handed over

    std::optional<LinkInfo> link(const Uuid& peer) const;  // while it is up
    std::vector<Uuid> peers() const;
    std::string state() const;

    const std::shared_ptr<Queue> queue;

private:
    friend class Connection;

    Connection* find(const Uuid& peer) const;
    Connection* findOrAdd(const Uuid& peer);
    void accept(std::unique_ptr<bluetooth::Link> link);
    void completeLater(Completion done, std::int64_t status) const;

    const Options options_;
    std::map<std::uint8_t, FrameHandler> frameHandlers_;
    std::list<Observer> observers_;
    std::map<Uuid, std::unique_ptr<Connection>> connections_;
    bluetooth::LinkListener listener_;
    Lifetime lifetime_;
};

}  // namespace nearby
