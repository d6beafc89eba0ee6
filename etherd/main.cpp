#include <fcntl.h>
#include <sys/file.h>

#include <csignal>
#include <cstdio>

#include "etherd/NeighbourhoodServer.h"
#include "platform/ether/MeetingPlace.h"
#include "platform/log/FileLog.h"
#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/queues/ThreadEngine.h"

// Belongs to no device: the first program that needs it starts it, with the folder of its state, its meeting place and
// its listening socket.
int main(int argc, char** argv) {
    if (argc != 3) {
        std::fputs("etherd lets the devices of this machine hear each other. They start it themselves.\n", stderr);
        return 2;
    }
    const Path wanted = std::filesystem::absolute(argv[1]), folder = std::filesystem::absolute(argv[2]);
    sigset_t none;
    sigemptyset(&none);
    if (sigprocmask(SIG_SETMASK, &none, nullptr) != 0 || daemon(0, 0) != 0) return 1;

    // Sessions of one user with different meeting places have a neighbourhood each, which must not share its files.
    (void)makeFolders(wanted);  // a failure shows when the services open their files
    const Result<Descriptor> claim = openFile(wanted, O_RDONLY | O_DIRECTORY);
    const bool isTaken = claim && flock(claim->get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK;
    const Path stateFolder = isTaken ? folder / "state" : wanted;

    ThreadEngine engine(1);
    Device device(engine, stateFolder);
    Program program(device, "etherd", [&claim](int status) {
        if (claim) flock(claim->get(), LOCK_UN);  // before the meeting place is free for a successor
        _exit(status);
    });
    program.publish<LogSink>(std::make_shared<FileLog>(stateFolder / "etherd.log", FileLog::optionsFromEnvironment()));
    program.mainQueue->async([&] {
        program.publish<NeighbourhoodServer>(
            std::make_shared<NeighbourhoodServer>(folder, stateFolder, Descriptor(ether::inheritedListener)));
    });
    engine.lendThread();
}
