/*
 * Runs one end of a line on two watches of an engine. What is sent goes straight to the socket
 * while it has room, and otherwise through unsent_, which the writable watch empties in order; the
 * readable watch wakes the pipe, and take() then fetches one message a call. mutex_ guards the
 * queue and lets several threads send. take() works without it, so it must not run beside
 * hangUp().
 */
#include "platform/launch/process/SocketPipe.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>

#include "platform/launch/process/LineSocket.h"
#include "platform/streams/MemoryStream.h"
#include "platform/streams/SocketStream.h"

namespace launch {
namespace {

// Beyond the first number new connections are turned away; beyond the second the line is given up.
constexpr std::size_t unsentForConnectionsMax = 4096, unsentMax = 65536;
// Limits a single wait, not all of finish(): each time the socket has room again, the next wait
// starts from zero.
constexpr Duration finishTimeMax = 10s;

}  // namespace

std::shared_ptr<SocketPipe> SocketPipe::make(Engine& engine, Descriptor socket) {
    const auto pipe = std::make_shared<SocketPipe>(engine);
    // The pipe owns this watch, so a strong pointer in the callback would keep both alive for
    // good.
    pipe->readable_ = engine.watch(std::move(socket), Watch::Event::readable, [weak = std::weak_ptr(pipe)] {
        if (const auto self = weak.lock()) self->wake();
        return false;
    });
    return pipe;
}

std::weak_ptr<SocketPipe> SocketPipe::weakSelf() { return std::static_pointer_cast<SocketPipe>(shared_from_this()); }

void SocketPipe::send(Message message) {
    std::lock_guard lock(mutex_);
    if (!readable_) return;
    // With others waiting, this one must queue behind them, even if the socket has room by now, or
    // it would overtake them.
    if (!unsent_.empty()) return keepLocked(std::move(message));
    unsent_.push_back(std::move(message));
    if (flushLocked()) return;

    if (!writable_) {
        Descriptor duplicate(fcntl(readable_->descriptor(), F_DUPFD_CLOEXEC, 0));
        // Without a second watch nothing would empty the queue, so the line is ended, which the
        // reading side then notices.
        if (!duplicate) return void(shutdown(readable_->descriptor(), SHUT_RDWR));
        writable_ = engine_.watch(std::move(duplicate), Watch::Event::writable, [weak = weakSelf()] {
            const auto self = weak.lock();
            if (!self) return false;
            std::lock_guard lock(self->mutex_);
            // True, while messages are left, keeps the watch going. After hangUp() the queue is
            // empty, so the flush does not touch the socket that is gone.
            return !self->flushLocked();
        });
    }
    writable_->arm();
}

void SocketPipe::keepLocked(Message message) {
    // An equal message that still waits will tell the peer the same, so a repeated one adds
    // nothing and takes no room.
    const bool merges = message.op() == op::post || message.op() == op::posted;
    if (merges && std::ranges::find(unsent_, message.fields, &Message::fields) != unsent_.end()) return;
    if (message.parcel && unsent_.size() >= unsentForConnectionsMax)
        return lineLog.error("The other side of a line does not read: a connection is turned away");
    // After this, sending fails with a broken pipe, which lets flushLocked() empty the queue
    // quietly.
    if (unsent_.size() >= unsentMax) return void(shutdown(readable_->descriptor(), SHUT_RDWR));
    unsent_.push_back(std::move(message));
}

bool SocketPipe::flushLocked() {
    // A message leaves the queue after its attempt: if A, B and C wait and the socket is full at
    // B, then B and C stay. Any other error drops just the message it struck.
    for (; !unsent_.empty(); unsent_.pop_front()) {
        const Error error = sendMessage(readable_->descriptor(), unsent_.front()).error();
        if (error.code == posix::tryAgain) return false;
        // That the peer has gone is told by the reading side, after all that it had sent.
        if (error && error.code != posix::brokenPipe && error.code != posix::connectionReset)
            lineLog.error("A message cannot be sent: %{public}@", error);
    }
    return true;
}

// The launcher can vouch for an adopted program only while that lives, so the program stays until it has been heard.
void SocketPipe::finish() {
    std::lock_guard lock(mutex_);
    if (!readable_) return;
    const int socket = readable_->descriptor();
    // The mutex stays held while this waits, so send() on another thread blocks as long.
    while (!flushLocked())
        if (!awaitSocket(socket, POLLOUT, finishTimeMax)) return;
    // Ends our direction alone: the peer can still read what was sent, and its own hanging up ends
    // the wait below.
    shutdown(socket, SHUT_WR);
    awaitSocket(socket, POLLRDHUP, finishTimeMax);
}

std::optional<Message> SocketPipe::take() {
    if (atEnd_) return {};
    Result<Message> message = receiveMessage(readable_->descriptor());
    if (message) return *std::move(message);
    // Any error but an empty socket is final, a malformed packet included, and later calls do not
    // read again.
    atEnd_ = message.error().code != posix::tryAgain;
    if (message.error().code == posix::badMessage) lineLog.error("Nonsense on a line: it is closed");
    return {};
}

void SocketPipe::hangUp() {
    std::lock_guard lock(mutex_);
    unsent_.clear();
    writable_.reset();
    readable_.reset();
}

MessagePipe::NewConnection SocketPipe::makeConnection() {
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) == 0)
        return {makeSocketStream(engine_, Descriptor(ends[0])), std::make_shared<Parcel>(Parcel{Descriptor(ends[1])})};
    lineLog.error("No socket for a connection: %{public}@", errnoError(errno));
    return {MemoryWire::connect(engine_).first, nullptr};  // one that has ended
}

std::unique_ptr<Stream> SocketPipe::open(Parcel& parcel) {
    int type = 0;
    socklen_t size = sizeof type;
    // A descriptor from the peer may be anything; on one that is no socket getsockopt() fails. A
    // refused one stays in the parcel, an accepted one is moved out, so a parcel opens once.
    if (getsockopt(parcel.descriptor.get(), SOL_SOCKET, SO_TYPE, &type, &size) || type != SOCK_STREAM) return nullptr;
    return makeSocketStream(engine_, std::move(parcel.descriptor));
}

}  // namespace launch
