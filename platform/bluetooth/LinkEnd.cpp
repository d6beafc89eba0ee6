/*
 * Carries the packets of one link under a send window and reports to the handlers of the Link.
 * send() queues, pump() passes on as many as the window allows, and a Taken from the other end
 * completes the oldest and pumps again. close() refuses new work but lets queued packets leave
 * first, while abandon() leaves at once and silences the handlers. Leaving and finish() both drop
 * the channel, after which nothing more is sent.
 */
#include "platform/bluetooth/LinkEnd.h"

#include "platform/queues/Lifetime.h"

namespace bluetooth {

// queue_ is declared before channel_, so it is read before the pointer is moved away; in the other
// order this would dereference null.
LinkEnd::LinkEnd(std::shared_ptr<LinkChannel> channel, const Uuid& peer)
    : peer(peer), queue_(channel->queue), channel_(std::move(channel)) {}

void LinkEnd::call(auto handler, const auto&... arguments) const {
    if (handler && !abandoned_) handler(arguments...);
}

void LinkEnd::completeLater(Link::Completion done, Error error) {
    queue_->async(weakly(this, [done = std::move(done), error](LinkEnd& self) { self.call(done, error); }));
}

Error LinkEnd::refusal() const {
    queue_->assertCurrent();
    return closing_ || !channel_ ? posixError(posix::notConnected, "the link is closed") : Error();
}

void LinkEnd::send(Bytes packet, Link::Completion done) {
    if (const Error error = refusal()) return completeLater(std::move(done), error);
    if (packet.size() > packetSizeMax) return completeLater(std::move(done), posixError(posix::messageTooLong));
    outgoing_.push_back({std::move(packet), std::move(done)});
    pump();
}

void LinkEnd::encrypt(Link::Completion done) {
    if (const Error error = refusal()) return completeLater(std::move(done), error);
    if (encrypted_) return completeLater(std::move(done), {});
    raises_.push_back(std::move(done));
    // Later callers share the answer to the first. Before the link is up, opened() asks once for
    // all of them.
    if (isConnected() && raises_.size() == 1) channel_->send(ether::link::Encrypt{link_});
}

void LinkEnd::close() {
    if (refusal()) return;
    closing_ = true;
    pump();
}

void LinkEnd::abandon() {
    abandoned_ = true;
    leave(posix::connectionReset);
}

void LinkEnd::pump() {
    // The first underWay_ entries have left, so that index is the next to go. With 40 queued, 0 to
    // 31 leave; after a Taken of 5 the queue holds 35, and entries 27 to 31 follow.
    for (; isConnected() && underWay_ < std::min(outgoing_.size(), ether::link::window); ++underWay_)
        channel_->send(ether::link::Packet{link_, std::move(outgoing_[underWay_].packet)});
    // A closing end waits until all it sent is taken. If the link never came up, nothing is under
    // way, so it leaves at once and finish() fails what is queued.
    if (!closing_ || !channel_ || underWay_ > 0) return;
    leave(0);
    queue_->async(weakly(this, [](LinkEnd& self) { self.finish({}); }));
}

void LinkEnd::leave(int code) {
    if (!channel_) return;
    // Taken has to go before Ended, or sends of the other end would fail although their packets
    // arrived.
    confirm();
    if (link_) channel_->send(ether::link::Ended{link_, code});
    std::exchange(channel_, nullptr)->forget(link_);
}

void LinkEnd::opened(const ether::link::Opened& opened) {
    link_ = opened.link;
    encrypted_ = opened.encrypted;
    if (!raises_.empty()) channel_->send(ether::link::Encrypt{link_});
    pump();
    call(handlers.connected);
}

void LinkEnd::received(const ether::Frame& frame) {
    if (const auto packet = frame.as<ether::link::Packet>()) return take(packet->data);
    if (const auto taken = frame.as<ether::link::Taken>()) return confirmed(taken->count);
    if (frame.as<ether::link::Encrypted>()) return raised({});
    if (frame.as<ether::link::Stranger>()) return raised(posixError(posix::accessDenied, "the peer is a stranger"));
    if (const auto ended = frame.as<ether::link::Ended>())
        finish(ended->code ? posixError(static_cast<posix::Code>(ended->code)) : Error());
}

// Packets that come in one go are confirmed together.
void LinkEnd::take(const Bytes& packet) {
    if (unconfirmed_++ == 0) queue_->async(weakly(this, [](LinkEnd& self) { self.confirm(); }));
    call(handlers.received, packet);
}

void LinkEnd::confirm() {
    if (channel_ && unconfirmed_ > 0) channel_->send(ether::link::Taken{link_, std::exchange(unconfirmed_, 0)});
}

void LinkEnd::confirmed(std::size_t count) {
    std::vector<Link::Completion> completions;
    // Completions run only after the queue and the window are up to date, as they may send or
    // close. A count beyond what is under way is ignored.
    for (; count > 0 && underWay_ > 0; --count, --underWay_) {
        completions.push_back(std::move(outgoing_.front().done));
        outgoing_.pop_front();
    }
    pump();
    for (Link::Completion& done : completions) call(std::move(done), Error());
}

void LinkEnd::raised(const Error& error) {
    std::vector<Link::Completion> completions = std::exchange(raises_, {});
    if (!error && !std::exchange(encrypted_, true)) call(handlers.encrypted);
    for (Link::Completion& done : completions) call(std::move(done), error);
}

// Without an error, pending completions still get brokenPipe, while the ended handler gets no
// error. finished_ keeps that handler to one call even if this runs again.
void LinkEnd::finish(const Error& error) {
    if (channel_) std::exchange(channel_, nullptr)->forget(link_);
    const Error loss = error ? error : posixError(posix::brokenPipe, "the link was closed");
    for (Link::Completion& done : std::exchange(raises_, {})) call(std::move(done), loss);
    underWay_ = 0;
    for (Outgoing& outgoing : std::exchange(outgoing_, {})) call(std::move(outgoing.done), loss);
    // Behind the completions that were posted earlier.
    if (!std::exchange(finished_, true))
        queue_->async(
            weakly(this, [error](LinkEnd& self) { self.call(std::exchange(self.handlers, {}).ended, error); }));
}

}  // namespace bluetooth
