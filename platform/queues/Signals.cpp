#include "platform/queues/Signals.h"

#include <sys/signalfd.h>
#include <unistd.h>

#include <csignal>

#include "platform/values/Check.h"

namespace {

sigset_t programSignals() {
    sigset_t set;
    sigemptyset(&set);
    for (int signal : {SIGHUP, SIGINT, SIGQUIT, SIGTERM, SIGUSR1, SIGUSR2, SIGPIPE, dumpSignal()})
        sigaddset(&set, signal);
    return set;
}

bool endsUnlessHandled(int signal) {
    return signal == SIGHUP || signal == SIGINT || signal == SIGQUIT || signal == SIGTERM;
}

}  // namespace

int dumpSignal() { return SIGRTMIN + 1; }

void Signals::blockInProcess() {
    const sigset_t set = programSignals();
    pthread_sigmask(SIG_BLOCK, &set, nullptr);
    std::signal(SIGPIPE, SIG_IGN);
}

void Signals::listenToProcess() {
    const sigset_t set = programSignals();
    Descriptor source(signalfd(-1, &set, SFD_CLOEXEC | SFD_NONBLOCK));
    CHECK(source);
    const int number = source.get();
    watch_ = program_.engine.watch(std::move(source), Watch::Event::readable, [weak = weak_from_this(), number] {
        const auto self = weak.lock();
        for (signalfd_siginfo info; self && read(number, &info, sizeof info) > 0;) {
            const bool failedWrite = info.ssi_signo == SIGPIPE && static_cast<pid_t>(info.ssi_pid) == getpid();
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
        std::unique_lock lock(self.mutex_);
        const auto removed = self.handlers_.extract(number);
        lock.unlock();
    }));
}

void Signals::raise(int signal) {
    bool handled = false;
    std::lock_guard lock(mutex_);
    for (const auto& [number, handler] : handlers_) {
        if (handler.signal != signal) continue;
        handled = true;
        handler.queue->async([weak = std::weak_ptr(handler.task)] {
            if (const auto task = weak.lock()) (*task)();
        });
    }
    if (!handled && endsUnlessHandled(signal)) program_.background([signal] { Program::current().exit(128 + signal); });
}
