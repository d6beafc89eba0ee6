/*
 * Runs one side of a connection over a Stream: it writes frames for messages, calls, answers and
 * releases, and hands the peer's requests on to the connection's turns. Answers are matched by
 * number, either to replies_, whose handlers run on the queue, or to waiters_, whose threads are
 * woken from the reading side. mutex_ guards this bookkeeping and writeMutex_ the order of
 * writing. The end comes in two steps: end() stops reading and sending at once, and tellEnd()
 * follows on the queue, fails the open replies and tells the connection.
 */
#include "platform/kondu/Session.h"

#include "platform/kondu/KonduLog.h"
#include "platform/kondu/LauncherLine.h"
#include "platform/kondu/Limits.h"
#include "platform/log/Log.h"
#include "platform/queues/Program.h"
#include "platform/queues/ProgramEnd.h"
#include "platform/values/Archive.h"

namespace kondu {
namespace {

constexpr std::size_t costOfAFrame = 256;  // in memory while it is unhandled, besides its bytes
constexpr std::size_t gatheredMax = 64 << 10;
constexpr Duration programEndCheck = 1s;

}  // namespace

// Fails the reply in a later turn and not within the caller's own call. If the queue drops the
// task, unlessRun goes with it and abandons the reply.
void failOn(Turns& turns, const Replier& reply, Error error) {
    if (!reply) return;
    const auto unlessRun = std::make_shared<Subscription>([reply] { reply.abandon(); });
    turns.async([reply, unlessRun, error = std::move(error)] { reply.fail(error); });
}

struct Session::Waiter {
    explicit Waiter(Engine& engine) : answered(engine) {}

    const Semaphore answered;
    Answer answer;
};

// Stands for one of the peer's objects, and releases it when it goes.
class Session::RemoteObject final : public Target {
public:
    RemoteObject(Session& session, std::uint64_t number)
        : session(session.weak_from_this()), number(number), turns_(session.turns_) {}

    ~RemoteObject() override {
        const auto open = session.lock();
        if (!open) return;
        Lock lock(open->mutex_);
        // objectFor() may already have put a new proxy under this number after the last pointer to
        // this one went; that entry has to stay.
        if (const auto entry = open->imports_.find(number); entry != open->imports_.end() && entry->second.expired())
            open->imports_.erase(entry);
        lock.unlock();
        // The count tells the peer how many of its references have arrived, so that one still
        // under way keeps the object alive. mutex_ is released first, because write() may take it
        // in lossError().
        open->write({FrameKind::release, number, received}, {});
    }

    void receive(Call call) override {
        const auto open = session.lock();
        if (!open) return failOn(*turns_, call.reply, makeError(Failure::invalid));
        if (open->waitsForRoom_) open->waitForRoom();
        open->send({FrameKind::call, number}, {.method = &call.method, .values = call.arguments},
                   std::move(call.reply));
    }

    const std::weak_ptr<Session> session;
    const std::uint64_t number;
    std::atomic<std::uint64_t> received = 0;

private:
    const std::shared_ptr<Turns> turns_;
};

// Serves one frame.
class Session::ObjectCoder final : public binary::ObjectCoder {
public:
    using Owner = binary::ObjectReference::Owner;

    explicit ObjectCoder(Session& session) : session_(session) {}

    // An object that came from this very session goes back by the peer's own number, so the peer
    // finds its original. A proxy of another session is exported like a local object, and calls to
    // it pass through here.
    std::optional<binary::ObjectReference> referenceFor(const LiveObject& object) override {
        const auto target = std::dynamic_pointer_cast<Target>(object);
        if (!target) return std::nullopt;
        const auto* remote = dynamic_cast<const RemoteObject*>(target.get());
        if (remote && remote->session.lock().get() == &session_) return {{Owner::receiver, remote->number}};
        return {{Owner::sender, session_.exports_.add(target)}};
    }

    LiveObject objectFor(binary::ObjectReference reference) override {
        if (reference.owner == Owner::receiver) return session_.exports_.find(reference.number);
        Lock lock(session_.mutex_);
        // Holds the proxy weakly, so that it goes when its last user does. A number that arrives
        // twice while the proxy lives yields the same proxy, with received at 2.
        std::weak_ptr<RemoteObject>& known = session_.imports_[reference.number];
        auto remote = known.lock();
        if (!remote) known = remote = std::make_shared<RemoteObject>(session_, reference.number);
        ++remote->received;
        return remote;
    }

private:
    Session& session_;
};

Session::Session(Connection& connection, std::unique_ptr<Stream> stream)
    : connection_(connection.weak_from_this()),
      kind_(connection.kind_),
      peerProcess_(connection.peer_.process),
      waitsForRoom_(kind_ == Connection::Kind::toService && connection.sendsWaitForRoom),
      line_(connection.line_),
      readQueue_(connection.readQueue_),
      turns_(connection.turns_),
      stream_(std::move(stream)),
      untilFirstWord_(kind_ == Connection::Kind::accepted ? beginTransaction() : nullptr) {}

// Replies are left only when the queue has dropped the task that would have failed them.
Session::~Session() {
    for (const auto& [number, reply] : replies_) reply.abandon();
}

void Session::start() {
    Lock lock(mutex_);
    if (std::exchange(started_, true)) return;
    if (untilFirstWord_)
        firstWordTimer_ = readQueue_->after(
            firstWordLimit, weakly(this, [](Session& self) { self.drop(Failure::nonsense, "it says nothing"); }));

    // Weak, because the session owns the stream, which owns this function. With the session gone,
    // all data counts as taken.
    stream_->received = [weak = weak_from_this()](std::string_view data) {
        const auto self = weak.lock();
        return self ? self->read(asBytes(data)) : data.size();
    };
    stream_->ended = weakly(this, [](Session& self) { self.end(); });
    stream_->closed = weakly(this, [](Session& self, const Error&) { self.end(); });
    stream_->start(readQueue_);
}

// Takes mutex_, so it must not be called with that held. A service lost without our closing counts
// as interrupted; every other loss is invalid.
Error Session::lossError() const {
    Lock lock(mutex_);
    return makeError(kind_ == Connection::Kind::toService && !closedByUs_ ? Failure::interrupted : Failure::invalid);
}

Session::Transaction Session::beginTransaction() const {
    return std::make_shared<Subscription>(line_->beginTransaction());
}

// Sending

Error Session::write(const FrameHead& head, const Payload& payload) {
    if (over_) return lossError();
    ObjectCoder objects(*this);
    auto frame = encodeFrame(head, payload, &objects);
    if (!frame) {
        kondu_log.error("Not sending a message that is too large or nests too deeply");
        return makeError(Failure::tooLarge);
    }
    // drop() and lossError() take mutex_ under writeMutex_, so nobody may write while holding
    // mutex_.
    Lock lock(writeMutex_);
    if (stream_->unsent() + gathered_.size() + frame->size() > Stream::unsentMax) {
        drop(Failure::overrun);
        return lossError();
    }
    // Only messages without a reply are gathered. Any other frame first pushes out what is
    // gathered, so the order on the wire stays that of sending.
    if (gathers_ && head.kind == FrameKind::message && head.number == 0) {
        gatherLocked(*frame);
        return {};
    }
    writeGatheredLocked();
    // A peer that has gone is reported by the reading side, after all that it had sent.
    return stream_->write(std::move(*frame)) ? Error{} : lossError();
}

void Session::gatherLocked(const Bytes& frame) {
    if (gathered_.size() + frame.size() > gatheredMax) {
        writeGatheredLocked();
        gathered_.reserve(gatheredMax);  // a flood fills this one too
    }
    append(gathered_, frame);
    if (std::exchange(writeIsDue_, true)) return;
    turns_->queue()->async([self = shared_from_this(), untilWritten = beginTransaction()] {
        self->writeGathered();
        self->holdTransactionWhileUnsent();
    });
}

void Session::writeGathered() {
    Lock lock(writeMutex_);
    writeIsDue_ = false;
    writeGatheredLocked();
}

// With 50,000 bytes in a buffer of 65,536, the spare 15,536 exceed an eighth of the size, 6,250,
// and are given back if the stream is behind. With 60,000 the spare 5,536 stay below 7,500 and the
// buffer is left as it is.
void Session::writeGatheredLocked() {
    if (gathered_.empty()) return;
    // It may be kept for long, and the bound counts only its size.
    if (gathered_.capacity() - gathered_.size() > gathered_.size() / 8 && hasUnsent()) gathered_.shrink_to_fit();
    stream_->write(std::exchange(gathered_, {}));
}

// One barrier at a time: one for each reply would take ten times the room of small replies that the peer leaves unread.
void Session::holdTransactionWhileUnsent() {
    if (!hasUnsent() || holdsTransactionForUnsent_.exchange(true)) return;
    start();
    stream_->barrier(weakly(this, [untilLeft = beginTransaction()](Session& self) {
        self.holdsTransactionForUnsent_ = false;
        self.holdTransactionWhileUnsent();
    }));
}

// A loss that the reading side has yet to see fails the reply there, behind the peer's last messages. So whoever has
// heard of the loss finds the session over, and the next call connects again.
bool Session::isFinal(const Error& ofWrite) const {
    return ofWrite && (over_ || isFailure(ofWrite, Failure::tooLarge));
}

Error Session::send(FrameHead head, const Payload& payload, Replier reply) {
    if (!reply) return write(head, payload);

    Lock lock(mutex_);
    head.number = ++lastNumber_;
    // Entered before the write, since the answer may arrive on the reading side before write()
    // returns.
    replies_[head.number] = std::move(reply);
    lock.unlock();

    const Error error = write(head, payload);
    // If the session was over already, tellEnd() may have run and would miss this entry. If both
    // get to it, answer() finds it gone the second time.
    if (isFinal(error)) turns_->async([self = shared_from_this(), head, error] { self->answer(head.number, {error}); });
    return error;
}

Answer Session::sendAndWait(FrameHead head, const Payload& payload, Duration limit) {
    const auto waiter = std::make_shared<Waiter>(readQueue_->engine);
    Lock lock(mutex_);
    head.number = ++lastNumber_;
    waiters_[head.number] = waiter;
    resumeReading(lock);  // the queue that is behind may be the one that waits
    endWaitsWithProgram();

    const auto ask = [&] {
        if (Error error = write(head, payload); isFinal(error)) acceptAnswer(head.number, {std::move(error)}, 0);
    };
    stream_->readHere(std::ref(ask), waiter->answered, limit);

    lock.lock();
    // Still there: nobody has answered. If it is gone, the answer is complete even when the limit
    // has passed, because acceptAnswer() and end() fill it in under the lock. A late answer finds
    // no entry and is dropped.
    if (waiters_.erase(head.number)) return {makeError(Failure::timedOut)};
    return std::move(waiter->answer);
}

// Observes the end only once, since a call is too short to do so each time.
void Session::endWaitsWithProgram() {
    Program& program = readQueue_->program;
    if (!observesProgramEnd_.exchange(true))
        programEnd_ = ProgramEnd::observe(program, weakly(this, [](Session& self) { self.endWaits(); }));
    // The program may have ended before it was observed, and the waiter entered just before would
    // then hear nothing.
    if (program.ended()) endWaits();
}

void Session::endWaits() {
    Lock lock(mutex_);
    if (waiters_.empty()) return;
    lock.unlock();
    end();
    stream_->close();
}

void Session::barrier(Task left) {
    // Gathered messages must reach the stream first, or the barrier would be passed before they
    // leave.
    writeGathered();
    if (!hasUnsent()) return turns_->async(std::move(left));

    Lock lock(mutex_);
    if (over_) {
        lock.unlock();
        return turns_->async(std::move(left));
    }
    const std::uint64_t number = ++lastNumber_;
    // Kept here and not in the stream's callback, so that tellEnd() can run it when the session
    // ends before the barrier is reached. Whoever runs it takes the entry out first, so it runs at
    // most once.
    barriers_[number] = std::move(left);
    lock.unlock();
    stream_->barrier(weakly(this, [number](Session& self) {
        self.turns_->async([held = self.shared_from_this(), number] { held->runBarrier(number); });
    }));
}

void Session::runBarrier(std::uint64_t number) {
    Lock lock(mutex_);
    const auto entry = barriers_.extract(number);
    lock.unlock();
    if (entry) entry.mapped()();
}

void Session::waitForRoom() {
    Engine& engine = readQueue_->engine;
    const auto mustWait = [this] {
        return !over_ && !peerIsStuck_ && stream_->unsent() > unsentToServiceMax && !readQueue_->program.ended();
    };
    while (mustWait()) {
        const Semaphore left(engine);
        stream_->barrier(weakly(this, [left](Session& self) {
            self.peerIsStuck_ = false;
            left.signal();
        }));
        Instant hasRead = engine.now();
        // Other threads may send meanwhile, so progress means a new low of unsent bytes, which
        // restarts the clock. From 900 down to 700 is progress; up to 800 and back to 750 is not.
        for (std::size_t least = stream_->unsent(); !left.wait(programEndCheck) && mustWait();) {
            if (const std::size_t unsent = stream_->unsent(); unsent < least) {
                least = unsent;
                hasRead = engine.now();
            } else if (engine.now() - hasRead >= waitForReaderMax) {
                // Ends this wait and spares later calls one, until the barrier's callback shows
                // that the peer reads again.
                peerIsStuck_ = true;
            }
        }
    }
}

void Session::sendAnswer(std::uint64_t number, const Answer& answer) {
    Error error = answer.error;
    if (!error) error = write({FrameKind::reply, 0, number}, {.values = answer.results});
    // Results that cannot be encoded would leave the caller without an answer, so the error goes
    // in their place.
    if (error) {
        const Value archived = archive(error);
        write({FrameKind::failure, 0, number}, {.values = {&archived, 1}});
    }
    holdTransactionWhileUnsent();
}

// Reading

std::size_t Session::read(ByteView data) {
    std::size_t taken = 0;
    while (taken < data.size() && !over_) {
        const ByteView rest = data.subspan(taken);
        // Empty means malformed; 0 or more than there is means that the rest has yet to come. Of a
        // frame of 100 bytes, 60 are left for the next read; from 150, 100 are taken and the loop
        // goes on with 50.
        const auto size = frameSize(rest);
        if (size && (*size == 0 || *size > rest.size())) {
            stream_->resume();
            return taken;
        }
        // Before decoding, because objectFor() counts references and the same bytes are read again
        // after the pause.
        if (pauseIfBehind()) return taken;

        ObjectCoder objects(*this);
        auto frame = size ? decodeFrame(rest.first(*size), &objects) : std::nullopt;
        if (frame && accept(std::move(*frame)))
            taken += *size;
        else
            drop(Failure::nonsense);
    }
    return data.size();
}

bool Session::pauseIfBehind() {
    Lock lock(mutex_);
    // A thread that waits may need an answer that lies behind the unhandled frames, so reading
    // goes on past the usual bound, up to a second one at which the session is dropped.
    if (waiters_.empty()) return paused_ = unhandled_ > unhandledMax;
    paused_ = false;
    if (unhandled_ <= unhandledWhileWaitingMax) return false;
    lock.unlock();
    drop(Failure::nonsense, "it floods a caller that waits");
    return true;
}

void Session::resumeReading(Lock& lock) {
    const bool wasPaused = std::exchange(paused_, false);
    lock.unlock();
    if (wasPaused) stream_->resume();
}

template <class Work>
void Session::handOn(std::size_t size, Work work) {
    const std::size_t cost = size + costOfAFrame;
    Lock lock(mutex_);
    unhandled_ += cost;
    lock.unlock();
    turns_->async([self = shared_from_this(), cost, work = std::move(work)]() mutable {
        work();
        Lock lock(self->mutex_);
        // Half the bound, so that reading does not stop and start again around a single frame.
        if ((self->unhandled_ -= cost) <= unhandledMax / 2) self->resumeReading(lock);
    });
}

bool Session::accept(Frame frame) {
    const std::size_t size = frame.memory;
    Lock lock(mutex_);
    // Held until this function returns, by when acceptRequest() has begun the request's own
    // transaction, so none is missing in between.
    const Transaction untilThisIsAccepted = std::move(untilFirstWord_);
    lock.unlock();
    if (untilThisIsAccepted) readQueue_->cancel(firstWordTimer_);

    switch (frame.head.kind) {
        case FrameKind::message:
        case FrameKind::call: return acceptRequest(std::move(frame), size);
        case FrameKind::reply: acceptAnswer(frame.head.number, {{}, std::move(frame.values)}, size); return true;
        case FrameKind::failure:
            acceptAnswer(frame.head.number, {*unarchive<Error>(frame.values[0])}, size);
            return true;
        case FrameKind::release: {
            auto target = exports_.release(frame.head.object, frame.head.number);
            if (!target) return false;
            // The task does nothing but own the target, so the reference goes on the queue, behind
            // the requests that came before.
            handOn(size, [toDieOnTheQueue = std::move(target)] {});
            return true;
        }
        case FrameKind::hello: return true;
    }
    return false;
}

bool Session::acceptRequest(Frame frame, std::size_t size) {
    std::shared_ptr<Target> object;
    if (frame.head.object != 0 && !(object = exports_.find(frame.head.object))) return false;

    // Moved, since the object may only die on the queue.
    handOn(size, [this, frame = std::move(frame), object = std::move(object),
                  transaction = beginTransaction()]() mutable {
        const auto connection = connection_.lock();
        if (!connection) return;
        Replier reply = replierFor(frame.head.number, transaction);
        Array& values = frame.values;
        if (frame.head.kind == FrameKind::message)
            return connection->handle(Message{std::move(*values[0].as<Dictionary>()), std::move(reply)});
        std::string method = std::move(*values[0].as<std::string>());
        values.erase(values.begin());
        connection->handle(std::move(object), Call{std::move(method), std::move(values), std::move(reply), connection});
    });
    return true;
}

Replier Session::replierFor(std::uint64_t number, Transaction transaction) {
    if (number == 0) return {};
    return Replier(weakly(this, [number, untilAnswered = std::move(transaction)](Session& self, const Answer& answer) {
        self.sendAnswer(number, answer);
    }));
}

void Session::acceptAnswer(std::uint64_t number, Answer answer, std::size_t size) {
    Lock lock(mutex_);
    // A waiter is woken from the reading side, since its own queue may be the one it blocks.
    // Waiters and replies draw their numbers from one counter, so a number is in one map at most.
    if (const auto entry = waiters_.extract(number)) {
        entry.mapped()->answer = std::move(answer);
        lock.unlock();
        return entry.mapped()->answered.signal();
    }
    lock.unlock();
    handOn(size, [this, number, arrived = std::move(answer)]() mutable { this->answer(number, std::move(arrived)); });
}

void Session::answer(std::uint64_t number, Answer answer) {
    Lock lock(mutex_);
    const auto entry = replies_.extract(number);
    lock.unlock();
    if (entry) entry.mapped().answer(std::move(answer));
}

// Ending

void Session::close() {
    Lock lock(mutex_);
    // Before end(), so that the loss it reports is invalid and not interrupted.
    closedByUs_ = true;
    lock.unlock();
    if (end()) closeWhenSent();
}

void Session::discard() {
    Lock lock(mutex_);
    // Taken out before end(), so that tellEnd() finds none to fail and no barrier to run.
    const auto replies = std::exchange(replies_, {});
    const auto barriers = std::exchange(barriers_, {});
    lock.unlock();
    for (const auto& [number, reply] : replies) reply.abandon();
    end();
    stream_->close();
    exports_.close();
}

void Session::drop(Failure failure, std::string_view detail) {
    const Error cause = makeError(failure, detail);
    if (!end(cause)) return;
    kondu_log.error("Dropping the connection to process %d: %{public}s", peerProcess_, cause.text);
    stream_->close();
}

// Stops reading and sending at once, and fails the callers that wait. All others hear of it in their turn, by
// tellEnd(). False: it has been called before.
bool Session::end(Error cause) {
    if (endBegun_.exchange(true)) return false;
    const Error loss = lossError();
    // Whoever sees the end posts behind this. Not under the lock: a queue that has ended lets go of the peer's objects.
    turns_->async([self = shared_from_this(), cause = std::move(cause)] { self->tellEnd(cause); });
    over_ = true;

    Lock lock(mutex_);
    const Transaction untilFirstWord = std::move(untilFirstWord_);
    if (untilFirstWord) readQueue_->cancel(firstWordTimer_);
    // Not by way of the queue, which may be the one that waits.
    for (const auto& [number, waiter] : std::exchange(waiters_, {})) {
        waiter->answer = {loss};
        waiter->answered.signal();
    }
    lock.unlock();
    return true;
}

// On the queue, after all that the peer had sent: fails the open replies, and tells the connection.
void Session::tellEnd(const Error& cause) {
    // This turn may run before end() has got as far as setting it, and the handlers below must
    // find the session over.
    over_ = true;
    const Error loss = lossError();
    Lock lock(mutex_);
    const auto replies = std::exchange(replies_, {});
    const auto barriers = std::exchange(barriers_, {});
    lock.unlock();

    for (const auto& [number, reply] : replies) reply.fail(loss);
    for (const auto& [number, left] : barriers) left();
    if (const auto connection = connection_.lock()) connection->sessionEnded(cause);
    exports_.close();
    closeWhenSent();
}

// Closes the stream once the peer has read what we sent, or has had time enough for that.
void Session::closeWhenSent() {
    writeGathered();
    if (!hasUnsent()) return stream_->close();
    start();
    // The task holds the session, and with it the stream, until the peer has read or lingerLimit
    // passes. The barrier cancels it, which lets the session go early.
    const Queue::Delayed limit = readQueue_->after(
        lingerLimit, [self = shared_from_this(), untilLeft = beginTransaction()] { self->stream_->close(); });
    stream_->barrier(weakly(this, [limit](Session& self) {
        self.stream_->close();
        self.readQueue_->cancel(limit);
    }));
}

}  // namespace kondu
