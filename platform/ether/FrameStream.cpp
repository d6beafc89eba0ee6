#include "platform/ether/FrameStream.h"

#include "platform/queues/Engine.h"
#include "platform/queues/Lifetime.h"
#include "platform/values/Binary.h"

namespace ether {

namespace {

constexpr std::size_t lengthSize = 4, channelSize = 4, headSize = 2 + channelSize;
constexpr Duration turnTimeMax = 4ms;  // of one line; then the others on its queue have theirs

std::optional<Frame> decodeFrame(ByteView bytes) {
    Frame frame{static_cast<ServiceID>(bytes[0]), bytes[1],
                static_cast<std::uint32_t>(readLittleEndian(bytes.subspan(2, channelSize)))};
    if (bytes.size() == headSize) return frame;
    std::optional<Value> content = binary::decode(bytes.subspan(headSize));
    if (!content || !content->as<Dictionary>()) return std::nullopt;
    frame.fields = std::move(*content->as<Dictionary>());
    return frame;
}

}  // namespace

std::shared_ptr<FrameStream> FrameStream::open(std::unique_ptr<Stream> stream, std::shared_ptr<Queue> queue,
                                               Received received, Lost lost) {
    const std::shared_ptr<FrameStream> line(new FrameStream(std::move(stream), queue, std::move(received)));
    line->stream_->received = [weak = std::weak_ptr(line)](std::string_view input) {
        const auto held = weak.lock();
        return held ? held->read(asBytes(input)) : input.size();
    };
    line->stream_->ended = weakly(line.get(), [](FrameStream& self) { self.stream_->close(); });
    line->stream_->closed = weakly(line.get(), [lost = std::move(lost)](FrameStream& self, const Error& error) {
        lost(self.closedFor_ ? self.closedFor_ : error ? error : posixError(posix::connectionReset));
    });
    line->stream_->start(std::move(queue));
    return line;
}

bool FrameStream::send(const Frame& frame) {
    Bytes bytes(lengthSize);
    bytes.push_back(static_cast<std::uint8_t>(frame.service));
    bytes.push_back(frame.number);
    appendLittleEndian(bytes, frame.channel, channelSize);
    if (!frame.fields.empty()) binary::encode(frame.fields, bytes);

    const std::size_t length = bytes.size() - lengthSize;
    if (length > frameSizeMax) return false;
    for (std::size_t place = 0; place < lengthSize; ++place)
        bytes[place] = static_cast<std::uint8_t>(length >> 8 * place);
    if (unread() + bytes.size() <= unreadMax) return stream_->write(std::move(bytes));
    stream_->close();
    return false;
}

void FrameStream::close(Error why) {
    if (!closedFor_) closedFor_ = std::move(why);
    stream_->close();
}

std::size_t FrameStream::read(ByteView input) {
    ByteView rest = input;
    const Instant turnsEnd = later(queue_->engine.now(), turnTimeMax);
    bool isTurnOver = false;
    while (rest.size() >= lengthSize && !closedFor_ && !isTurnOver) {
        const std::size_t length = readLittleEndian(rest.first(lengthSize));
        const bool fits = length >= headSize && length <= frameSizeMax;
        if (fits && rest.size() < lengthSize + length) break;
        std::optional<Frame> frame = fits ? decodeFrame(rest.subspan(lengthSize, length)) : std::nullopt;
        if (!frame) {
            close(posixError(posix::badMessage, "a frame is malformed"));
            break;
        }
        rest = rest.subspan(lengthSize + length);
        received_(std::move(*frame));
        isTurnOver = queue_->engine.now() >= turnsEnd;
    }
    if (closedFor_) return input.size();
    if (isTurnOver && !rest.empty())
        queue_->async(weakly(this, [](FrameStream& self) { self.stream_->resume(); }));
    else if (!rest.empty())
        stream_->resume();
    return input.size() - rest.size();
}

}  // namespace ether
