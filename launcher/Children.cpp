#include "launcher/Children.h"

#include <sys/wait.h>

#include "platform/launch/process/DeviceFolder.h"
#include "platform/launch/process/LineSocket.h"
#include "platform/launch/process/SocketPipe.h"
#include "platform/launch/process/Spawn.h"
#include "platform/queues/Device.h"
#include "platform/queues/Signals.h"
#include "platform/settings/Facts.h"

namespace launch {

Result<Process> Children::spawn(const Manifest& manifest, std::function<void(int)> exited) {
    Program& launcher = Program::current();
    // To a program that starts while they cannot be read, the device is a new one without an account, and it would
    // clear away what it holds for the real one.
    TRY(Facts(launcher.device).read());
    LinePair line = TRY(makeLinePair());
    const int process = TRY(spawnProcess({
        .program = manifest.program,
        .arguments = manifest.arguments,
        .settings = {{deviceSetting, launcher.device.folder}, {inheritedLineSetting, "1"}},
        .descriptors = {{line.programs.get(), inheritedLine}},
        // These would end a program that has not yet come to set its handlers.
        .blockedSignals = {SIGUSR1, SIGUSR2, dumpSignal()},
    }));

    Result<Descriptor> end = watchableProcess(process);
    if (!end) {
        kill(process, SIGKILL);
        waitpid(process, nullptr, 0);
        return end.error();
    }
    const Task ended = [this, process, exited = std::move(exited)] { reap(process, exited); };
    ends_[process] =
        launcher.engine.watch(*std::move(end), Watch::Event::readable, [queue = launcher.mainQueue, ended] {
            queue->async(ended);
            return false;
        });
    ends_[process]->arm();

    return Process{process, geteuid(), SocketPipe::make(launcher.engine, std::move(line.launchers)),
                   [process](int sender) { return sender == process; },
                   [process](int signal) { kill(process, signal); }};
}

void Children::reap(int process, const std::function<void(int)>& exited) {
    siginfo_t end{};
    waitid(P_PID, process, &end, WEXITED | WNOWAIT);
    exited(end.si_code == CLD_EXITED ? end.si_status : 128 + end.si_status);
    waitpid(process, nullptr, 0);
    ends_.erase(process);
}

}  // namespace launch
