/*
 * Keeps numbered wakes for waiting tasks and runs those still registered when the program ends.
 */
#include "platform/queues/ProgramEnd.h"

#include "platform/queues/Program.h"

Subscription ProgramEnd::observe(Program& program, Task wake) {
    const auto self = program.shared<ProgramEnd>();
    std::unique_lock lock(self->mutex_);
    const std::uint64_t number = ++self->lastNumber_;
    self->wakes_[number] = std::move(wake);
    lock.unlock();
    // Asked after registering: halt() sets `ended` before it tells, so a wake that comes too late
    // for its tell() is run here.
    if (program.ended()) self->tell();
    return Subscription([self, number] {
        std::unique_lock lockAgain(self->mutex_);
        const auto removed = self->wakes_.extract(number);
        lockAgain.unlock();
    });
}

void ProgramEnd::tell() {
    std::unique_lock lock(mutex_);
    // Taken out under the lock, so no second tell() runs them again, and run unlocked.
    const auto wakes = std::exchange(wakes_, {});
    lock.unlock();
    for (const auto& [number, wake] : wakes) wake();
}
