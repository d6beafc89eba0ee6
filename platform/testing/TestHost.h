#pragma once

#include "platform/launch/Launcher.h"
#include "platform/queues/Semaphore.h"
#include "platform/testing/MemoryPipe.h"
#include "platform/testing/TestDevice.h"

// One life of a TestProgram.
class TestProcess : public std::enable_shared_from_this<TestProcess> {
public:
    TestProcess(TestProgram& owner, std::shared_ptr<MemoryPipe> line, std::function<void(int)> exited)
        : owner(owner), line(std::move(line)), exited(std::move(exited)) {}

    TestProgram& owner;
    const std::shared_ptr<MemoryPipe> line;
    const std::function<void(int status)> exited;  // tells the launcher; empty unless that has started it
    std::unique_ptr<Program> program;
    bool begun = false;  // its start function has returned, or it has ended
    std::vector<Semaphore> awaitingBegin;
};

// The operating system of a TestDevice from one boot to the next: runs its launcher, and makes and ends processes.
class TestDevice::Host {
public:
    explicit Host(TestDevice& device);
    ~Host();

    void install(const std::vector<TestProgram*>& programs);  // together: none runs before all can be found
    void start(TestProgram& program);
    void signal(TestProcess& process, int number);
    void stop();
    bool stopped() const { return stopped_; }
    void halt();  // as a loss of power: nothing runs any more, and nobody is told

private:
    launch::Process spawn(TestProgram& owner, std::function<void(int status)> exited);
    void begin(TestProcess& process);
    void end(TestProcess& process, int status);
    static void markBegun(TestProcess& process);
    void onLauncher(const std::function<void(launch::Launcher&)>& action);

    TestDevice& device_;
    std::unique_ptr<Program> launcher_;
    std::map<std::string, TestProgram*> installed_;
    std::vector<std::shared_ptr<TestProcess>> processes_;  // also those that have ended and are not freed yet
    const TestProgram* startedByTest_ = nullptr;           // now, which always succeeds
    bool stopped_ = false;
};
