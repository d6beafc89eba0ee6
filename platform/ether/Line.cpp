/*
 * Turns a byte stream into messages and back. Incoming bytes pass through read, which cuts them
 * into frames and queues one handler call for each; send builds one frame and writes it. Handlers
 * and the loss notice run as later tasks on the queue, guarded by lifetime_.
 */
#include "platform/ether/Line.h"

namespace ether {

namespace {
constexpr std::size_t sizeFieldSize = 2, headSize = 1 + sizeFieldSize;
}

Line::Line(std::unique_ptr<Stream> stream, std::shared_ptr<Queue> queue, Received received, Task lost)
    : queue_(std::move(queue)), received_(std::move(received)), stream_(std::move(stream)) {
    stream_->received = [this](std::string_view input) { return read(asBytes(input)); };
    stream_->ended = [this] { stream_->close(); };
    // Queued rather than called here, because the handler may destroy this line and with it the
    // stream that is calling.
    stream_->closed = [this, lost = std::move(lost)](const Error&) { queue_->async(lifetime_.guard(lost)); };
    stream_->start(queue_);
}

void Line::send(Message message, ByteView content) {
    Bytes frame{static_cast<std::uint8_t>(message)};
    appendBigEndian(frame, content.size(), sizeFieldSize);
    append(frame, content);
    if (!stream_->write(std::move(frame))) stream_->close();
}

// Returns how many bytes were used. Of 8 bytes, a frame with 2 bytes of content takes 5; if the
// other 3 are a head that announces more, they stay unread, and parsing must start at that head
// next time.
std::size_t Line::read(ByteView input) {
    ByteView rest = input;
    while (rest.size() >= headSize) {
        const std::size_t size = readBigEndian(rest.subspan(1, sizeFieldSize));
        if (rest.size() < headSize + size) break;
        const ByteView content = rest.subspan(headSize, size);
        // The content is copied because the handler runs after this view of the input may have
        // gone.
        queue_->async(lifetime_.guard(
            std::bind_front(received_, static_cast<Message>(rest.front()), Bytes(content.begin(), content.end()))));
        rest = rest.subspan(headSize + size);
    }
    if (!rest.empty()) stream_->resume();
    return input.size() - rest.size();
}

}  // namespace ether
