#include "platform/testing/TestHost.h"

#include <csignal>

#include "platform/jobs/Scheduler.h"
#include "platform/launch/LauncherClient.h"
#include "platform/queues/Signals.h"
#include "platform/queues/ThreadShortage.h"
#include "platform/testing/TestWorld.h"

namespace {
constexpr int killedStatus = 128 + SIGKILL;
}

TestDevice::Host::Host(TestDevice& device)
    : device_(device), launcher_(std::make_unique<Program>(device.device, "launcher")) {
    launcher_->publish<LogSink>(device.log);
    launcher_->mainQueue->sync([this] {
        launcher_->publish<launch::Launcher>(std::make_shared<launch::Launcher>(
            [this](const Manifest& manifest, std::function<void(int)> exited) -> Result<launch::Process> {
                TestProgram& program = *installed_.at(manifest.identifier);
                if (&program != startedByTest_ && ThreadShortage::befalls(device_.device))
                    return errnoError(EAGAIN, manifest.identifier);
                return spawn(program, std::move(exited));
            },
            [this] { stopped_ = true; }));
        launcher_->publish<jobs::Scheduler>(std::make_shared<jobs::Scheduler>(*launcher_->find<launch::Launcher>()));
    });
}

TestDevice::Host::~Host() {
    halt();
    for (const auto& process : std::exchange(processes_, {})) process->program.reset();
    launcher_.reset();
}

void TestDevice::Host::halt() {
    launcher_->halt();
    for (const auto& process : std::vector(processes_)) end(*process, killedStatus);
}

void TestDevice::Host::onLauncher(const std::function<void(launch::Launcher&)>& action) {
    launcher_->mainQueue->sync([&] { action(*launcher_->find<launch::Launcher>()); });
}

void TestDevice::Host::install(const std::vector<TestProgram*>& programs) {
    for (TestProgram* program : programs) installed_[program->manifest.identifier] = program;
    onLauncher([&](launch::Launcher& launcher) {
        for (const TestProgram* program : programs) *launcher.install(program->manifest);
    });
}

void TestDevice::Host::start(TestProgram& program) {
    if (stopped_) fatal(device_.name + " has stopped");
    if (!program.process_) {
        onLauncher([&](launch::Launcher& launcher) {
            startedByTest_ = &program;
            if (program.installed_)
                launcher.startNow(program.manifest.identifier);
            else
                launcher.admit(spawn(program, {}), program.manifest);
            startedByTest_ = nullptr;
        });
    }
    TestProcess* process = program.process_;
    if (process && !process->begun) Semaphore(process->awaitingBegin.emplace_back(device_.world.engine)).wait();
}

void TestDevice::Host::stop() {
    onLauncher([](launch::Launcher& launcher) { launcher.stop(); });
    CHECK(device_.world.advanceUntil([this] { return stopped_; }, 2 * launch::endingGrace));
    halt();
}

launch::Process TestDevice::Host::spawn(TestProgram& owner, std::function<void(int)> exited) {
    const int number = ++device_.lastProcess_;
    const auto line = MemoryPipe::make(device_.world.engine, number);
    const auto process = std::make_shared<TestProcess>(owner, line.programs, std::move(exited));
    const Manifest& manifest = owner.manifest;
    const std::string name = manifest.program.empty() ? manifest.identifier : manifest.program.filename().native();
    process->program = std::make_unique<Program>(device_.device, name.empty() ? "client" : name,
                                                 [this, &own = *process](int status) { end(own, status); });
    process->program->publish<LogSink>(device_.log);
    process->program->mainQueue->async([this, &own = *process] { begin(own); });
    processes_.push_back(process);
    owner.process_ = process.get();
    ++owner.starts_;

    launch::Process seen{number, geteuid(), line.launchers, [number](int sender) { return sender == number; }};
    if (!manifest.identifier.empty())
        seen.signal = [this, weak = std::weak_ptr(process)](int signalNumber) {
            if (const auto held = weak.lock()) signal(*held, signalNumber);
        };
    return seen;
}

void TestDevice::Host::begin(TestProcess& process) {
    Program& program = Program::current();
    const std::optional<launch::Message> welcome = process.line->take();
    if (!welcome) return program.exit(1);
    *launch::LauncherClient::open(process.line, *welcome);
    program.shared<Signals>();
    for (const auto& prepare : std::vector(device_.preparations_)) prepare(program);
    process.owner.start_.run(process.owner.manifest.arguments);
    markBegun(process);
}

void TestDevice::Host::markBegun(TestProcess& process) {
    process.begun = true;
    for (const Semaphore& waiter : std::exchange(process.awaitingBegin, {})) waiter.signal();
}

void TestDevice::Host::signal(TestProcess& process, int number) {
    if (process.owner.process_ != &process) return;
    if (number == SIGKILL) return end(process, killedStatus);
    if (const auto signals = process.program->find<Signals>()) signals->raise(number);
}

void TestDevice::Host::end(TestProcess& process, int status) {
    if (process.owner.process_ != &process) return;
    process.owner.process_ = nullptr;
    process.owner.exitStatuses_.push_back(status);
    process.program->halt();
    process.line->closeAll();
    markBegun(process);

    // On a queue of its own, since freeing a program waits for its running tasks. The launcher hears of the end only
    // then: a dead process holds no lock any more.
    launcher_->background([this, launcher = launcher_.get(), ended = process.shared_from_this(), status] {
        std::erase(processes_, ended);
        ended->program.reset();
        if (ended->exited) launcher->mainQueue->async([exited = ended->exited, status] { exited(status); });
    });
}
