#include "platform/http/HttpServer.h"

#include "platform/http/HttpServerChannel.h"
#include "platform/queues/Program.h"

HttpServer::HttpServer(HttpServerOptions options, HttpServerEvents events)
    : queue_(Program::current().mainQueue), options_(std::move(options)), events_(std::move(events)) {
    queue_->assertCurrent();
    Error error = listen().error();
    if (error.is(posix::domain, posix::addressInUse))
        error = {std::string(httpServerErrorDomain), httpServerError::portTaken, "The port is not available"};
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
    tls_ = TRY(TlsContext::server(
        options_.identity ? *options_.identity : SigningIdentity::selfSigned("Anonymous", queue_->engine.wallTime())));
    listener_ = TRY(Network::current()->listen(options_.port, options_.interface, queue_,
                                               [this](NetworkConnection incoming) { accept(std::move(incoming)); }));
    return {};
}

void HttpServer::accept(NetworkConnection incoming) {
    if (!makeRoom()) return;
    const auto connection = std::make_shared<HttpServerConnection>(incoming.remote, events_.closed);
    const auto channel =
        std::make_shared<HttpServerChannel>(connection, TlsStream::accept(std::move(incoming.stream), *tls_), options_);
    connection->attach(channel);
    channels_.push_back(channel);
    if (const auto opened = events_.opened) opened(connection);
}

// Peers that say nothing, or say it slowly, must not keep the others out.
bool HttpServer::makeRoom() {
    std::erase_if(channels_, [](const auto& channel) { return channel.expired(); });
    if (channels_.size() < options_.connectionsMax) return true;
    for (auto place = channels_.begin(); place != channels_.end(); ++place) {
        const auto channel = place->lock();
        if (channel && channel->isServing()) continue;
        if (channel) channel->queue->async([channel] { channel->abort(posixError(posix::noBuffers)); });
        channels_.erase(place);
        return true;
    }
    return false;
}
