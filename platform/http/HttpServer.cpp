/*
 * Accepts network connections, puts TLS on them and gives each an HttpServerConnection for the
 * user and an HttpServerChannel for the traffic. The constructor listens at once; accept() first
 * asks makeRoom(), which may end an older connection or refuse the new one. The server holds
 * channels only weakly, so they end on their own and outlast invalidate().
 */
#include "platform/http/HttpServer.h"

#include <algorithm>
#include <map>

#include "platform/http/HttpServerChannel.h"
#include "platform/queues/Program.h"

HttpServer::HttpServer(HttpServerOptions options, HttpServerEvents events)
    : queue_(Program::current().mainQueue), options_(std::move(options)), events_(std::move(events)) {
    queue_->assertCurrent();
    Error error = listen().error();
    if (error.is(posix::domain, posix::addressInUse))
        error = {std::string(httpServerErrorDomain), httpServerError::portTaken, "The port is not available"};
    // Queued, so that the user hears of it only after the constructor has returned.
    if (error && events_.error) queue_->async(lifetime_.guard([tell = events_.error, error] { tell(error); }));
}

std::optional<std::uint16_t> HttpServer::port() const {
    return listener_ ? std::optional(listener_->port) : std::nullopt;
}

void HttpServer::invalidate() {
    if (std::exchange(invalidated_, true)) return;
    lifetime_.reset();
    listener_.reset();
    if (events_.invalidated) queue_->async(events_.invalidated);
}

Result<void> HttpServer::listen() {
    // The TLS context must exist before listening, as accept() dereferences it.
    tls_ = TRY(TlsContext::server(
        options_.identity ? *options_.identity : SigningIdentity::selfSigned("Anonymous", queue_->engine.wallTime())));
    listener_ = TRY(Network::current()->listen(options_.port, options_.interface, queue_,
                                               [this](NetworkConnection incoming) { accept(std::move(incoming)); }));
    return {};
}

void HttpServer::accept(NetworkConnection incoming) {
    if (!makeRoom(incoming.remote.host)) return;
    const auto connection = std::make_shared<HttpServerConnection>(incoming.remote, events_.closed);
    const auto channel =
        std::make_shared<HttpServerChannel>(connection, TlsStream::accept(std::move(incoming.stream), *tls_), options_);
    connection->attach(channel);
    // Appending keeps the oldest first, which makeRoom() relies on.
    channels_.push_back({incoming.remote.host, channel});
    // Told last, when the connection is attached and can be used from inside the callback.
    if (const auto opened = events_.opened) opened(connection);
}

// Peers that say nothing, say it slowly or come in great numbers must not keep the others out.
bool HttpServer::makeRoom(const std::string& address) {
    std::erase_if(channels_, [](const Open& open) { return open.channel.expired(); });
    std::map<std::string_view, std::size_t> held;
    for (const Open& open : channels_) ++held[open.address];
    const bool hasItsShare = held[address] >= options_.connectionsOfAnAddressMax;
    if (!hasItsShare && channels_.size() < options_.connectionsMax) return true;

    // The tuple ranks by its first difference: the newcomer's own address if that has its share,
    // then the address holding most, then not wanted, then not serving. Among equals max_element
    // gives the first, hence the oldest.
    const auto loser = std::ranges::max_element(channels_, {}, [&](const Open& open) {
        const auto channel = open.channel.lock();
        return std::tuple(hasItsShare && open.address == address, held[open.address], !channel || !channel->isWanted(),
                          !channel || !channel->isServing());
    });
    if (const auto channel = loser->channel.lock()) {
        // If the loser is wanted and its address holds 3, a newcomer whose address holds 2
        // replaces it, but one whose address holds 3 is turned away.
        if (channel->isWanted() && held[loser->address] <= held[address]) return false;
        channel->queue->async([channel] { channel->abort(posixError(posix::noBuffers)); });
    }
    // Erased at once, since the abort may run later and the place must not be counted until then.
    channels_.erase(loser);
    return true;
}
