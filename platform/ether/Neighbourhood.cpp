/*
 * Keeps one radio for each joined stream and passes advertisements between them. Delivery is tried
 * when an advertisement arrives and again when a scan starts, so either may come first. Each radio
 * goes when its line is lost.
 */
#include "platform/ether/Neighbourhood.h"

#include <algorithm>

namespace ether {

Neighbourhood::Neighbourhood(std::shared_ptr<Queue> queue, Task emptied)
    : queue_(std::move(queue)), emptied_(std::move(emptied)) {}

void Neighbourhood::join(std::unique_ptr<Stream> stream) {
    queue_->assertCurrent();
    // A list, because the handlers keep this iterator while other radios come and go. The entry
    // comes before its line, whose handlers need it.
    const auto radio = radios_.emplace(radios_.end());
    const auto received = [this, radio](Message message, const Bytes& content) { handle(*radio, message, content); };
    const auto lost = [this, radio] {
        radios_.erase(radio);
        // Only a loss can report emptiness, so a neighbourhood that nobody has joined yet does
        // not.
        if (empty() && emptied_) emptied_();
    };
    radio->line = std::make_unique<Line>(std::move(stream), queue_, received, lost);
}

void Neighbourhood::handle(Radio& radio, Message message, const Bytes& content) {
    switch (message) {
        case Message::hello: radio.device = content; break;
        case Message::advertise:
            // 255 bytes pass; 256 are ignored, and the former advertisement stays on the air.
            if (content.size() > advertisementSizeMax) break;
            radio.advertisement = content;
            // Includes the sender itself, which carry leaves out.
            for (Radio& other : radios_) carry(radio, other);
            break;
        case Message::stopAdvertising: radio.advertisement.reset(); break;
        case Message::scan:
            radio.scanning = true;
            for (const Radio& other : radios_) carry(other, radio);
            break;
        case Message::stopScanning: radio.scanning = false; break;
        case Message::heard: break;
    }
}

void Neighbourhood::carry(const Radio& from, Radio& to) {
    // Radios that sent the same hello belong to one device and do not hear each other.
    if (!from.advertisement || !to.scanning || from.device == to.device) return;
    // The signed strength travels as its unsigned byte: -45 becomes 211.
    Bytes content{static_cast<std::uint8_t>(rssi)};
    append(content, *from.advertisement);
    to.line->send(Message::heard, content);
}

std::vector<Bytes> Neighbourhood::advertisements() const {
    std::vector<Bytes> all;
    for (const Radio& radio : radios_)
        if (radio.advertisement) all.push_back(*radio.advertisement);
    return all;
}

std::size_t Neighbourhood::scannerCount() const { return std::ranges::count_if(radios_, &Radio::scanning); }

}  // namespace ether
