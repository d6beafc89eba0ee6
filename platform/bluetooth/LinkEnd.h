#pragma once

#include <deque>

#include "platform/bluetooth/Link.h"
#include "platform/bluetooth/LinkChannel.h"

namespace bluetooth {

// What stands behind a Link. It is held while it calls out, so that a handler may destroy the Link. Lives on the queue
// of its channel.
class LinkEnd : public std::enable_shared_from_this<LinkEnd> {
public:
    LinkEnd(std::shared_ptr<LinkChannel> channel, const Uuid& peer);

    // From the Link.
    void send(Bytes packet, Link::Completion done);
    void encrypt(Link::Completion done);
    void close();
    void abandon();

    // From the channel.
    void opened(const ether::link::Opened& opened);
    void received(const ether::Frame& frame);
    void finish(const Error& error);

    bool isConnected() const { return link_ != 0 && channel_; }
    bool isEncrypted() const { return encrypted_; }

    const Uuid peer;
    Link::Handlers handlers;

private:
    struct Outgoing {
        Bytes packet;
        Link::Completion done;
    };

    Error refusal() const;
    void pump();
    void take(const Bytes& packet);
    void confirm();
    void confirmed(std::size_t count);
    void raised(const Error& error);
    void leave(int code);
    void completeLater(Link::Completion done, Error error);
    // The handler comes as a copy, since it may replace itself.
    void call(auto handler, const auto&... arguments) const;

    const std::shared_ptr<Queue> queue_;
    std::shared_ptr<LinkChannel> channel_;  // until it has left the link
    ether::link::Number link_ = 0;          // 0 until it is up
    bool encrypted_ = false, closing_ = false, abandoned_ = false;
    std::deque<Outgoing> outgoing_;  // all that have not completed ...
    std::size_t underWay_ = 0;       // ... and how many of them have left
    std::uint32_t unconfirmed_ = 0;  // packets of the other end
    std::vector<Link::Completion> raises_;
    bool finished_ = false;
};

}  // namespace bluetooth
