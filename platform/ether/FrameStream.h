#pragma once

#include "platform/ether/Frame.h"
#include "platform/streams/Stream.h"

namespace ether {

// Frames over a stream, at either end. The handlers come on its queue, and may close it or let go of it. Sending is
// for any thread.
class FrameStream : public std::enable_shared_from_this<FrameStream> {
public:
    static constexpr std::size_t unreadMax = 16 << 20;  // then it is closed

    using Received = std::function<void(Frame)>;
    using Lost = std::function<void(const Error&)>;  // once, last; also after close() and finish()

    static std::shared_ptr<FrameStream> open(std::unique_ptr<Stream> stream, std::shared_ptr<Queue> queue,
                                             Received received, Lost lost);

    bool send(const Frame& frame);  // false: too large, or the line has ended
    std::size_t unread() const { return stream_->unsent(); }
    void whenRead(Task handler) { stream_->barrier(std::move(handler)); }

    void finish() { stream_->finish(); }  // what was sent still leaves; the other end then closes
    void close(Error why);                // on its queue

private:
    FrameStream(std::unique_ptr<Stream> stream, std::shared_ptr<Queue> queue, Received received)
        : queue_(std::move(queue)), received_(std::move(received)), stream_(std::move(stream)) {}

    std::size_t read(ByteView input);

    const std::shared_ptr<Queue> queue_;
    const Received received_;
    const std::unique_ptr<Stream> stream_;
    Error closedFor_;
};

}  // namespace ether
