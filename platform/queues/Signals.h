#pragma once

#include <map>
#include <mutex>

#include "platform/queues/Program.h"

// The signal that makes every program log its state: SIGRTMIN+1.
int dumpSignal();

// A program's signals, as tasks on its queues: `Program::current().shared<Signals>()`. For any thread.
// In tests nothing listens to the process, and raise() stands in for `kill`.
class Signals : public std::enable_shared_from_this<Signals> {
public:
    // Blocks HUP, INT, QUIT, TERM, USR1, USR2, PIPE and the dump signal. Call it first in main(), before there is a
    // second thread. Whoever starts a foreign program resets the mask for it. A write that fails is no PIPE,
    // and one beyond the limit on the size of files no XFSZ.
    static void blockInProcess();
    // Lets the signals that end a program end the process, for what may wait for ever after the last task.
    static void letThemEndProcess();
    // Reads the blocked signals from now on. Call it once the program has set its handlers.
    void listenToProcess();

    Subscription handle(int signal, std::shared_ptr<Queue> queue, Task handler);

    // Without a handler HUP, INT, QUIT and TERM end the program with status 128 + signal, and the others do nothing.
    // So they do when the handler's queue is stuck, perhaps in writing to somebody who has stopped reading.
    void raise(int signal);

private:
    struct Handler {
        int signal;
        std::shared_ptr<Queue> queue;
        std::shared_ptr<Task> task;
    };

    Program& program_ = Program::current();
    std::mutex mutex_;
    std::map<std::uint64_t, Handler> handlers_;
    std::uint64_t lastHandler_ = 0;
    std::unique_ptr<Watch> watch_;
};
