#include "platform/pipeline/BoundPair.h"

#include <array>

BoundPair::BoundPair(Engine& engine, std::size_t capacity)
    : capacity_(capacity), writer_{Condition(engine)}, reader_{Condition(engine)} {}

Result<void> BoundPair::write(Bytes block) {
    Lock lock(mutex_);
    writer_.blocked.wait(lock, [this] { return writable(); });
    return add(std::move(lock), std::move(block));
}

Result<void> BoundPair::push(Bytes block) { return add(Lock(mutex_), std::move(block)); }

bool BoundPair::hasRoom() const {
    Lock lock(mutex_);
    return writable();
}

void BoundPair::whenWritable(std::shared_ptr<Queue> queue, Task task) {
    Lock lock(mutex_);
    writer_.queue.swap(queue);
    writer_.task.swap(task);
    wake(std::move(lock));
}

void BoundPair::closeWriter(Error error) {
    Lock lock(mutex_);
    if (std::exchange(writerClosed_, true)) return;
    writerError_ = std::move(error);
    wake(std::move(lock));
}

Result<Bytes> BoundPair::read() {
    Lock lock(mutex_);
    reader_.blocked.wait(lock, [this] { return readable(); });
    return take(std::move(lock));
}

std::optional<Result<Bytes>> BoundPair::tryRead() {
    Lock lock(mutex_);
    if (!readable()) return {};
    return take(std::move(lock));
}

void BoundPair::whenReadable(std::shared_ptr<Queue> queue, Task task) {
    Lock lock(mutex_);
    reader_.queue.swap(queue);
    reader_.task.swap(task);
    wake(std::move(lock));
}

void BoundPair::closeReader(Error error) {
    Lock lock(mutex_);
    if (std::exchange(readerClosed_, true)) return;
    readerError_ = std::move(error);
    blocks_.clear();
    waitingBytes_ = 0;
    wake(std::move(lock));
}

Result<void> BoundPair::add(Lock lock, Bytes block) {
    if (readerClosed_ || writerClosed_) return readerError_ ? readerError_ : posixError(posix::brokenPipe);
    if (block.empty()) return {};
    waitingBytes_ += block.size();
    blocks_.push_back(std::move(block));
    wake(std::move(lock));
    return {};
}

Result<Bytes> BoundPair::take(Lock lock) {
    if (readerClosed_) return posixError(posix::cancelled);
    if (blocks_.empty()) return writerError_ ? Result<Bytes>(writerError_) : Bytes();
    Bytes block = std::move(blocks_.front());
    blocks_.pop_front();
    waitingBytes_ -= block.size();
    wake(std::move(lock));
    return block;
}

void BoundPair::wake(Lock lock) {
    const auto release = [](Waiter& waiter, bool mayGoOn) -> std::pair<std::shared_ptr<Queue>, Task> {
        if (!mayGoOn) return {};
        waiter.blocked.notifyAll();
        return {std::move(waiter.queue), std::exchange(waiter.task, nullptr)};
    };
    std::array due{release(writer_, worthWakingWriter()), release(reader_, readable())};
    lock.unlock();
    for (auto& [queue, task] : due)
        if (task) queue->async(std::move(task));
}
