/*
 * Lets in those who connect to the listening socket, hands their streams to the switchboard, and
 * exits once a second has passed without any. The watch only posts acceptLines to the main queue,
 * and acceptLines arms it again when there is nothing left to accept.
 */
#include "etherd/NeighbourhoodServer.h"

#include <sys/socket.h>

#include "platform/ether/MeetingPlace.h"
#include "platform/queues/Program.h"
#include "platform/streams/SocketStream.h"

namespace {

// Long enough for a line that is only made anew.
constexpr Duration unusedTimeMax = 1s;
constexpr Duration acceptPause = 100ms;  // while the process is out of descriptors

}  // namespace

NeighbourhoodServer::NeighbourhoodServer(Path folder, const Path& stateFolder, Descriptor listener)
    : folder_(std::move(folder)),
      unused_(Program::current().mainQueue, [this] { endIfUnused(); }),
      switchboard_(Program::current().mainQueue, Program::current().device, stateFolder,
                   [this] { unused_.arm(unusedTimeMax); }) {
    Program& program = Program::current();
    const Task accept = lifetime_.guard([this] { acceptLines(); });
    listener_ = program.engine.watch(std::move(listener), Watch::Event::readable, [queue = program.mainQueue, accept] {
        queue->async(accept);
        return false;
    });
    listener_->arm();
    // Armed from the start, so that a process that nobody joins ends as well.
    unused_.arm(unusedTimeMax);
}

void NeighbourhoodServer::acceptLines() {
    while (Descriptor line{accept4(listener_->descriptor(), nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK)})
        switchboard_.join(makeSocketStream(Program::current().engine, std::move(line)));
    // Other errors, such as a lack of descriptors, leave the connection waiting and the socket
    // readable. Arming at once would then fire over and over, so the next try comes after a pause.
    if (errno == EAGAIN || errno == ECONNABORTED) return listener_->arm();
    Program::current().mainQueue->after(acceptPause, lifetime_.guard([this] { acceptLines(); }));
}

void NeighbourhoodServer::endIfUnused() {
    // A folder that was taken away is not made again just to be left.
    std::error_code ignored;
    const auto place =
        std::filesystem::exists(folder_, ignored) ? ether::MeetingPlace::enter(folder_) : posixError(posix::noSuchFile);
    // Someone may have connected just as the time ran out. Those are let in first, and then the
    // process stays.
    acceptLines();
    if (!switchboard_.empty()) return;
    if (place) place->removeSocket();
    Program::current().exit(0);
}
