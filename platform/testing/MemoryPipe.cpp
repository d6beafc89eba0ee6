/*
 * Two of these objects form a line within one process, each with an inbox of its own and a weak
 * pointer to its peer. send() fills the peer's inbox and wakes it, and take() empties the own one,
 * oldest message first. hangUp() cuts the link on both sides, after which send() does nothing at
 * either. Streams are shared between a TrackedStream, which their user owns, and this class, which
 * only watches them in order to close them in closeAll().
 */
#include "platform/testing/MemoryPipe.h"

#include "platform/streams/MemoryStream.h"

namespace {

// The one owner of a stream that the pipe can still close.
class TrackedStream final : public Stream {
public:
    explicit TrackedStream(std::shared_ptr<Stream> inner) : inner_(std::move(inner)) {}

    // Handlers are taken over once, here, and before the inner stream can have anything to report.
    void start(std::shared_ptr<Queue> queue) override {
        inner_->received = std::move(received);
        inner_->ended = std::move(ended);
        inner_->gone = std::move(gone);
        inner_->closed = std::move(closed);
        inner_->start(std::move(queue));
    }
    void resume() override { inner_->resume(); }
    bool write(Bytes data) override { return inner_->write(std::move(data)); }
    std::size_t unsent() const override { return inner_->unsent(); }
    void barrier(Task left) override { inner_->barrier(std::move(left)); }
    void finish() override { inner_->finish(); }
    void close() override { inner_->close(); }

private:
    const std::shared_ptr<Stream> inner_;
};

}  // namespace

MemoryPipe::Pair MemoryPipe::make(Engine& engine, int process) {
    Pair pair{std::make_shared<MemoryPipe>(engine, 0), std::make_shared<MemoryPipe>(engine, process)};
    pair.launchers->other_ = pair.programs;
    pair.programs->other_ = pair.launchers;
    return pair;
}

void MemoryPipe::send(launch::Message message) {
    const auto other = other_.lock();
    if (!other) return;
    message.sender = process_;
    other->inbox_.push_back(std::move(message));
    other->wake();
}

std::optional<launch::Message> MemoryPipe::take() {
    if (inbox_.empty()) return {};
    launch::Message message = std::move(inbox_.front());
    inbox_.pop_front();
    return message;
}

void MemoryPipe::hangUp() {
    inbox_.clear();
    const auto other = std::exchange(other_, {}).lock();
    if (!other) return;
    other->other_.reset();
    other->wake();
}

void MemoryPipe::closeAll() {
    close();
    // Takes the list away before closing, so that a stream tracked meanwhile cannot disturb the
    // loop. Streams whose owner has let go no longer lock and are passed over.
    for (const auto& weak : std::exchange(streams_, {}))
        if (const auto stream = weak.lock()) stream->close();
}

launch::MessagePipe::NewConnection MemoryPipe::makeConnection() {
    // The first end is tracked here, the second only by the pipe that opens the parcel.
    MemoryWire::Ends ends = MemoryWire::connect(engine_);
    return {track(std::move(ends.first)),
            std::make_shared<launch::Parcel>(launch::Parcel{.stream = std::move(ends.second)})};
}

std::unique_ptr<Stream> MemoryPipe::open(launch::Parcel& parcel) {
    return parcel.stream ? track(std::move(parcel.stream)) : nullptr;
}

std::unique_ptr<Stream> MemoryPipe::track(std::shared_ptr<Stream> stream) {
    // Without this the list would grow with each connection ever made.
    std::erase_if(streams_, [](const auto& weak) { return weak.expired(); });
    streams_.push_back(stream);
    return std::make_unique<TrackedStream>(std::move(stream));
}
