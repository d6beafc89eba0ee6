#include "Daemon/core/streams/SDStreamHandler.h"

#include "Daemon/metrics/DaemonMetrics.h"
#include "Daemon/status/SDVelmarIDTrust.h"
#include "platform/kondu/Holdings.h"
#include "platform/queues/Engine.h"
#include "platform/queues/Program.h"
#include "platform/values/RecordFields.h"
#include "vuvidir/Logs.h"
#include "vuvidir/NodeKinds.h"

namespace {

using FrameType = SDCompanionStream::Type;

constexpr std::string_view dataKey = "data";

}  // namespace

SDStreamHandler::SDStreamHandler(std::shared_ptr<Queue> queue, SigningIdentity identity,
                                 std::function<void(SDStreamHandler&)> finished)
    : queue_(std::move(queue)),
      identity_(std::move(identity)),
      finished_(std::move(finished)),
      limit_(queue_, [this] { cut(posixError(posix::timedOut)); }) {
    limit_.arm(acceptLimit);
}

void SDStreamHandler::answer(std::unique_ptr<Stream> incoming, FindService findService) {
    const auto context = TlsContext::server(SDTrustChainForIdentity(identity_));
    if (!context) return cut(context.error());
    state_ = State::awaitingRequest;
    findService_ = std::move(findService);
    use(TlsStream::accept(std::move(incoming), *context));
}

void SDStreamHandler::call(std::shared_ptr<Network> network, ServiceDiscovery& discovery, SFCompanionTicket ticket,
                           std::shared_ptr<const StreamOwner> owner, std::shared_ptr<SFCompanionStreamEnd> clientsEnd,
                           SFCompanionStreamReply reply) {
    service_ = ticket.service;
    clientsEnd_ = std::move(clientsEnd);
    opened_ = std::move(reply);
    if (!belongTo(std::move(owner))) return;
    dialer_ =
        std::make_unique<ServiceDialer>(queue_, std::move(network), [this, ticket](Result<NetworkConnection> made) {
            made ? connected(std::move(made->stream), ticket) : cut(made.error());
        });
    const ServiceInstance instance{ticket.name, std::string(kSDCompanionServiceType), std::string(kSFLocalDomain)};
    if (const Error error = dialer_->dial(discovery, instance).error()) cut(error);
}

bool SDStreamHandler::belongTo(std::shared_ptr<const StreamOwner> owner) {
    constexpr kondu::Holdings::Kind streams{"companion streams", perProcessMax};
    owner_ = std::move(owner);
    auto place = queue_->program.shared<kondu::Holdings>()->take(owner_->process, streams);
    if (place)
        place_ = std::move(*place);
    else
        cut(posixError(posix::noMemory, "the program has too many streams"));
    return place.has_value();
}

// The request waits for the handshake, so only a device of this account sees the token.
void SDStreamHandler::connected(std::unique_ptr<Stream> lower, const SFCompanionTicket& ticket) {
    state_ = State::awaitingAccept;
    use(TlsStream::connect(std::move(lower),
                           {.trust = [this](const CertificateChain& chain) { return isOwnAccount(chain); },
                            .identity = [this] { return SDTrustChainForIdentity(identity_); }}));
    stream_->send(FrameType::request, recordFields::encode(ticket));
}

void SDStreamHandler::use(TlsStream::Layer layer) {
    tls_ = std::move(layer.tls);
    stream_ = std::make_unique<SDCompanionStream>(std::move(layer.stream));
    stream_->start(queue_, {.mayRead = [this] { return mayRead(); },
                            .frame = [this](FrameType type, Dictionary fields) { received(type, std::move(fields)); },
                            .ended =
                                [this](const Error& error) {
                                    if (state_ != State::draining)
                                        return cut(error ? error : posixError(posix::connectionReset));
                                    stream_->whenSent(weakly(this, [](SDStreamHandler& self) { self.cut({}); }));
                                }});
}

bool SDStreamHandler::isOwnAccount(const CertificateChain& chain) const {
    const auto account = identity_.certificate().commonName();
    return account && SDVelmarIDAuthenticateCertificateChainSync(chain, SDVelmarIDVerifiedIdentity{*account});
}

bool SDStreamHandler::mayRead() {
    if (!peerIsProven_ && !(peerIsProven_ = isOwnAccount(tls_->peerChain()))) {
        cut(posixError(posix::accessDenied));
        return false;
    }
    return state_ != State::awaitingClient && unconfirmedByClient_ + writeSizeMax <= unconfirmedMax;
}

void SDStreamHandler::received(FrameType type, Dictionary fields) {
    if (state_ == State::awaitingRequest && type == FrameType::request)
        return requested(recordFields::decode<SFCompanionTicket>(fields));
    if (state_ == State::awaitingAccept && type == FrameType::accept) {
        becomeOpen();
        return std::exchange(opened_, nullptr)(shared_from_this(), {});
    }
    Bytes* data = fields[dataKey].as<Bytes>();
    if (state_ == State::open && type == FrameType::data && data && data->size() <= writeSizeMax)
        return deliver(std::move(*data));
    if (state_ != State::open || type != FrameType::close) return cut(posixError(posix::protocolError));

    // Closing the socket before the peer has finished could lose what it has not read yet.
    sendClose();
    state_ = State::draining;
    stream_->finish();
    tellClient({});
}

void SDStreamHandler::requested(const SFCompanionTicket& ticket) {
    const auto service = findService_(ticket);
    if (!service) return cut(posixError(posix::noSuchFile, "no service has that ticket"));
    state_ = State::awaitingClient;
    service_ = ticket.service;
    if (!belongTo(service->owner)) return;
    service->client->streamOpened(shared_from_this(),
                                  [self = shared_from_this()](std::shared_ptr<SFCompanionStreamEnd> end, Error error) {
                                      if (!end) return self->cut(error ? error : posixError(posix::connectionRefused));
                                      if (self->state_ != State::awaitingClient)
                                          return end->close(posixError(posix::connectionReset));
                                      self->clientsEnd_ = std::move(end);
                                      self->stream_->send(FrameType::accept);
                                      self->becomeOpen();
                                      self->stream_->resume();
                                  });
}

void SDStreamHandler::becomeOpen() {
    state_ = State::open;
    openedAt_ = queue_->engine.now();
    limit_.cancel();
}

void SDStreamHandler::deliver(Bytes data) {
    if (!clientsEnd_) return;
    const std::size_t cost = costOfWrite(data.size());
    bytesTransferred_ += std::ssize(data);
    unconfirmedByClient_ += cost;
    clientsEnd_->write(std::move(data), weakly(this, [cost](SDStreamHandler& self, const Error&) {
                           self.unconfirmedByClient_ -= cost;
                           self.stream_->resume();
                       }));
}

void SDStreamHandler::write(Bytes data, kondu::Reply<Error> confirmed) {
    queue_->assertCurrent();
    const std::size_t size = data.size(), cost = costOfWrite(size);
    if (state_ != State::open || closeSent_) return confirmed(posixError(posix::brokenPipe));
    if (size > writeSizeMax || unsent_ + cost > unconfirmedMax) {
        confirmed(posixError(posix::noBuffers));
        return cut(posixError(posix::noBuffers));
    }
    if (!stream_->send(FrameType::data, {{dataKey, std::move(data)}})) {
        confirmed(posixError(posix::brokenPipe));
        return cut(posixError(posix::brokenPipe));
    }
    bytesTransferred_ += size;
    unsent_ += cost;
    stream_->whenSent(weakly(this, [cost, confirmed](SDStreamHandler& self) {
        self.unsent_ -= cost;
        confirmed(self.state_ == State::over ? posixError(posix::brokenPipe) : Error{});
    }));
}

void SDStreamHandler::close(Error error) {
    queue_->assertCurrent();
    if (state_ == State::draining) return;
    error || state_ != State::open ? cut(posixError(posix::cancelled)) : sendClose();
}

void SDStreamHandler::sendClose() {
    if (std::exchange(closeSent_, true)) return;
    stream_->send(FrameType::close);
    limit_.arm(closeLimit);
}

void SDStreamHandler::ownerHasGone() {
    clientsEnd_ = nullptr;
    if (!closeSent_) cut(posixError(posix::cancelled));
}

void SDStreamHandler::tellClient(const Error& error) {
    const auto clientsEnd = std::exchange(clientsEnd_, nullptr);
    if (opened_) return std::exchange(opened_, nullptr).fail(error);
    if (clientsEnd) clientsEnd->close(error);
}

void SDStreamHandler::cut(const Error& error) {
    if (std::exchange(state_, State::over) == State::over) return;
    if (error) daemon_log.info("A companion stream has ended: %@", error);
    limit_.cancel();
    dialer_ = nullptr;
    if (stream_) stream_->close();
    tellClient(error);
    if (openedAt_)
        logConnectBackStreams(owner_->bundleID, bytesTransferred_, toSeconds(queue_->engine.now() - *openedAt_));
    queue_->async([self = shared_from_this()] { self->finished_(*self); });
}

std::string SDStreamHandler::description() const {
    if (!owner_) return "Stream: not accepted";
    return formatText("Stream: %@ of %@, %d bytes", service_, owner_->bundleID, bytesTransferred_);
}
