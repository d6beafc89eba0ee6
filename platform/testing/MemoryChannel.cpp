/*
 * Joins two ends inside one process: what one end sends goes straight into the other's inbox_ and
 * waits there for take(). make() links the ends by weak pointers, so neither keeps the other
 * alive, and a message to an end that is gone is dropped. makeConnection() and open() hand out
 * their streams through track(), which wraps a stream for its new owner and keeps a weak pointer
 * to it, so that closeAll() can close what others own.
 */
#include "platform/testing/MemoryChannel.h"

#include "platform/streams/MemoryStream.h"

namespace {

// The one owner of a stream that the channel can still close.
class TrackedStream final : public Stream {
public:
    explicit TrackedStream(std::shared_ptr<Stream> inner) : inner_(std::move(inner)) {}

    // The owner sets its handlers on this wrapper, so they have to move to the inner stream before
    // that starts. One set later would not get there.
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

MemoryChannel::Pair MemoryChannel::make(Engine& engine, int process) {
    Pair pair{std::make_shared<MemoryChannel>(engine, 0), std::make_shared<MemoryChannel>(engine, process)};
    pair.launchers->other_ = pair.programs;
    pair.programs->other_ = pair.launchers;
    return pair;
}

void MemoryChannel::send(launch::Message message) {
    const auto other = other_.lock();
    if (!other) return;
    // Replaces whatever the caller put there: 0 from the launcher's end, the process number from
    // the program's.
    message.sender = process_;
    other->inbox_.push_back(std::move(message));
    other->wake();
}

std::optional<launch::Message> MemoryChannel::take() {
    if (inbox_.empty()) return {};
    launch::Message message = std::move(inbox_.front());
    inbox_.pop_front();
    return message;
}

void MemoryChannel::hangUp() {
    inbox_.clear();
    // Forgets the other end first, so a second call finds nobody and returns. What was already
    // sent stays in the other's inbox.
    const auto other = std::exchange(other_, {}).lock();
    if (!other) return;
    other->other_.reset();
    other->wake();
}

void MemoryChannel::closeAll() {
    close();
    for (const auto& weak : std::exchange(streams_, {}))
        if (const auto stream = weak.lock()) stream->close();
}

launch::Channel::NewConnection MemoryChannel::makeConnection() {
    MemoryWire::Ends ends = MemoryWire::connect(engine_);
    return {track(std::move(ends.first)),
            std::make_shared<launch::Parcel>(launch::Parcel{.stream = std::move(ends.second)})};
}

std::unique_ptr<Stream> MemoryChannel::open(launch::Parcel& parcel) {
    return parcel.stream ? track(std::move(parcel.stream)) : nullptr;
}

std::unique_ptr<Stream> MemoryChannel::track(std::shared_ptr<Stream> stream) {
    std::erase_if(streams_, [](const auto& weak) { return weak.expired(); });
    streams_.push_back(stream);
    return std::make_unique<TrackedStream>(std::move(stream));
}
