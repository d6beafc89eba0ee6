#include <fcntl.h>

#include "launcher/LauncherProgram.h"
#include "platform/launch/process/DeviceFolder.h"
#include "platform/launch/process/RunProcess.h"
#include "platform/queues/Program.h"

// Whoever has started the launcher reads its standard output to the end: nothing when all is well, else what is wrong.
int main(int argc, char** argv) {
    const Result<Path> folder = launch::deviceFolderFromEnvironment();
    if (!folder) launch::failProcess("launcher", folder.error());
    launch::runProcess("launcher", *folder, [=] {
        Program& program = Program::current();
        // A job that is due starts its program at once, and that must not inherit the output: it would never end.
        const Descriptor starter(fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, 0));
        dup2(STDERR_FILENO, STDOUT_FILENO);
        const Result<void> started = program.shared<launch::LauncherProgram>()->start(Arguments(argv + 1, argv + argc));
        if (started) return;
        (void)writeAll(starter.get(), asBytes(started.error().text + "\n"));
        program.exit(1);
    });
}
