/*
 * Ties one channel to a program's line: the constructor registers it under a new number, and the
 * destructor closes and removes it. Calls in between go through the channel's weak reference to
 * its line, and without a line send() answers false and unread() 0.
 */
#include "platform/ether/Client.h"

#include "platform/ether/ProgramLine.h"

namespace ether {

Client::Client(ServiceID service, std::shared_ptr<Queue> queue, Handlers handlers, std::shared_ptr<ProgramLine> line)
    : line_(std::move(line)),
      channel_(std::make_shared<Channel>(service, line_->newChannelNumber(), std::move(queue), std::move(handlers))) {
    line_->add(channel_);
}

Client::~Client() {
    channel_->closed = true;
    // Sent before remove(), while the channel is still registered with the line.
    send(CloseChannel{});
    line_->remove(channel_->number);
}

bool Client::connected() const { return channel_->connected; }

bool Client::send(std::uint8_t number, Dictionary fields) {
    const auto line = channel_->line.lock();
    return line && line->send({channel_->service, number, channel_->number, std::move(fields)});
}

std::size_t Client::unread() const {
    const auto line = channel_->line.lock();
    return line ? line->unread() : 0;
}

void Client::whenRead(Task handler) {
    const auto line = channel_->line.lock();
    if (!line) return;
    line->whenRead(weakly(channel_.get(), [asked = channel_->line, handler = std::move(handler)](Channel& channel) {
        channel.post([asked, handler](Channel& self) {
            // Runs only if the channel still has the line it asked about, so a handler from before
            // a loss is dropped even after a new connection.
            if (const auto held = asked.lock(); held && held == self.line.lock()) handler();
        });
    }));
}

}  // namespace ether
