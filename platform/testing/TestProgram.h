#pragma once

#include <list>

#include "platform/launch/Manifest.h"
#include "platform/launch/ProgramEntry.h"
#include "platform/queues/Program.h"

class TestDevice;
class TestProcess;

template <class T>
T& keepInProgram(T value) {
    return Program::current().shared<std::list<T>>()->emplace_back(std::move(value));
}

// A program of a TestDevice, through all its lives. Owned by the device; used from the test's body.
//
// When a life ends, its connections close and its Program is destroyed with the shared objects. So what a test makes
// inside a program is best kept there (keep()), or let go of inside run() before that.
class TestProgram {
public:
    TestProgram(TestDevice& device, Manifest manifest, StartFunction start);
    ~TestProgram();

    // Runs the function on the main queue and answers what it answers; starts the program first if need be. The
    // function may wait. What it has only posted has not run yet: TestWorld::settle().
    template <class Function>
    auto run(Function function) {
        const std::shared_ptr<Queue> queue = program().mainQueue;
        if constexpr (std::is_void_v<decltype(function())>)
            queue->sync(std::ref(function));
        else
            return queue->syncValue(std::ref(function));
    }

    // Keeps the value (a connection, a Subscription) until this life ends, and frees it on the main queue.
    template <class T>
    T& keep(T value) {
        const auto kept = std::make_shared<T>(std::move(value));
        keepErased(kept);
        return *kept;
    }

    Program& program();       // of the present life; starts the program if need be
    kondu::Peer peer();       // likewise: the program as services see it
    void start();             // now, unless it runs; returns when the start function has
    void kill();              // as `kill -9`, and settles. The launcher then does what the manifest says
    void restart();           // kill(), then start() without the launcher's delay
    void signal(int number);  // as `kill`, and settles

    bool running() const { return process_ != nullptr; }
    int starts() const { return starts_; }
    // One for each life that has ended; 128 + the signal for one that was killed.
    const std::vector<int>& exitStatuses() const { return exitStatuses_; }

    TestDevice& device;
    const Manifest manifest;

private:
    friend class TestDevice;

    void keepErased(std::shared_ptr<void> object);

    const StartFunction start_;
    bool installed_ = false;
    TestProcess* process_ = nullptr;
    int starts_ = 0;
    std::vector<int> exitStatuses_;
};
