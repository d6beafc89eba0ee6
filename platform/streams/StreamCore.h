#pragma once

#include <deque>
#include <mutex>

#include "platform/streams/Stream.h"

// What the memory and the socket stream share: the callbacks and their order, bytes that were offered but not taken,
// unsent blocks and their barriers. It lives on while tasks of its own are under way; its owner sees it as a Stream
// through handleFor().
class StreamCore : public std::enable_shared_from_this<StreamCore> {
public:
    static std::unique_ptr<Stream> handleFor(std::shared_ptr<StreamCore> core);
    virtual ~StreamCore() = default;

protected:
    using Lock = std::unique_lock<std::mutex>;

    // On the queue, when reading may go on: calls offer() or endInput(), now or later.
    virtual void pull() = 0;
    // On the queue, when reading has paused: calls tellGone() if the peer hangs up.
    virtual void watchForHangUp() = 0;
    // These three come with the mutex held.
    virtual std::size_t sendSome(ByteView data) = 0;  // takes less when full, and calls flush() once there is room
    virtual void sendEnd() = 0;
    virtual void release() = 0;
    virtual bool readHere(const Task& ask, const Semaphore& answered, Duration limit);

    // On the queue.
    bool wantsInput();
    void offer(std::string_view fresh);
    void endInput();
    void tellGone();

    // With the mutex held.
    void flush();
    void failOutput(Error error);
    void closeWith(Error error);
    void post(Task task);  // to the queue, holding this object; nothing before the start

    std::mutex& mutex() const { return *mutex_; }

    std::shared_ptr<std::mutex> mutex_ = std::make_shared<std::mutex>();  // both ends of a memory wire share one
    std::shared_ptr<Queue> queue_;
    bool closed_ = false;

private:
    class Handle;
    struct Callbacks {
        std::function<std::size_t(std::string_view)> received;
        Task ended, gone;
        std::function<void(Error)> closed;
    };
    struct Barrier {
        std::uint64_t position;
        Task left;
    };

    std::shared_ptr<const Callbacks> openCallbacks();
    void resume();
    void releaseBarriers();
    void closeIfBothEnded();
    void tellClosed();

    // Under the mutex.
    std::shared_ptr<const Callbacks> callbacks_;
    std::deque<Bytes> blocks_;
    std::size_t firstBlockSent_ = 0;
    std::uint64_t written_ = 0, sent_ = 0;
    std::deque<Barrier> barriers_;
    std::size_t barriersReleased_ = 0;  // so many at the front are about to run
    bool finishing_ = false, outputEnded_ = false, inputEnded_ = false;
    Error error_;

    // On the queue.
    std::string untaken_;
    bool paused_ = false, offering_ = false, needsMore_ = false, goneTold_ = false;
};
