#pragma once

#include <memory>
#include <string>

#include "platform/queues/Time.h"

class Engine;
class Program;

// A serial queue: its tasks run one after the other, in order. Made by Program::makeQueue; callable from any thread.
// Once its program has ended it drops what is posted to it.
class Queue : public std::enable_shared_from_this<Queue> {
public:
    using Delayed = std::uint64_t;  // names a task that lies ahead; never 0

    Queue(Program& program, Engine& engine, std::string label, std::shared_ptr<Queue> target);
    ~Queue();

    void async(Task task);  // never runs the task inline
    Delayed after(Duration delay, Task task);
    void cancel(Delayed delayed);  // called on this queue, the task is sure not to run, even if it was due

    // Waits for the task. Aborts, naming the queue, when that queue is waiting for this very hop.
    // What the task throws goes to the caller.
    void sync(const Task& task);
    template <class Function>
    auto syncValue(Function function) {
        std::unique_ptr<decltype(function())> value;
        sync([&] { value = std::make_unique<decltype(function())>(function()); });
        return std::move(*value);
    }
    // Runs the task on the caller's thread if the queue has nothing else to do; answers whether it did.
    bool runHereIfIdle(const Task& task);

    void suspend();  // counted; a running task is finished
    void resume();

    // Also true for the target of the running queue, and for a queue that waits in sync() for the running task.
    bool isCurrent() const;
    void assertCurrent(const char* file = __builtin_FILE(), int line = __builtin_LINE()) const;
    static Queue* current();  // nullptr off the queues

    Program& program;
    Engine& engine;
    const std::string label;

    // For engines and Program.
    void runTurn(int taskLimit);
    void close();

private:
    struct State;
    enum class AtClose { drop, keep };

    void post(Task task, AtClose atClose);
    void schedule();
    void endTurn();
    Task takeDelayed(Delayed delayed);

    const std::shared_ptr<Queue> target_;
    const std::unique_ptr<State> state_;
};
