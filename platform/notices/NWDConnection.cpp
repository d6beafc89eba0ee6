/*
 * Wraps a kondu connection with a queue of its own, a guarded state and transactions around
 * sending. The factories lead to withKonduConnection(), which installs all callbacks; the owner
 * then sets the message handler and calls start(). From there events arrive through the
 * connection's callbacks, while sending and invalidating take the lock to reach the connection.
 * Once it is invalid the connection and the handlers are given up, and sending answers an error.
 */
#include "platform/notices/NWDConnection.h"

#include "platform/kondu/LauncherLine.h"
#include "platform/log/Log.h"
#include "platform/queues/Program.h"

using namespace kondu;

namespace {

constexpr Log connection_log{"NWDConnection"};

// A connection needs some queue when it is made; withKonduConnection() then replaces it with the
// wrapper's own.
std::shared_ptr<Queue> anyQueueBeside(const std::shared_ptr<Queue>& target) {
    return target ? target : Program::current().mainQueue;
}

}  // namespace

// Members are initialised in the order of their declaration, not of this list, so conn_ must be
// declared after line_ and dq_: it empties the pointer that they read.
NWDConnection::NWDConnection(std::shared_ptr<Connection> connection, Flavor flavor, QueuePointer target)
    : flavor_(flavor),
      line_(LauncherLine::of(connection->queue()->program)),
      dq_(connection->queue()->program.makeQueue("NWDConnection", std::move(target))),
      conn_(std::move(connection)) {}

// Returns null for a null connection. Everything is installed before start() resumes the
// connection, so no early event finds a callback missing.
std::shared_ptr<NWDConnection> NWDConnection::withKonduConnection(std::shared_ptr<Connection> connection, Flavor flavor,
                                                                  QueuePointer target) {
    if (!connection) return nullptr;
    const std::shared_ptr<NWDConnection> self(new NWDConnection(connection, flavor, std::move(target)));
    connection->setQueue(self->dq_);
    if (flavor == Flavor::peer) connection->gatherMessages();
    connection->connectsAgain = false;
    connection->sendsWaitForRoom = false;
    // These are the wrapper's references to itself. The connection drops them when it is invalid.
    connection->message = [self](Message message) { self->received(std::move(message)); };
    connection->interrupted = [self] { self->interrupted(); };
    connection->invalidated = [self] { self->becameInvalid(); };
    connection->terminationImminent = [self] { self->terminationImminent(); };
    connection->failed = [self](const Error& error) {
        ++self->mseqno_;
        connection_log.error("Unexpected error received: %{public}s", error.text);
    };
    return self;
}

std::shared_ptr<NWDConnection> NWDConnection::withPeerConnection(std::shared_ptr<Connection> connection,
                                                                 QueuePointer target) {
    return withKonduConnection(std::move(connection), Flavor::peer, std::move(target));
}

std::shared_ptr<NWDConnection> NWDConnection::withReceivedConnection(std::shared_ptr<Connection> connection,
                                                                     QueuePointer target) {
    return withKonduConnection(std::move(connection), Flavor::received, std::move(target));
}

std::shared_ptr<NWDConnection> NWDConnection::withEndpoint(Endpoint endpoint, QueuePointer target) {
    return withKonduConnection(Connection::toEndpoint(endpoint, anyQueueBeside(target)), Flavor::outgoing, target);
}

std::shared_ptr<NWDConnection> NWDConnection::withServiceName(std::string name, QueuePointer target) {
    if (name.empty()) return nullptr;
    return withKonduConnection(Connection::toService(std::move(name), anyQueueBeside(target)), Flavor::outgoing,
                               target);
}

// Hands out a reference taken under the lock, so callers can go on without it even if the
// connection becomes invalid meanwhile. Null afterwards.
std::shared_ptr<Connection> NWDConnection::konduConnection() const {
    std::lock_guard lock(lock_);
    return conn_;
}

void NWDConnection::setHandleMessage(MessageHandler handler) {
    std::lock_guard lock(lock_);
    // Forbidden after the start, because received() reads the handler without the lock.
    CHECK(!started_ && !invalid_);
    handleMessage_ = std::move(handler);
}

void NWDConnection::addTerminationImminentHandler(Task handler) {
    std::lock_guard lock(lock_);
    termImminentHandlers_.push_back(std::move(handler));
}

void NWDConnection::start() {
    std::lock_guard lock(lock_);
    // A second start does nothing, and neither does a start after invalidate().
    if (!invalid_ && !std::exchange(started_, true)) conn_->resume();
}

void NWDConnection::invalidate() {
    std::lock_guard lock(lock_);
    if (!std::exchange(invalid_, true)) conn_->invalidate();
}

Error NWDConnection::sendMessage(const Dictionary& message) {
    const auto connection = konduConnection();
    if (!connection) return makeError(Failure::invalid);
    if (flavor_ == Flavor::peer) return connection->send(message);  // what gathers messages holds the transaction

    // Ends with this function if everything has been sent by then.
    Subscription transaction = line_->beginTransaction();
    Error error = connection->send(message);
    // What is still unsent needs the transaction for longer, so the barrier's task takes it along
    // and releases it when the task itself is released. The shared pointer makes the capture
    // copyable.
    if (connection->hasUnsent())
        connection->barrier([untilLeft = std::make_shared<Subscription>(std::move(transaction))] {});
    return error;
}

// Asks the other side for an acknowledgement. Without a duration it is requested but not waited
// for; with one the call blocks for it, holding the transaction meanwhile.
Error NWDConnection::sendMessage(Dictionary message, std::optional<Duration> waitForAck) {
    message[needsAckKey] = true;
    if (!waitForAck) return sendMessage(message);
    const auto connection = konduConnection();
    if (!connection) return makeError(Failure::invalid);
    const Subscription transaction = line_->beginTransaction();
    return connection->sendAndWait(message, *waitForAck).error();
}

// Acknowledges before the handler runs, so the reply confirms arrival, not processing, and the
// handler does not see the key. The sequence number also counts errors, interruptions and other
// events: with one interruption between two messages, their numbers differ by 2.
void NWDConnection::received(Message message) {
    ++mseqno_;
    if (message.body.get(needsAckKey, false)) {
        message.body.erase(needsAckKey);
        message.reply({});
    }
    if (handleMessage_) handleMessage_(std::move(message.body), mseqno_);
}

void NWDConnection::interrupted() {
    ++mseqno_;
    interrupted_ = true;
    // A peer survives an interruption, while the other flavors are finished by it, as they do not
    // connect again.
    if (flavor_ != Flavor::peer) invalidate();
}

void NWDConnection::becameInvalid() {
    ++mseqno_;
    std::unique_lock lock(lock_);
    invalid_ = true;
    // Moved into a local that lasts to the end of the function, so the handlers and what they
    // capture are destroyed after the unlock and after the invalidation handlers have run.
    const auto dropped =
        std::tuple(std::move(conn_), std::exchange(handleMessage_, nullptr), std::exchange(termImminentHandlers_, {}));
    lock.unlock();
    runInvalidationHandlers();
}

void NWDConnection::terminationImminent() {
    ++mseqno_;
    std::unique_lock lock(lock_);
    // Taken out of the list, so each handler runs at most once, and run without the lock, so that
    // it may call back into this object.
    const auto handlers = std::exchange(termImminentHandlers_, {});
    lock.unlock();
    // First, since a handler may end the process.
    connection_log.info("Connection %p received termination imminent", this);
    for (const Task& handler : handlers) handler();
}
