#include "platform/streams/StreamCore.h"

#include "platform/values/Check.h"

namespace {

// Small writes that have to wait are joined, since a block of its own may cost more than such a write holds.
constexpr std::size_t joinedSizeMax = 4096;

}  // namespace

class StreamCore::Handle final : public Stream {
public:
    explicit Handle(std::shared_ptr<StreamCore> core) : core_(std::move(core)) {}

    ~Handle() override {
        Lock lock(core_->mutex());
        const auto callbacks = std::move(core_->callbacks_);
        const auto barriers = std::exchange(core_->barriers_, {});
        core_->closeWith({});
        lock.unlock();
    }

    void start(std::shared_ptr<Queue> queue) override {
        Lock lock(core_->mutex());
        CHECK(received && !core_->queue_);
        core_->queue_ = std::move(queue);
        core_->callbacks_ = std::make_shared<Callbacks>(
            Callbacks{std::move(received), std::move(ended), std::move(gone), std::move(closed)});
        core_->post(
            [core = core_.get(), closedEarly = core_->closed_] { closedEarly ? core->tellClosed() : core->pull(); });
    }

    void resume() override { core_->resume(); }

    bool write(Bytes data) override {
        Lock lock(core_->mutex());
        const std::size_t unsent = core_->written_ - core_->sent_;
        if (core_->finishing_ || core_->outputEnded_ || unsent + data.size() > unsentMax) return false;
        if (data.empty()) return true;
        core_->written_ += data.size();
        auto& blocks = core_->blocks_;
        if (!blocks.empty() && blocks.back().size() + data.size() <= joinedSizeMax) {
            blocks.back().reserve(joinedSizeMax);
            append(blocks.back(), data);
        } else {
            blocks.push_back(std::move(data));
        }
        if (unsent == 0) core_->flush();
        return !core_->outputEnded_;
    }

    std::size_t unsent() const override {
        Lock lock(core_->mutex());
        return core_->written_ - core_->sent_;
    }

    void barrier(Task left) override {
        Lock lock(core_->mutex());
        CHECK(core_->queue_);
        core_->barriers_.push_back({core_->written_, std::move(left)});
        core_->releaseBarriers();
    }

    void finish() override {
        Lock lock(core_->mutex());
        core_->finishing_ = true;
        if (core_->blocks_.empty()) core_->flush();
    }

    void close() override {
        Lock lock(core_->mutex());
        if (!core_->closed_) core_->error_ = {};
        core_->closeWith({});
    }

    bool readHere(const Task& ask, const Semaphore& answered, Duration limit) override {
        return std::shared_ptr(core_)->readHere(ask, answered, limit);
    }

private:
    const std::shared_ptr<StreamCore> core_;
};

std::unique_ptr<Stream> StreamCore::handleFor(std::shared_ptr<StreamCore> core) {
    return std::make_unique<Handle>(std::move(core));
}

bool StreamCore::readHere(const Task& ask, const Semaphore& answered, Duration limit) {
    ask();
    return answered.wait(limit);
}

void StreamCore::post(Task task) {
    if (queue_) queue_->async([self = shared_from_this(), task = std::move(task)] { task(); });
}

std::shared_ptr<const StreamCore::Callbacks> StreamCore::openCallbacks() {
    Lock lock(mutex());
    return closed_ ? nullptr : callbacks_;
}

bool StreamCore::wantsInput() {
    Lock lock(mutex());
    return !paused_ && !inputEnded_ && !closed_;
}

void StreamCore::offer(std::string_view fresh) {
    const auto callbacks = openCallbacks();
    if (!callbacks) return;
    const bool joined = !untaken_.empty();
    const std::string_view data = joined ? untaken_.append(fresh) : fresh;

    offering_ = true;
    needsMore_ = false;
    const std::size_t taken = callbacks->received(data);
    offering_ = false;
    CHECK(taken <= data.size());

    if (joined)
        untaken_.erase(0, taken);
    else
        untaken_ = data.substr(taken);
    if (untaken_.empty()) untaken_.shrink_to_fit();
    paused_ = !untaken_.empty() && !needsMore_;
    if (paused_ && callbacks->gone && !goneTold_) watchForHangUp();
}

void StreamCore::resume() {
    Lock lock(mutex());
    if (queue_ && queue_->isCurrent() && offering_) {
        needsMore_ = true;
        return;
    }
    post([this] {
        if (!paused_) return;
        offer({});
        pull();
    });
}

void StreamCore::endInput() {
    if (const auto callbacks = openCallbacks(); callbacks && callbacks->ended) callbacks->ended();
    Lock lock(mutex());
    inputEnded_ = true;
    closeIfBothEnded();
}

void StreamCore::tellGone() {
    const auto callbacks = openCallbacks();
    if (paused_ && callbacks && callbacks->gone && !std::exchange(goneTold_, true)) callbacks->gone();
}

void StreamCore::flush() {
    while (!blocks_.empty()) {
        const ByteView rest = ByteView(blocks_.front()).subspan(firstBlockSent_);
        const std::size_t restSize = rest.size(), size = sendSome(rest);
        if (outputEnded_) return;
        sent_ += size;
        firstBlockSent_ += size;
        if (size < restSize) break;
        blocks_.pop_front();
        firstBlockSent_ = 0;
    }
    releaseBarriers();
    if (!finishing_ || !blocks_.empty() || std::exchange(outputEnded_, true)) return;
    sendEnd();
    closeIfBothEnded();
}

void StreamCore::failOutput(Error error) {
    if (!error_) error_ = std::move(error);
    outputEnded_ = true;
    blocks_.clear();
    sent_ = written_;
    releaseBarriers();
    closeIfBothEnded();
}

// The barriers stay here until they run: the queue of an ended program would destroy them under our mutex.
void StreamCore::releaseBarriers() {
    for (; barriersReleased_ < barriers_.size() && barriers_[barriersReleased_].position <= sent_;
         ++barriersReleased_) {
        post([this] {
            Lock lock(mutex());
            if (barriers_.empty()) return;  // the owner has gone
            const Task left = std::move(barriers_.front().left);
            barriers_.pop_front();
            --barriersReleased_;
            lock.unlock();
            left();
        });
    }
}

void StreamCore::closeIfBothEnded() {
    if (inputEnded_ && outputEnded_) closeWith({});
}

void StreamCore::closeWith(Error error) {
    if (std::exchange(closed_, true)) return;
    failOutput(std::move(error));
    release();
    post([this] { tellClosed(); });
}

void StreamCore::tellClosed() {
    Lock lock(mutex());
    const auto callbacks = std::move(callbacks_);
    const Error error = error_;
    lock.unlock();
    if (callbacks && callbacks->closed) callbacks->closed(error);
}
