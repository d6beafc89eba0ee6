#pragma once

#include "platform/queues/Queue.h"

// A one-shot timer that is armed again at will. Moving it to a later time is cheap enough for every read and write: the
// engine hears of a change only when the time comes nearer. After arm(), cancel() or its destruction an earlier setting
// never fires; called off its queue, they do not stop a handler that is just beginning. The handler may destroy the
// timer.
class Timer {
public:
    // No setting lies beyond `latest`.
    Timer(std::shared_ptr<Queue> queue, Task handler, Instant latest = Instant::max());
    Timer(const Timer&) = delete;
    ~Timer();

    void arm(Duration delay);
    // The owner is kept alive while the timer is armed, until its program ends.
    void armAt(Instant time, std::shared_ptr<void> owner = nullptr);
    void cancel();
    bool armed() const;

private:
    struct State;
    const std::shared_ptr<State> state_;
};
