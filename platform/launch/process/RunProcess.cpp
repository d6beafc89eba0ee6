#include "platform/launch/process/RunProcess.h"

#include <fcntl.h>
#include <poll.h>

#include <cstdio>

#include "platform/launch/LauncherClient.h"
#include "platform/launch/ProgramEntry.h"
#include "platform/launch/process/DeviceFolder.h"
#include "platform/launch/process/LineSocket.h"
#include "platform/launch/process/SocketPipe.h"
#include "platform/log/FileLog.h"
#include "platform/queues/Device.h"
#include "platform/queues/MainLoop.h"
#include "platform/queues/Signals.h"
#include "platform/queues/ThreadEngine.h"
#include "platform/values/Check.h"
#include "platform/values/Text.h"

namespace launch {
namespace {

constexpr int endedBySignal = 128;  // and above it the signal

// False when some of it was lost. The reader may take his time, or have stopped reading for good: then a thread that
// waits for him is left behind, and a signal ends this one.
bool finishOutput(int status) {
    if (ftrylockfile(stdout) != 0) return false;
    pollfd output{STDOUT_FILENO, POLLOUT, 0};
    if (poll(&output, 1, 0) == 0) {
        if (status > endedBySignal) return false;
        Signals::letThemEndProcess();
    }
    return std::fflush(stdout) == 0 && !std::ferror(stdout);
}

// Without static destructors and exit handlers: other threads are still at work. Who has lost some of its output has
// failed.
[[noreturn]] void endProcess(int status) {
    const bool outputLost = !finishOutput(status);
    _exit(status == EXIT_SUCCESS && outputLost ? EXIT_FAILURE : status);
}

// Else the first files that the program opens would take their numbers, and get what it prints.
void fillStandardDescriptors() {
    while (Descriptor spare{open("/dev/null", O_RDWR)}) {
        if (spare.get() > STDERR_FILENO) return;
        spare.release();
    }
}

Result<void> openLine(Descriptor socket, Task launcherHasGone = {}) {
    const Message welcome = TRY(awaitMessage(socket.get()));
    TRY(LauncherClient::open(SocketPipe::make(Program::current().engine, std::move(socket)), welcome,
                             std::move(launcherHasGone)));
    return {};
}

// Descriptor 3 of a program that a shell has started may be anything, so the launcher marks its own children.
bool claimInheritedLine() {
    if (!std::getenv(inheritedLineSetting)) return false;
    unsetenv(inheritedLineSetting);
    return fcntl(inheritedLine, F_SETFD, FD_CLOEXEC) == 0;
}

}  // namespace

void runProcess(std::string name, Path folder, Task begin, const MainLoopHost& host) {
    Signals::blockInProcess();
    fillStandardDescriptors();
    ThreadEngine engine;
    Device device(engine, std::move(folder));
    const auto loop = host ? std::make_unique<MainLoop>(engine) : nullptr;
    Program program(device, std::move(name), endProcess, loop.get());
    program.publish<LogSink>(
        std::make_shared<FileLog>(FileLog::pathIn(device.folder), FileLog::optionsFromEnvironment()));
    program.mainQueue->async(std::move(begin));
    if (!host) engine.lendThread();
    host(*loop);
    fatal("the host of the main loop has returned");
}

Result<void> joinDevice() {
    const Message answer = TRY(askLauncher(Device::current().folder, {{"op", op::adopt}}));
    if (!answer.parcel) return posixError(posix::protocolError, "the launcher has sent no line");
    return openLine(std::move(answer.parcel->descriptor), [name = Program::current().name] {
        std::fprintf(stderr, "%s: this device has ended\n", name.c_str());
    });
}

void failProcess(std::string_view name, const Error& error) {
    std::fflush(stdout);
    std::fprintf(stderr, "%s: %s\n", std::string(name).c_str(), withoutControlCharacters(error.text).c_str());
    endProcess(1);
}

}  // namespace launch

namespace {

[[noreturn]] void enter(int argc, char** argv, const StartFunction& start,
                        const std::function<Result<Path>()>& findDevice, const MainLoopHost& host) {
    using namespace launch;
    const bool startedByLauncher = claimInheritedLine();
    const std::string name = Path(argv[0]).filename();
    const Result<Path> folder = findDevice && !startedByLauncher ? findDevice() : deviceFolderFromEnvironment();
    if (!folder) failProcess(name, folder.error());

    const Task begin = [&, arguments = Arguments(argv + 1, argv + argc)] {
        // A daemon's early signals wait for its handlers; a person's Ctrl-C does not wait.
        const auto signals = Program::current().shared<Signals>();
        if (!startedByLauncher) signals->listenToProcess();
        const Result<void> joined = startedByLauncher ? openLine(Descriptor(inheritedLine)) : joinDevice();
        if (!joined) failProcess(name, joined.error());
        start.run(arguments);
        if (startedByLauncher) signals->listenToProcess();
    };
    runProcess(name, *folder, begin, host);
}

}  // namespace

void runProgram(int argc, char** argv, StartFunction start, const std::function<Result<Path>()>& findDevice) {
    enter(argc, argv, start, findDevice, {});
}

void runHostedProgram(int argc, char** argv, StartFunction start, const MainLoopHost& host) {
    enter(argc, argv, start, {}, host);
}
