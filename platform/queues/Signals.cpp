/*
 * Turns the process's signals into tasks. They are blocked, read from a signalfd by a watch on the
 * engine, and passed to raise(), which posts the matching handlers to their queues and, for a
 * signal that ends programs, sets up an exit in case no handler begins. The mutex guards the table
 * of handlers.
 */
#include "platform/queues/Signals.h"

#include <sys/signalfd.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <csignal>

#include "platform/values/Check.h"

namespace {

constexpr auto endingSignals = {SIGHUP, SIGINT, SIGQUIT, SIGTERM};
constexpr Duration handlerDelayMax = 2s;

sigset_t signalSet(std::initializer_list<int> signals) {
    sigset_t set;
    sigemptyset(&set);
    for (const int signal : signals) sigaddset(&set, signal);
    return set;
}

sigset_t programSignals() {
    return signalSet({SIGHUP, SIGINT, SIGQUIT, SIGTERM, SIGUSR1, SIGUSR2, SIGPIPE, dumpSignal()});
}

}  // namespace

int dumpSignal() { return SIGRTMIN + 1; }

void Signals::blockInProcess() {
    const sigset_t set = programSignals();
    pthread_sigmask(SIG_BLOCK, &set, nullptr);
    for (const int signal : {SIGPIPE, SIGXFSZ}) std::signal(signal, SIG_IGN);
}

void Signals::letThemEndProcess() {
    const sigset_t set = signalSet(endingSignals);
    pthread_sigmask(SIG_UNBLOCK, &set, nullptr);
}

void Signals::listenToProcess() {
    const sigset_t set = programSignals();
    Descriptor source(signalfd(-1, &set, SFD_CLOEXEC | SFD_NONBLOCK));
    CHECK(source);
    const int number = source.get();
    // The watch belongs to this object, so its handler has only a weak pointer. A strong one would
    // keep both alive.
    watch_ = program_.engine.watch(std::move(source), Watch::Event::readable, [weak = weak_from_this(), number] {
        const auto self = weak.lock();
        for (signalfd_siginfo info; self && read(number, &info, sizeof info) > 0;) {
            // A SIGPIPE from the process's own failed write carries its own pid and is passed
            // over, while one sent by another process is raised.
            const bool failedWrite = info.ssi_signo == SIGPIPE && static_cast<pid_t>(info.ssi_pid) == getpid();
            // A terminal shows Ctrl-C where it was typed, and what follows begins on a line of its own.
            if (info.ssi_signo == SIGINT && isatty(STDERR_FILENO)) (void)!write(STDERR_FILENO, "\n", 1);
            if (!failedWrite) self->raise(static_cast<int>(info.ssi_signo));
        }
        return self != nullptr;
    });
    watch_->arm();
}

Subscription Signals::handle(int signal, std::shared_ptr<Queue> queue, Task handler) {
    std::lock_guard lock(mutex_);
    const std::uint64_t number = ++lastHandler_;
    handlers_[number] = {signal, std::move(queue), std::make_shared<Task>(std::move(handler))};
    return Subscription(weakly(this, [number](Signals& self) {
        // The handler is destroyed after the unlock. Calls that are posted but have not begun then
        // find their weak pointer empty.
        std::unique_lock lock(self.mutex_);
        const auto removed = self.handlers_.extract(number);
        lock.unlock();
    }));
}

void Signals::raise(int signal) {
    const auto begun = std::make_shared<std::atomic<bool>>(false);
    bool handled = false;
    std::lock_guard lock(mutex_);
    for (const auto& [number, handler] : handlers_) {
        if (handler.signal != signal) continue;
        handled = true;
        handler.queue->async([weak = std::weak_ptr(handler.task), begun] {
            *begun = true;
            if (const auto task = weak.lock()) (*task)();
        });
    }
    if (std::ranges::count(endingSignals, signal) == 0) return;
    // On a queue of its own, so that a handler's stuck queue cannot hold it up. SIGTERM, which is
    // 15, gives status 143: at once without a handler, or after 2 s if none has begun.
    program_.makeQueue("signal")->after(handled ? handlerDelayMax : 0s, [signal, begun] {
        if (!*begun) Program::current().exit(128 + signal);
    });
}
