#include <csignal>
#include <cstdio>

#include "etherd/NeighbourhoodServer.h"
#include "platform/ether/MeetingPlace.h"
#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/queues/ThreadEngine.h"

// Belongs to no device: the first radio that needs it starts it, with its folder and its listening socket.
int main(int argc, char** argv) {
    if (argc != 2) {
        std::fputs("etherd lets the devices of this machine hear each other. They start it themselves.\n", stderr);
        return 2;
    }
    const Path folder = std::filesystem::absolute(argv[1]);
    sigset_t none;
    sigemptyset(&none);
    if (sigprocmask(SIG_SETMASK, &none, nullptr) != 0 || daemon(0, 0) != 0) return 1;

    ThreadEngine engine(1);
    Device device(engine, folder);
    Program program(device, "etherd", [](int status) { _exit(status); });
    program.mainQueue->async([&] {
        program.publish<NeighbourhoodServer>(
            std::make_shared<NeighbourhoodServer>(folder, Descriptor(ether::inheritedListener)));
    });
    engine.lendThread();
}
