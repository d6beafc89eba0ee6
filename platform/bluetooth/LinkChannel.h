#pragma once

#include <map>

#include "platform/bluetooth/LinkMessages.h"
#include "platform/ether/Client.h"

namespace bluetooth {

class LinkEnd;

// A channel to the link service: says what it is for after each loss of the neighbourhood, and hands frames to the ends
// that it carries. Those and a listener share it. Lives on its queue.
class LinkChannel : public std::enable_shared_from_this<LinkChannel> {
public:
    using Incoming = std::function<void(std::shared_ptr<LinkEnd>)>;

    explicit LinkChannel(std::shared_ptr<Queue> queue);

    // One of the two, once.
    void connect(ether::link::Connect request, std::weak_ptr<LinkEnd> end);
    void listen(ether::link::Listen request, Incoming incoming);
    void stopListening();

    void send(const ether::Message auto& message) { client_.send(message); }
    void forget(ether::link::Number link) { ends_.erase(link); }

    const std::shared_ptr<Queue> queue;

private:
    void restate();
    void received(const ether::Frame& frame);
    void opened(const ether::link::Opened& opened);
    void lost();

    std::optional<ether::link::Connect> connecting_;  // its end is that of the link 0 meanwhile
    std::optional<ether::link::Listen> listening_;
    Incoming incoming_;
    std::map<ether::link::Number, std::weak_ptr<LinkEnd>> ends_;
    ether::Client client_;
};

}  // namespace bluetooth
