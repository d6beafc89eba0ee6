/*
 * Routes the frames of the connections to the sessions they belong to, and writes the sessions'
 * own steps into frames. A session is found by its peer, this end's role and the opener's number.
 * An opening step for an unknown address makes a new session and offers it to the service that the
 * request names; other steps for unknown addresses are dropped. Changes of a link are passed to
 * the sessions with that peer. The tables have no lock and rely on the queue.
 */
#include "vuvidir/nearby/Sessions.h"

#include "vuvidir/Errors.h"

namespace nearby {

namespace {

// A step's payload is one byte for the step, four for the session's number in big-endian order,
// then the body. Number 258 is sent as 00 00 01 02, and the body starts at offset 5.
constexpr std::size_t sessionNumberSize = 4, stepHeadSize = 1 + sessionNumberSize;
// Sessions are clients from 1 on, so -1 can't be mistaken for one of them.
constexpr Connections::Client noSession = -1;

// An owner may still name a session from before a restart. What it sends there must not reach whoever came next.
constexpr std::uint64_t firstSessionIDMax = 1'000'000'000;

}  // namespace

// The initializers rely on the order in which the members are declared: `connections` takes the
// member `queue`, as the parameter has been moved from by then. For the same reason the random
// number comes from this->host and not from the parameter.
Sessions::Sessions(std::shared_ptr<Queue> ownQueue, Connections::Options options, SessionHost host)
    : queue(std::move(ownQueue)),
      host(std::move(host)),
      connections(queue, std::move(options)),
      lastSessionID_(this->host.device.random.below(firstSessionIDMax)) {
    // The role in an address is this end's own. What is sent to a service comes from the opener,
    // so this end is the server; what comes from a service is for a session opened here.
    connections.setFrameHandler(frameType::toService, [this](const LinkInfo& link, const Frame& frame) {
        received(link.peer, TlsRole::server, frame.payload);
    });
    connections.setFrameHandler(frameType::fromService, [this](const LinkInfo& link, const Frame& frame) {
        received(link.peer, TlsRole::client, frame.payload);
    });
    linkChanges_ = connections.observe({
        .connected = [this](const LinkInfo& link) { forEachWith(link.peer, &Session::linkCameUp); },
        .disconnected = [this](const LinkInfo& link, const Error&) { forEachWith(link.peer, &Session::linkEnded); },
        .clientsDropped =
            [this](const Uuid& peer) {
                forEachWith(peer, [](Session& session) { session.finish(SFStatusError(kSFStatusUnreachable)); });
            },
    });
}

Result<Subscription> Sessions::addService(const std::string& identifier, Called called) {
    queue->assertCurrent();
    if (identifier.empty()) return SFStatusError(kSFStatusParameter);
    if (!services_.try_emplace(identifier, std::move(called)).second) return SFStatusError(kSFStatusInUse);
    // The guard keeps a subscription that outlives this table from touching services_.
    return Subscription(lifetime_.guard([this, identifier] { services_.erase(identifier); }));
}

std::shared_ptr<PinJudge::Tries> Sessions::pinTriesOf(const std::string& service) {
    // A count is dropped when only this map still holds it and it has no wrong tries. One with
    // wrong tries stays, even when its service has gone.
    std::erase_if(pinTries_, [](const auto& each) { return each.second.use_count() == 1 && each.second->wrong == 0; });
    return pinTries_.try_emplace(service, std::make_shared<PinJudge::Tries>()).first->second;
}

// Both ends may number a session 1 for the same pair of devices; the role keeps the two addresses
// apart.
std::shared_ptr<Session> Sessions::makeSession(const Uuid& peer) { return add({peer, TlsRole::client, ++lastNumber_}); }

std::shared_ptr<Session> Sessions::add(const Session::Address& address) {
    queue->assertCurrent();
    return sessions_[address] = std::make_shared<Session>(*this, address, ++lastSessionID_);
}

void Sessions::forEachWith(const Uuid& peer, const std::function<void(Session&)>& visit) {
    // The sessions are collected first, because a visit may end one and so erase it from the map
    // during the walk. The copied pointers also keep each alive until its visit is over.
    std::vector<std::shared_ptr<Session>> found;
    for (const auto& [address, session] : sessions_)
        if (address.peer == peer) found.push_back(session);
    for (const auto& session : found) visit(*session);
}

// Steps for a session that is not there have crossed its end.
void Sessions::received(const Uuid& peer, TlsRole role, ByteView payload) {
    if (payload.size() < stepHeadSize) return;
    const auto step = static_cast<Step>(payload[0]);
    const auto number = static_cast<std::uint32_t>(readBigEndian(payload.subspan(1, sessionNumberSize)));
    const ByteView body = payload.subspan(stepHeadSize);
    // The temporary copy of the pointer keeps the session alive during the call, even if the step
    // makes it leave the table.
    if (const auto found = sessions_.find({peer, role, number}); found != sessions_.end())
        std::shared_ptr(found->second)->received(step, body);
    else if (step == Step::open && role == TlsRole::server)
        called({peer, role, number}, readFields(body));
}

void Sessions::called(const Session::Address& address, const Dictionary& request) {
    const auto service = services_.find(request.get("service", ""));
    const Error refusal =
        service == services_.end() ? SFStatusError(kSFStatusNotFound) : service->second(add(address), request).error();
    if (!refusal) return;
    // A refused session leaves the table before the peer is told, so the step is sent for
    // noSession. If the service was not found, no session was added and this erases nothing.
    forget(address);
    sendStep(address, noSession, Step::end, writeFields({{"status", refusal.code}}));
}

void Sessions::sendStep(const Session::Address& address, Connections::Client client, Step step, ByteView body,
                        Connections::Completion done) {
    Frame frame{address.role == TlsRole::client ? frameType::toService : frameType::fromService,
                {static_cast<std::uint8_t>(step)}};
    appendBigEndian(frame.payload, address.number, sessionNumberSize);
    append(frame.payload, body);
    connections.send(address.peer, client, std::move(frame), std::move(done));
}

std::string Sessions::state() const {
    std::string text = connections.state() + formatText("Services: %d\n", services_.size());
    for (const auto& [identifier, called] : services_) text += "    " + identifier + "\n";
    text += formatText("Sessions: %d\n", sessions_.size());
    for (const auto& [address, session] : sessions_)
        text +=
            formatText("    %d %@ %@: %@\n", session->info().sessionID, address.role == TlsRole::client ? "to" : "from",
                       address.peer, session->hasBegun() ? SFProofName(session->info().proof) : "opening");
    return text;
}

}  // namespace nearby
