/*
 * Gives programs the two ends of a connection as plain objects, Link and LinkListener, and passes
 * their calls to a shared LinkEnd or LinkChannel that does the work. Those may outlive the
 * objects, so both destructors tell them explicitly to stop.
 */
#include "platform/bluetooth/Link.h"

#include "platform/bluetooth/LinkEnd.h"

namespace bluetooth {

std::unique_ptr<Link> Link::connect(std::shared_ptr<Queue> queue, const Uuid& peer, std::string_view port,
                                    Encryption encryption, Handlers handlers) {
    CHECK(port.size() <= portSizeMax);
    const auto channel = std::make_shared<LinkChannel>(std::move(queue));
    const auto end = std::make_shared<LinkEnd>(channel, peer);
    // In place before the channel gets the end, so that no event can find them missing.
    end->handlers = std::move(handlers);
    channel->connect({peer, std::string(port), encryption == Encryption::yes}, end);
    // The constructor is private, which make_unique could not reach.
    return std::unique_ptr<Link>(new Link(end));
}

Link::~Link() { end_->abandon(); }

void Link::setHandlers(Handlers handlers) { end_->handlers = std::move(handlers); }

const Uuid& Link::peer() const { return end_->peer; }

bool Link::isConnected() const { return end_->isConnected(); }

bool Link::isEncrypted() const { return end_->isEncrypted(); }

void Link::send(Bytes packet, Completion done) { end_->send(std::move(packet), std::move(done)); }

void Link::encrypt(Completion done) { end_->encrypt(std::move(done)); }

void Link::close() { end_->close(); }

LinkListener::LinkListener(std::shared_ptr<Queue> queue, std::string_view port, Accepted accepted)
    : channel_(std::make_shared<LinkChannel>(std::move(queue))) {
    CHECK(port.size() <= portSizeMax);
    // Each new end is wrapped in a Link at once. If the handler drops it, ~Link() abandons the
    // end, and that is how a link is refused.
    channel_->listen({std::string(port)}, [accepted = std::move(accepted)](std::shared_ptr<LinkEnd> end) {
        accepted(std::unique_ptr<Link>(new Link(std::move(end))));
    });
}

LinkListener::~LinkListener() { channel_->stopListening(); }

}  // namespace bluetooth
