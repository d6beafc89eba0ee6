/*
 * Counts open transactions and settles the program's end with the launcher over the pipe.
 * endWhenIdle() asks for it once nothing is open, mayEnd() answers with busy or ending, and after
 * ending the last transaction to close queues exit(0) on the main queue. One mutex guards the
 * state, and handlers run without it.
 */
#include "platform/launch/Ending.h"

namespace launch {

Ending::Ending(Program& program, std::shared_ptr<MessagePipe> pipe)
    : engine_(program.engine), mainQueue_(program.mainQueue), pipe_(std::move(pipe)), idleSince_(engine_.now()) {}

Subscription Ending::beginTransaction() {
    std::lock_guard lock(mutex_);
    ++transactions_;
    return Subscription(weakly(this, [](Ending& self) { self.endTransaction(); }));
}

Subscription Ending::beginLastingTransaction() {
    Subscription transaction = beginTransaction();
    std::lock_guard lock(mutex_);
    if (!std::exchange(lasting_, true)) pipe_->send({{{"op", op::busy}, {"lasting", true}}});
    return transaction;
}

int Ending::openTransactions() const {
    std::lock_guard lock(mutex_);
    return transactions_;
}

void Ending::endTransaction() {
    std::lock_guard lock(mutex_);
    if (--transactions_ > 0) return;
    idleSince_ = engine_.now();
    if (std::exchange(lasting_, false)) pipe_->send({{{"op", op::busy}}});
    proceedLocked();
}

void Ending::endWhenIdle() {
    std::lock_guard lock(mutex_);
    wanted_ = true;
    if (transactions_ == 0) proceedLocked();
}

void Ending::proceedLocked() {
    if (agreed_)
        mainQueue_->async([] { Program::current().exit(0); });
    else if (wanted_ && !std::exchange(asking_, true))
        pipe_->send({{{"op", op::wantEnd}}});
}

void Ending::mayEnd(Duration idle) {
    std::unique_lock lock(mutex_);
    if (agreed_) return;
    // The launcher's question settles an earlier request, so after a busy reply a new one can go
    // out.
    asking_ = false;
    // With 3 s of idleness and 5 s asked for, the reply is busy with 3 s, unless an end is wanted,
    // which skips the wait.
    const Duration idleFor = transactions_ > 0 ? 0ns : engine_.now() - idleSince_;
    if (transactions_ > 0 || (idleFor < idle && !wanted_))
        return pipe_->send({{{"op", op::busy}, {"idle", idleFor.count()}, {"lasting", lasting_}}});

    agreed_ = true;
    // Held across the handlers, so that one which closes its own transaction cannot bring on the
    // exit before the rest have run.
    ++transactions_;
    pipe_->send({{{"op", op::ending}}});
    lock.unlock();
    announceTermination();
    endTransaction();
}

bool Ending::agreed() const {
    std::lock_guard lock(mutex_);
    return agreed_;
}

Subscription Ending::onTerminationImminent(Task handler) {
    std::lock_guard lock(mutex_);
    const std::uint64_t number = ++lastHandler_;
    handlers_[number] = std::move(handler);
    return Subscription(weakly(this, [number](Ending& self) {
        std::unique_lock lock(self.mutex_);
        const auto removed = self.handlers_.extract(number);
        lock.unlock();
    }));
}

void Ending::announceTermination() {
    std::unique_lock lock(mutex_);
    if (std::exchange(announced_, true)) return;
    // Looks at the map anew each time, as a handler may add or remove others while the mutex is
    // free.
    while (!handlers_.empty()) {
        Task handler = std::move(handlers_.extract(handlers_.begin()).mapped());
        lock.unlock();
        std::exchange(handler, nullptr)();
        lock.lock();
    }
}

}  // namespace launch
