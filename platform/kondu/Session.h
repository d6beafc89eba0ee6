#pragma once

#include "platform/kondu/Connection.h"
#include "platform/kondu/ExportTable.h"
#include "platform/kondu/Frame.h"
#include "platform/kondu/Turns.h"
#include "platform/streams/Stream.h"

namespace kondu {

// One life of a connection: a stream with its open replies and its objects. For any thread. It reads on a queue of
// its own and hands on to the connection's, so that a call can be waited for there. Owned by its connection.
class Session : public std::enable_shared_from_this<Session> {
public:
    Session(Connection& connection, std::unique_ptr<Stream> stream);
    ~Session();

    void gatherMessages() { gathers_ = true; }  // before start()
    void start();
    void close();    // by our own will; open replies fail on the queue
    void discard();  // the program has ended: nobody is told
    bool isOver() const { return over_; }
    bool hasUnsent() const { return stream_->unsent() > 0; }

    // A failure is answered at once and, where there is a reply, also told to it on the queue.
    Error send(FrameHead head, const Payload& payload, Replier reply = {});
    Answer sendAndWait(FrameHead head, const Payload& payload, Duration limit);
    void barrier(Task left);
    void waitForRoom();

private:
    class RemoteObject;
    class ObjectCoder;
    struct Waiter;
    using Lock = std::unique_lock<std::mutex>;
    using Transaction = std::shared_ptr<Subscription>;

    Error write(const FrameHead& head, const Payload& payload);
    void gatherLocked(const Bytes& frame);
    void writeGathered();
    void writeGatheredLocked();
    void holdTransactionWhileUnsent();
    Error lossError() const;
    bool isFinal(const Error& ofWrite) const;
    void endWaitsWithProgram();
    void endWaits();
    Transaction beginTransaction() const;

    std::size_t read(ByteView data);
    bool pauseIfBehind();
    void resumeReading(Lock& lock);
    bool accept(Frame frame);
    bool acceptRequest(Frame frame, std::size_t size);
    void acceptAnswer(std::uint64_t number, Answer answer, std::size_t size);
    Replier replierFor(std::uint64_t number, Transaction transaction);
    void sendAnswer(std::uint64_t number, const Answer& answer);
    template <class Work>
    void handOn(std::size_t size, Work work);

    void answer(std::uint64_t number, Answer answer);
    void runBarrier(std::uint64_t number);
    void drop(Failure failure, std::string_view detail = {});
    bool end(Error cause = {});
    void tellEnd(const Error& cause);
    void closeWhenSent();

    const std::weak_ptr<Connection> connection_;
    const Connection::Kind kind_;
    const int peerProcess_;
    const bool waitsForRoom_;
    const std::shared_ptr<LauncherLine> line_;
    const std::shared_ptr<Queue> readQueue_;
    const std::shared_ptr<Turns> turns_;
    const std::unique_ptr<Stream> stream_;
    ExportTable exports_;
    std::mutex writeMutex_;  // makes one step of testing the bound and writing
    Bytes gathered_;
    bool gathers_ = false, writeIsDue_ = false;
    std::atomic<bool> holdsTransactionForUnsent_ = false;
    std::atomic<bool> peerIsStuck_ = false;  // until it has read all that was unsent when we stopped waiting

    mutable std::mutex mutex_;
    std::map<std::uint64_t, Replier> replies_;
    std::map<std::uint64_t, std::shared_ptr<Waiter>> waiters_;
    std::map<std::uint64_t, Task> barriers_;
    std::map<std::uint64_t, std::weak_ptr<RemoteObject>> imports_;
    std::uint64_t lastNumber_ = 0;
    std::size_t unhandled_ = 0;
    Transaction untilFirstWord_;
    Queue::Delayed firstWordTimer_ = 0;
    bool started_ = false, paused_ = false, closedByUs_ = false;
    std::atomic<bool> endBegun_ = false, over_ = false, observesProgramEnd_ = false;
    Subscription programEnd_;
};

// Fails the reply on their queue, unless its program ends first.
void failOn(Turns& turns, const Replier& reply, Error error);

}  // namespace kondu
