#pragma once

#include "platform/queues/Queue.h"
#include "platform/queues/Semaphore.h"
#include "platform/values/Error.h"

// Bytes in both directions, with back-pressure both ways and half-close: over memory, a socket, or TLS on either.
// Has one owner. Its functions may be called from any thread, also from its callbacks; the callbacks come on the
// queue given to start(), never from inside a call. Destroying it closes it, and no further callback begins.
class Stream {
public:
    static constexpr std::size_t unsentMax = 32 << 20;

    virtual ~Stream() = default;

    // Answers how much it took. The rest comes again, joined with what has arrived since, after resume(). Calling
    // resume() inside the callback means "I need more": the rest then comes again as soon as there is more, or the
    // stream has ended.
    std::function<std::size_t(std::string_view)> received;
    std::function<void()> ended;        // the peer sends no more and all it sent was offered; writing may go on
    std::function<void()> gone;         // optional: the peer has hung up while reading is paused
    std::function<void(Error)> closed;  // once, last. No error: by close(), or both sides have finished

    // After the callbacks are set. Nothing is read before, but writing is allowed.
    virtual void start(std::shared_ptr<Queue> queue) = 0;
    virtual void resume() = 0;

    // Never blocks. False: closed, finished, the peer has gone, or more than unsentMax would be unsent. A peer that
    // has gone is reported by the reading side, after all that it had sent.
    virtual bool write(Bytes data) = 0;
    virtual std::size_t unsent() const = 0;
    // Runs on the stream's queue when all that was written before has left, or never will: the time to write more.
    // Only after start().
    virtual void barrier(Task left) = 0;
    virtual void finish() = 0;  // half-close, after what was written
    virtual void close() = 0;   // at once: what is unsent is lost

    // Runs `ask` and waits until `received` has signalled the semaphore. A socket is read by the waiting thread
    // itself meanwhile, which saves a wake-up. Not on the stream's own queue, and `ask` must not wait.
    virtual bool readHere(const Task& ask, const Semaphore& answered, Duration limit) {
        ask();
        return answered.wait(limit);
    }
};
