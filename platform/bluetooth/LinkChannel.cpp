/*
 * Shares one client of the link service among link ends and hands each frame to the end with its
 * link number. connect() and listen() only note what is wanted; restate() sends it whenever the
 * client connects, so a pending request outlasts a loss. The asking end waits under number 0 until
 * Opened brings the real one.
 */
#include "platform/bluetooth/LinkChannel.h"

#include "platform/bluetooth/LinkEnd.h"

namespace bluetooth {

LinkChannel::LinkChannel(std::shared_ptr<Queue> linkQueue)
    : queue(std::move(linkQueue)),
      client_(ether::ServiceID::link, queue,
              {.connected = [this] { restate(); },
               .received = [this](const ether::Frame& frame) { shared_from_this()->received(frame); },
               .lost = [this](const Error&) { shared_from_this()->lost(); }}) {}

void LinkChannel::connect(ether::link::Connect request, std::weak_ptr<LinkEnd> end) {
    queue->assertCurrent();
    connecting_ = std::move(request);
    ends_[0] = std::move(end);
}

void LinkChannel::listen(ether::link::Listen request, Incoming incoming) {
    queue->assertCurrent();
    listening_ = std::move(request);
    incoming_ = std::move(incoming);
}

void LinkChannel::stopListening() {
    listening_.reset();
    incoming_ = nullptr;
    send(ether::link::StopListening{});
}

void LinkChannel::restate() {
    if (connecting_) send(*connecting_);
    if (listening_) send(*listening_);
}

void LinkChannel::received(const ether::Frame& frame) {
    if (const auto link = frame.as<ether::link::Opened>()) return opened(*link);
    const auto found = ends_.find(frame.fields.get("link", ether::link::Number{0}));
    if (const auto end = found == ends_.end() ? nullptr : found->second.lock()) end->received(frame);
}

void LinkChannel::opened(const ether::link::Opened& opened) {
    std::shared_ptr<LinkEnd> end;
    // Clearing the request keeps restate() from asking for a second link, and the end moves from
    // key 0 to its real number.
    if (std::exchange(connecting_, std::nullopt))
        end = std::exchange(ends_, {})[0].lock();
    else if (listening_)
        end = std::make_shared<LinkEnd>(shared_from_this(), opened.peer);
    if (!end) return send(ether::link::Ended{opened.link});
    ends_[opened.link] = end;
    end->opened(opened);
    if (const Incoming incoming = incoming_) incoming(end);
}

void LinkChannel::lost() {
    // No link is up yet, so the end stays at 0 and the next restate() asks again.
    if (connecting_) return;
    // finish() calls forget(), which would erase from the map under iteration, so the map is
    // emptied first.
    for (const auto& [link, weak] : std::exchange(ends_, {}))
        if (const auto end = weak.lock()) end->finish(posixError(posix::connectionReset, "the neighbourhood was lost"));
}

}  // namespace bluetooth
