#pragma once

#include <memory>

#include "platform/queues/Time.h"
#include "platform/values/Date.h"
#include "platform/values/Descriptor.h"

class Queue;
struct SemaphoreState;

// A descriptor that an engine waits on. The watch owns it and closes it when no handler runs any more. Destroying
// the watch does not wait for a running handler, so the handler holds its object weakly.
class Watch {
public:
    enum class Event { readable, writable, hangUp };  // each also fires on an error of the descriptor

    virtual ~Watch() = default;
    virtual void arm() = 0;     // asleep until the first call, and after a handler that answered false
    virtual void disarm() = 0;  // a handler that is already under way still runs
    virtual int descriptor() const = 0;
};

// What queues run on, and the only source of time: ThreadEngine in production, VirtualEngine in tests.
// Callable from any thread. It outlives its queues.
class Engine {
public:
    // Names a call that lies ahead.
    struct Alarm {
        Instant when;
        std::uint64_t number = 0;
        auto operator<=>(const Alarm&) const = default;
    };

    virtual ~Engine() = default;

    virtual Instant now() const = 0;
    virtual Date wallTime() const = 0;

    // Wraps a call that may take long (a library, the disk, much computing): other queues go on meanwhile.
    virtual void blocking(const Task& task) = 0;

    // The handler runs off the queues and never twice at once: it reads, hands on to a queue, and answers whether
    // it wants to be called again.
    virtual std::unique_ptr<Watch> watch(Descriptor descriptor, Watch::Event event, std::function<bool()> handler) = 0;

    // False where a system call that waits for another queue of this process would wait for ever.
    virtual bool runsInParallel() const = 0;

    // The rest serves Queue and Semaphore.
    virtual void ready(std::shared_ptr<Queue> queue) = 0;
    virtual bool bindsToThread() const { return false; }
    virtual Alarm callAt(Instant when, Task task) = 0;  // the task runs off the queues
    virtual void cancel(Alarm alarm) = 0;
    virtual bool wait(SemaphoreState& semaphore, Duration limit) = 0;
};
