#include "vuvidir/nearby/Connection.h"

#include "platform/queues/Engine.h"
#include "vuvidir/Errors.h"

namespace nearby {

namespace {

const Bytes welcomePacket(fragmentHeadSize, 0);
constexpr std::size_t frameOverhead = 128;  // empty frames take memory too

std::size_t costOf(const Frame& frame) { return frame.payload.size() + frameOverhead; }

}  // namespace

Connection::Connection(Connections& table, const Uuid& peer)
    : table_(table),
      peer_(peer),
      incomingTimer_(table.queue, [this] { fail(posixError(posix::timedOut, "the peer's message does not end")); }),
      outgoingTimer_(table.queue, [this] { fail(posixError(posix::timedOut, "the peer takes no more")); }),
      waitTimer_(table.queue, [this] { giveUpWaiting(); }) {}

void Connection::addClient(Client client, Secrecy secrecy) {
    clients_[client] = std::max(clients_[client], secrecy);
    if (secrecy != Secrecy::plain) raiseIfWanted();
    reviewSoon();
}

void Connection::removeClient(Client client) {
    clients_.erase(client);
    reviewSoon();
}

void Connection::drop() {
    dropped_ = true;
    reviewSoon();
}

void Connection::reviewSoon() {
    if (std::exchange(reviewDue_, true)) return;
    table_.queue->async(lifetime_.guard([this] {
        reviewDue_ = false;
        review();
    }));
}

void Connection::review() {
    if (std::exchange(dropped_, false)) {
        parked_.reset();
        endWithClients(SFStatusError(kSFStatusCancelled));
    } else if (link_ && origin_ == Origin::here && clients_.empty() &&
               (!up_ || waiting_.size() + underWay_.size() == 0)) {
        link_->close();
        loseLink({});
    } else if (!link_ && parked_) {
        adopt(std::move(parked_));
    } else if (!link_ && !clients_.empty()) {
        dial();
    } else if (!link_ && !waiting_.empty()) {
        loseFrames();
        reviewSoon();
    } else if (!link_) {
        table_.connections_.erase(Uuid(peer_));
    }
}

void Connection::dial() {
    const auto encryption =
        secrecyWanted() == Secrecy::required ? bluetooth::Encryption::yes : bluetooth::Encryption::no;
    use(bluetooth::Link::connect(table_.queue, peer_, table_.options_.port, encryption, {}), Origin::here);
}

// A peer that calls over a link that is up has ended that one, and the word of it is on its way.
void Connection::called(std::unique_ptr<bluetooth::Link> link) {
    if (!link_ || (!up_ && peer_ < table_.options_.ownIdentifier)) return adopt(std::move(link));
    parked_ = std::move(link);
    parked_->setHandlers(
        {.received = [this](const Bytes&) { parked_.reset(); }, .ended = [this](const Error&) { parked_.reset(); }});
}

void Connection::adopt(std::unique_ptr<bluetooth::Link> link) {
    use(std::move(link), Origin::peer);
    link_->send(welcomePacket);
    cameUp();
}

void Connection::use(std::unique_ptr<bluetooth::Link> link, Origin origin) {
    const Engine& engine = table_.queue->engine;
    if (!link_) {
        begun_ = engine.now();
        info_ = {.peer = peer_, .connectStart = engine.wallTime()};
    }
    link_ = std::move(link);
    origin_ = origin;
    link_->setHandlers({.received = [this](const Bytes& packet) { received(packet); },
                        .ended =
                            [this](const Error& error) {
                                origin_ == Origin::peer || parked_ ? loseLink(error) : endWithClients(error);
                            }});
}

void Connection::cameUp() {
    up_ = true;
    info_.connectTime = table_.queue->engine.now() - begun_;
    waitTimer_.cancel();
    link_log.info("Connected to %@", peer_);
    raiseIfWanted();
    pump();
    for (const Connections::Observer& observer : table_.observers_)
        if (observer.connected) observer.connected(info());
}

Secrecy Connection::secrecyWanted() const {
    Secrecy most = Secrecy::plain;
    for (const auto& [client, secrecy] : clients_) most = std::max(most, secrecy);
    return most;
}

void Connection::raiseIfWanted() {
    if (!up_ || raising_ || link_->isEncrypted() || secrecyWanted() == Secrecy::plain) return;
    raising_ = true;
    link_->encrypt([this](const Error&) {
        raising_ = false;
        pump();
    });
}

void Connection::received(const Bytes& packet) {
    if (!up_) return packet == welcomePacket ? cameUp() : fail(posixError(posix::protocolError, "no welcome"));
    const auto frame = incoming_.take(packet);
    if (!frame) return fail(frame.error());
    if (!*frame) {
        if (!incomingTimer_.armed()) incomingTimer_.arm(unfinishedLimit);
        return;
    }
    incomingTimer_.cancel();
    const auto row = table_.frameHandlers_.find((*frame)->type);
    if (row == table_.frameHandlers_.end()) return link_log.debug("No handler for frame type %d", (*frame)->type);
    const Connections::FrameHandler handler = row->second;
    handler(info(), **frame);
}

bool Connection::takes(const Frame& frame) const {
    const bool isWanted = !clients_.empty() || (up_ && origin_ == Origin::peer);
    return isWanted && outgoingSize_ + costOf(frame) <= waitingSizeMax;
}

std::size_t Connection::room() const {
    return waitingSizeMax - std::min(waitingSizeMax, outgoingSize_ + frameOverhead);
}

void Connection::send(Client client, Frame frame, Completion done) {
    const auto found = clients_.find(client);
    const bool needsEncryption = found != clients_.end() && found->second == Secrecy::required;
    const Instant deadline = later(table_.queue->engine.now(), table_.options_.waitLimit);
    outgoingSize_ += costOf(frame);
    waiting_.push_back({std::move(frame), needsEncryption, deadline, std::move(done)});
    if (!up_ && waiting_.size() == 1 && deadline != Instant::max()) waitTimer_.armAt(deadline);
    pump();
}

void Connection::pump() {
    for (; up_ && !raising_ && !waiting_.empty(); waiting_.pop_front()) {
        Outgoing& next = waiting_.front();
        if (next.needsEncryption && !link_->isEncrypted()) {
            outgoingSize_ -= costOf(next.frame);
            table_.completeLater(std::move(next.done), kSFStatusNoConnection);
            reviewSoon();
            continue;
        }
        std::vector<Bytes> fragments = cutIntoFragments(next.frame, nextNumber_++);
        for (Bytes& fragment : std::span(fragments).first(fragments.size() - 1)) link_->send(std::move(fragment));
        link_->send(std::move(fragments.back()), [this](const Error& error) {
            if (!error) sent();
        });
        if (underWay_.empty()) outgoingTimer_.arm(unfinishedLimit);
        underWay_.push_back(std::move(next));
    }
}

void Connection::sent() {
    const Outgoing oldest = std::move(underWay_.front());
    underWay_.pop_front();
    outgoingSize_ -= costOf(oldest.frame);
    underWay_.empty() ? outgoingTimer_.cancel() : outgoingTimer_.arm(unfinishedLimit);
    if (clients_.empty()) reviewSoon();
    if (oldest.done) oldest.done({});
}

void Connection::giveUpWaiting() {
    for (; !waiting_.empty() && waiting_.front().deadline <= table_.queue->engine.now(); waiting_.pop_front()) {
        outgoingSize_ -= costOf(waiting_.front().frame);
        table_.completeLater(std::move(waiting_.front().done), kSFStatusNoConnection);
    }
    if (!waiting_.empty()) return waitTimer_.armAt(waiting_.front().deadline);
    parked_ ? loseLink({}) : endWithClients(SFStatusError(kSFStatusTimeout));
}

void Connection::fail(const Error& error) {
    link_log.warning("### Ending the link with %@: %{public}@", peer_, error);
    endWithClients(error);
}

void Connection::loseLink(const Error& error) {
    const LinkInfo ended = info();
    const bool wasUp = std::exchange(up_, false);
    link_.reset();
    raising_ = false;
    incoming_ = {};
    incomingTimer_.cancel();
    outgoingTimer_.cancel();
    reviewSoon();
    if (!wasUp && !clients_.empty()) return;  // nothing has left yet, and the peer's own call is next

    loseFrames();
    if (!wasUp) return;
    link_log.info("Disconnected from %@: %@", peer_, error);
    for (const Connections::Observer& observer : table_.observers_)
        if (observer.disconnected) observer.disconnected(ended, error);
}

void Connection::endWithClients(const Error& error) {
    clients_.clear();
    loseLink(error);
    for (const Connections::Observer& observer : table_.observers_)
        if (observer.clientsDropped) observer.clientsDropped(peer_);
}

void Connection::loseFrames() {
    waitTimer_.cancel();
    outgoingSize_ = 0;
    const std::deque<Outgoing> lost[] = {std::exchange(underWay_, {}), std::exchange(waiting_, {})};
    for (const auto& frames : lost)
        for (const Outgoing& outgoing : frames)
            if (outgoing.done) outgoing.done(SFStatusError(kSFStatusNoConnection));
}

LinkInfo Connection::info() const {
    LinkInfo now = info_;
    now.encrypted = link_ && link_->isEncrypted();
    return now;
}

std::string Connection::state() const {
    return formatText("%@: %@, %@, opened %@, %d clients, %d frames to send", peer_, up_ ? "up" : "waiting",
                      info().encrypted ? "encrypted" : "plain", origin_ == Origin::here ? "here" : "by the peer",
                      clients_.size(), waiting_.size() + underWay_.size());
}

}  // namespace nearby
