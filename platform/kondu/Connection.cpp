/*
 * Runs a connection from creation to its end. The factories register it in the program's table,
 * resume() starts the session or connects to an endpoint, and openSession() connects to a named
 * service on demand. Sends go down through the session, and messages and calls come back up
 * through handle(). mutex_ guards the session pointer and the flags and is released before
 * handlers or session waits run, since both may come back into the connection. invalid_ stops new
 * traffic; finished_, set with it or later, lets the handlers go.
 */
#include "platform/kondu/Connection.h"

#include "platform/kondu/ConnectionTable.h"
#include "platform/kondu/KonduLog.h"
#include "platform/kondu/LauncherLine.h"
#include "platform/kondu/Session.h"
#include "platform/kondu/Turns.h"
#include "platform/log/Log.h"
#include "platform/queues/Program.h"

namespace kondu {
namespace {

using Lock = std::unique_lock<std::mutex>;

thread_local Connection* currentConnection = nullptr;

Payload payloadOf(const Call& call) { return {.method = &call.method, .values = call.arguments}; }

Result<Dictionary> dictionaryIn(Answer answer) {
    if (answer.error) return std::move(answer.error);
    // Only an answer with exactly one result that is a dictionary passes; none, two, or a single
    // number are a bad reply.
    Dictionary* body = answer.results.size() == 1 ? answer.results[0].as<Dictionary>() : nullptr;
    if (!body) return makeError(Failure::badReply);
    return std::move(*body);
}

}  // namespace

Connection::Current::Current(Connection* connection) : outer_(std::exchange(currentConnection, connection)) {}
Connection::Current::~Current() { currentConnection = outer_; }

std::shared_ptr<Connection> Connection::current() {
    return currentConnection ? currentConnection->shared_from_this() : nullptr;
}

Connection::Connection(Kind kind, std::shared_ptr<Queue> queue)
    : kind_(kind),
      line_(LauncherLine::of(queue->program)),
      table_(queue->program.shared<ConnectionTable>()),
      readQueue_(queue->program.makeQueue("kondu.read")),
      turns_(std::make_shared<Turns>(std::move(queue))) {}

Connection::~Connection() {
    if (session_) session_->close();
    if (const auto table = table_.lock()) table->remove(*this);
}

std::shared_ptr<Connection> Connection::toService(std::string name, std::shared_ptr<Queue> queue) {
    std::shared_ptr<Connection> connection(new Connection(Kind::toService, std::move(queue)));
    connection->service_ = std::move(name);
    if (const auto table = connection->table_.lock()) table->add(connection);
    return connection;
}

std::shared_ptr<Connection> Connection::toEndpoint(Endpoint endpoint, std::shared_ptr<Queue> queue) {
    std::shared_ptr<Connection> connection(new Connection(Kind::toEndpoint, std::move(queue)));
    connection->endpoint_ = endpoint;
    if (const auto table = connection->table_.lock()) table->add(connection);
    return connection;
}

std::shared_ptr<Connection> Connection::accept(std::unique_ptr<Stream> stream, Peer peer,
                                               std::shared_ptr<Queue> queue) {
    std::shared_ptr<Connection> connection(new Connection(Kind::accepted, std::move(queue)));
    connection->peer_ = std::move(peer);
    connection->session_ = std::make_shared<Session>(*connection, std::move(stream));
    // If the table is gone or refuses, the last reference dies on return, and the destructor
    // closes the session.
    if (const auto table = connection->table_.lock(); table && table->keep(connection)) return connection;
    kondu_log.error("Refusing process %d: it has too many connections", connection->peer_.process);
    return nullptr;
}

void Connection::exportTarget(std::shared_ptr<Target> target) {
    Lock lock(mutex_);
    // The swap leaves the old target in the parameter, which dies after the lock, so its
    // destructor runs unlocked. After the end nothing is stored, or a late export would rebuild
    // the cycle that dropHandlers() broke.
    if (!finished_) exported_.swap(target);
}

void Connection::setQueue(std::shared_ptr<Queue> queue) {
    Lock lock(mutex_);
    CHECK(!resumed_);
    turns_->setQueue(std::move(queue));
}

void Connection::gatherMessages() {
    Lock lock(mutex_);
    CHECK(kind_ == Kind::accepted && !resumed_);
    session_->gatherMessages();
}

std::shared_ptr<Queue> Connection::queue() const { return turns_->queue(); }

bool Connection::isValid() const {
    Lock lock(mutex_);
    return !invalid_;
}

void Connection::resume() {
    Lock lock(mutex_);
    // The first call on a valid connection passes, later ones return here. Handlers have to be set
    // by then: a terminationImminent set afterwards gets no subscription.
    if (invalid_ || std::exchange(resumed_, true)) return;
    if (terminationImminent) {
        const auto tell = weakly(this, [](Connection& self) {
            self.useHandlers([&] {
                if (self.terminationImminent) self.terminationImminent();
            });
        });
        // The transaction keeps an idle program alive until its handler has run.
        termination_ = line_->onTerminationImminent([line = line_.get(), queue = queue(), tell] {
            const auto transaction = std::make_shared<Subscription>(line->beginTransaction());
            queue->async([tell = Task(tell), transaction] { tell(); });
        });
    }
    if (kind_ == Kind::accepted) session_->start();
    if (kind_ == Kind::toEndpoint) connectLocked();
}

// Needs mutex_ held. `refused` ends in invalidate(), which takes that mutex, so connect() must not
// run it before returning. It holds the connection weakly, so a pending refusal does not keep it
// alive.
void Connection::connectLocked() {
    const auto refused = weakly(this, [](Connection& self) {
        kondu_log.info("No program serves %{public}s", self.service_);
        self.invalidate();
    });
    session_ = std::make_shared<Session>(
        *this, kind_ == Kind::toService ? line_->connect(service_, refused) : line_->connect(endpoint_));
    session_->start();
    // The owner of an endpoint may be the one who speaks first.
    if (kind_ == Kind::toEndpoint) session_->send({FrameKind::hello}, {});
}

std::shared_ptr<Session> Connection::openSession() {
    std::shared_ptr<Session> lost;  // dies outside the lock
    Lock lock(mutex_);
    if (!resumed_ && kind_ != Kind::accepted) {
        // resume() takes the mutex itself, and it is not recursive. Another thread may invalidate
        // in the gap, so invalid_ is read only after locking again.
        lock.unlock();
        resume();
        lock.lock();
    }
    if (invalid_) return nullptr;
    // With connectsAgain cleared, a session that is over is still returned, and sends fail on it
    // instead of reaching a service that has lost its state.
    if (kind_ == Kind::toService && (!session_ || (connectsAgain && session_->isOver()))) {
        lost = session_;
        connectLocked();
    }
    return session_;
}

std::shared_ptr<Session> Connection::sessionToSendOn() {
    if (sendsWaitForRoom) waitForRoom();
    return openSession();
}

void Connection::waitForRoom() {
    if (kind_ != Kind::toService) return;
    // Copies the pointer and waits unlocked; other threads could otherwise not use the connection
    // meanwhile. Before the first send there is no session and so nothing to wait for.
    Lock lock(mutex_);
    const auto session = session_;
    lock.unlock();
    if (session) session->waitForRoom();
}

Error Connection::failAsInvalid(const Replier& reply) {
    const Error error = makeError(Failure::invalid);
    failOn(*turns_, reply, error);
    return error;
}

std::shared_ptr<Target> Connection::remoteTarget(std::function<void(Error)> lost) {
    return makeTarget([self = shared_from_this(), lost = std::move(lost)](const Call& call) {
        const auto session = self->sessionToSendOn();
        const Error error =
            session ? session->send({FrameKind::call}, payloadOf(call), call.reply) : self->failAsInvalid(call.reply);
        if (error && lost && !call.reply) self->turns_->async([lost, error] { lost(error); });
    });
}

std::shared_ptr<Target> Connection::synchronousTarget(Duration limit) {
    return makeTarget([self = shared_from_this(), limit](Call call) {
        if (call.reply)
            call.reply.answer(self->callAndWait(call, limit));
        else
            self->remoteTarget()->receive(std::move(call));
    });
}

Answer Connection::callAndWait(const Call& call, Duration limit) {
    // openSession() does not resume an accepted connection, and one that is not reading would wait
    // out its limit for a reply that nobody reads.
    resume();
    const auto session = openSession();
    if (!session) return {makeError(Failure::invalid)};
    return session->sendAndWait({FrameKind::call}, payloadOf(call), limit);
}

Error Connection::send(const Dictionary& body) {
    const auto session = sessionToSendOn();
    return session ? session->send({FrameKind::message}, {&body}) : makeError(Failure::invalid);
}

void Connection::send(const Dictionary& body, std::function<void(Result<Dictionary>)> replied) {
    Replier reply([replied = std::move(replied)](Answer answer) { replied(dictionaryIn(std::move(answer))); });
    if (const auto session = sessionToSendOn())
        session->send({FrameKind::message}, {&body}, std::move(reply));
    else
        failAsInvalid(reply);
}

Result<Dictionary> Connection::sendAndWait(const Dictionary& body, Duration limit) {
    resume();
    const auto session = openSession();
    if (!session) return makeError(Failure::invalid);
    return dictionaryIn(session->sendAndWait({FrameKind::message}, {&body}, limit));
}

void Connection::barrier(Task left) {
    resume();
    Lock lock(mutex_);
    const auto session = session_;
    lock.unlock();
    if (session)
        session->barrier(std::move(left));
    else
        turns_->async(std::move(left));
}

bool Connection::hasUnsent() const {
    Lock lock(mutex_);
    return session_ && session_->hasUnsent();
}

// The program's end may come from another queue while a handler runs; then the last one out drops them.
template <class Function>
void Connection::useHandlers(Function function) {
    // `function` runs unlocked but counted. If the end comes while two are inside, the first to
    // leave counts 2 down to 1 and returns; the second reaches 0 and drops the handlers. Once
    // finished_ is set, no new function starts.
    Lock lock(mutex_);
    if (finished_) return;
    ++handlersInUse_;
    lock.unlock();
    function();
    lock.lock();
    if (--handlersInUse_ > 0 || !finished_) return;
    lock.unlock();
    dropHandlers();
}

void Connection::dropHandlers() {
    Lock lock(mutex_);
    const auto dropped = std::tuple(std::exchange(message, nullptr), std::exchange(incoming, nullptr),
                                    std::exchange(interrupted, nullptr), std::exchange(invalidated, nullptr),
                                    std::exchange(terminationImminent, nullptr), std::exchange(failed, nullptr),
                                    std::exchange(context, {}), std::move(exported_), std::move(termination_));
    // `dropped` was declared after `lock` and so dies first; without this unlock the handlers'
    // destructors would run under the mutex and could deadlock by calling back into the
    // connection.
    lock.unlock();
}

void Connection::handle(Message received) {
    if (!isValid()) return;
    const Current current(this);
    useHandlers([&] {
        if (message) message(std::move(received));
    });
}

void Connection::handle(std::shared_ptr<Target> object, Call call) {
    Lock lock(mutex_);
    if (invalid_) return;
    if (!object) object = exported_;
    lock.unlock();
    if (!object) return call.reply.fail(makeError(Failure::badCall, "no object is exported"));

    const Current current(this);
    useHandlers([&] {
        if (incoming)
            incoming(std::move(object), std::move(call));
        else
            object->receive(std::move(call));
    });
}

void Connection::invalidate() {
    Lock lock(mutex_);
    if (std::exchange(invalid_, true)) return;
    const auto session = session_;
    lock.unlock();
    if (session) session->close();
    // Goes by the queue, so `invalidated` does not run inside the caller. If the connection dies
    // first, the weak hold lets the event lapse.
    turns_->async(weakly(this, [](Connection& self) { self.finish(); }));
}

void Connection::sessionEnded(const Error& cause) {
    useHandlers([&] {
        if (cause && failed) failed(cause);
        if (kind_ == Kind::toService && isValid() && interrupted) interrupted();
    });
    if (kind_ != Kind::toService) finish();
}

void Connection::finish() {
    // Setting finished_ while counted in useHandlers() lets `invalidated` still run and has the
    // handlers dropped afterwards. A second finish() is turned away at the door, so the event
    // comes once.
    useHandlers([this] {
        Lock lock(mutex_);
        invalid_ = finished_ = true;
        lock.unlock();
        if (const Task handler = std::exchange(invalidated, nullptr)) handler();
    });
    // Must stay last: for an accepted connection the table may hold the last reference, and then
    // this destroys the object.
    if (const auto table = table_.lock()) table->remove(*this);
}

void Connection::discard() {
    Lock lock(mutex_);
    // No event is raised on this way out. Where handlers are still running, the last useHandlers()
    // to leave drops them instead.
    invalid_ = finished_ = true;
    const auto session = session_;
    const bool handlersAreFree = handlersInUse_ == 0;
    lock.unlock();
    if (session) session->discard();
    if (handlersAreFree) dropHandlers();
}

}  // namespace kondu
