/*
 * Keeps at most one Connection for each peer in a map and hands calls on to it. A link that comes
 * in or a new client can create an entry, while sending, removing, dropping and asking only look
 * one up and do little or nothing when it is absent. The lookup asserts that it runs on the
 * table's queue, so calls that go through it have to be made there. Failures of a send are
 * reported through the queue, never from inside the call.
 */
#include "vuvidir/nearby/Connections.h"

#include <algorithm>

#include "vuvidir/Errors.h"
#include "vuvidir/nearby/Connection.h"

namespace nearby {

// The parameter has been moved from by the time the listener is made, so the listener takes the
// member queue, which is declared first and therefore ready.
Connections::Connections(std::shared_ptr<Queue> ownQueue, Options options)
    : queue(std::move(ownQueue)),
      options_(std::move(options)),
      listener_(queue, options_.port, [this](std::unique_ptr<bluetooth::Link> link) { accept(std::move(link)); }) {}

Connections::~Connections() = default;

Subscription Connections::observe(Observer observer) {
    // A place in a std::list stays valid while other observers come and go, so the subscription
    // can erase exactly its own entry.
    const auto place = observers_.insert(observers_.end(), std::move(observer));
    return Subscription(lifetime_.guard([this, place] { observers_.erase(place); }));
}

Connection* Connections::find(const Uuid& peer) const {
    queue->assertCurrent();
    const auto found = connections_.find(peer);
    return found == connections_.end() ? nullptr : found->second.get();
}

// Returns null when the table is full. A peer that has a connection gets it even then, because the
// limits are checked only for a new one.
Connection* Connections::findOrAdd(const Uuid& peer) {
    if (Connection* connection = find(peer)) return connection;
    const auto isStranger = [&](const Uuid& identifier) { return !options_.isKnown || !options_.isKnown(identifier); };
    const std::size_t strangers = std::ranges::count_if(peers(), isStranger);
    // With 16 strangers in the table a 17th is refused, but a known peer still gets in until there
    // are 32 connections in all. Without isKnown each peer counts as a stranger, so 16 is then the
    // limit.
    if (connections_.size() >= connectionsMax || (strangers >= strangersMax && isStranger(peer))) {
        link_log.warning("### Too many connections for one with %@", peer);
        return nullptr;
    }
    return (connections_[peer] = std::make_unique<Connection>(*this, peer)).get();
}

// The caller is judged before findOrAdd, so that a refused one takes up no place. On both refusals
// the link is destroyed with the parameter.
void Connections::accept(std::unique_ptr<bluetooth::Link> link) {
    if (options_.admits && !options_.admits({.peer = link->peer(), .encrypted = link->isEncrypted()})) return;
    if (Connection* connection = findOrAdd(link->peer())) connection->called(std::move(link));
}

Result<void> Connections::addClient(const Uuid& peer, Client client, Secrecy secrecy) {
    Connection* connection = findOrAdd(peer);
    if (!connection) return SFStatusError(kSFStatusNoResources);
    connection->addClient(client, secrecy);
    return {};
}

void Connections::removeClient(const Uuid& peer, Client client) {
    if (Connection* connection = find(peer)) connection->removeClient(client);
}

void Connections::drop(const Uuid& peer) {
    if (Connection* connection = find(peer)) connection->drop();
}

void Connections::send(const Uuid& peer, Client client, Frame frame, Completion done) {
    // Size comes first: an oversized frame gets kSFStatusTooLarge even where there is no
    // connection.
    if (frame.payload.size() > payloadSizeMax) return completeLater(std::move(done), kSFStatusTooLarge);
    Connection* connection = find(peer);
    if (!connection || !connection->takes(frame)) return completeLater(std::move(done), kSFStatusNoConnection);
    connection->send(client, std::move(frame), std::move(done));
}

// Goes through the queue so that a completion cannot run inside the caller's own send. An empty
// completion queues nothing.
void Connections::completeLater(Completion done, std::int64_t status) const {
    if (done) queue->async(lifetime_.guard([done = std::move(done), status] { done(SFStatusError(status)); }));
}

std::size_t Connections::room(const Uuid& peer) const {
    const Connection* connection = find(peer);
    return connection ? connection->room() : 0;
}

std::optional<LinkInfo> Connections::link(const Uuid& peer) const {
    const Connection* connection = find(peer);
    return connection && connection->isUp() ? std::optional(connection->info()) : std::nullopt;
}

std::vector<Uuid> Connections::peers() const {
    std::vector<Uuid> all;
    for (const auto& [peer, connection] : connections_) all.push_back(peer);
    return all;
}

std::string Connections::state() const {
    std::string text = formatText("Connections: %d\n", connections_.size());
    for (const auto& [peer, connection] : connections_) text += "    " + connection->state() + "\n";
    return text;
}

}  // namespace nearby
