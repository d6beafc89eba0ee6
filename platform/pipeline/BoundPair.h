#pragma once

#include <deque>

#include "platform/queues/Queue.h"
#include "platform/queues/Semaphore.h"
#include "platform/values/Result.h"

// A bounded pipe of whole blocks from one writer to one reader, who share it through a shared_ptr. Either may block
// on a queue of his own, or never block and ask to be called. Each closes his end, with an error or without; only
// the first close of an end counts. For any thread.
class BoundPair {
public:
    static constexpr std::size_t usualCapacity = 131072;

    // There is room as long as fewer bytes than the capacity wait, so a block of any size passes. Tiny blocks, which
    // cost far more memory than they hold, fill it sooner.
    explicit BoundPair(Engine& engine, std::size_t capacity = usualCapacity);

    // The writer's end. Writing fails once an end is closed: with the reader's error, or else "broken pipe".
    Result<void> write(Bytes block);  // waits for room
    Result<void> push(Bytes block);   // never waits: ask hasRoom() first
    bool hasRoom() const;             // also true when writing would fail
    // Posts the task once, when hasRoom() holds and at most half the capacity is used. Replaces a task that waits.
    void whenWritable(std::shared_ptr<Queue> queue, Task task);
    void closeWriter(Error error = {});  // the reader gets all that was written, and then the end or this error

    // The reader's end. An empty block is the end. After closeReader() reading fails with "cancelled".
    Result<Bytes> read();                    // waits for a block
    std::optional<Result<Bytes>> tryRead();  // nothing: read() would wait
    // Posts the task once, as soon as tryRead() has an answer. Replaces a task that still waits.
    void whenReadable(std::shared_ptr<Queue> queue, Task task);
    void closeReader(Error error = {});  // drops what waits and fails the writer, even a blocked one

private:
    // Who waits at one end, blocked or with a task.
    struct Waiter {
        Condition blocked;
        std::shared_ptr<Queue> queue;
        Task task;
    };
    using Lock = std::unique_lock<std::mutex>;

    static constexpr std::size_t blocksMax = 4096;

    bool full() const { return waitingBytes_ >= capacity_ || blocks_.size() >= blocksMax; }
    bool writable() const { return !full() || writerClosed_ || readerClosed_; }
    // Waking costs about as much as passing a block on, so a writer who had to wait gets room for several.
    bool worthWakingWriter() const { return writable() && (waitingBytes_ <= capacity_ / 2 || writerClosed_); }
    bool readable() const { return !blocks_.empty() || writerClosed_ || readerClosed_; }
    Result<void> add(Lock lock, Bytes block);
    Result<Bytes> take(Lock lock);
    void wake(Lock lock);

    const std::size_t capacity_;
    mutable std::mutex mutex_;
    std::deque<Bytes> blocks_;
    std::size_t waitingBytes_ = 0;
    bool writerClosed_ = false, readerClosed_ = false;
    Error writerError_, readerError_;
    Waiter writer_, reader_;
};
