/*
 * Opens a stream to the neighbourhood, starting its process if nobody answers. Under the folder's
 * lock it tries the socket, and on a refusal listens there itself, hands the listener to a new
 * process and connects again. The lock is held throughout, so two programs cannot both start one.
 */
#include "platform/ether/ProcessEther.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>

#include "platform/ether/MeetingPlace.h"
#include "platform/queues/Program.h"
#include "platform/streams/SocketStream.h"

namespace {

Path programBesideThisOne(std::string_view name) {
    std::error_code ignored;  // shows when the program is started
    // From /opt/quolm/courierd this makes /opt/quolm/etherd for that name.
    return std::filesystem::read_symlink("/proc/self/exe", ignored).replace_filename(name);
}

}  // namespace

ProcessEther::ProcessEther()
    : folder_(ether::MeetingPlace::usualFolder()),
      stateFolder_(ether::MeetingPlace::usualStateFolder()),
      program_(programBesideThisOne("etherd")),
      forwarded_(ether::MeetingPlace::forwardedSocket()) {}

ProcessEther::ProcessEther(Path folder, Path program)
    : folder_(std::move(folder)), stateFolder_(folder_ / "state"), program_(std::move(program)) {}

Result<std::unique_ptr<Stream>> ProcessEther::connect() {
    Engine& engine = Program::current().engine;
    std::optional<Result<Descriptor>> socket;
    // Waiting for the lock and for the new process can take a while, so the engine is told that
    // this blocks.
    engine.blocking([&] { socket.emplace(connectSocket()); });
    return makeSocketStream(engine, TRY(std::move(*socket)));
}

Result<Descriptor> ProcessEther::connectSocket() const {
    // A forwarded socket is never locked, and no process is started when it fails.
    if (!forwarded_.empty()) return ether::MeetingPlace::connectTo(forwarded_);
    const auto place = TRY(ether::MeetingPlace::enter(folder_));
    Result<Descriptor> socket = place.connect();
    const Error& error = socket.error();
    // A missing socket, or one that nobody listens on, means that there is no process. Any other
    // outcome goes to the caller.
    if (!error.is(posix::domain, posix::noSuchFile) && !error.is(posix::domain, posix::connectionRefused))
        return socket;

    // The socket listens before the process runs, so nobody has to wait for it.
    TRY(startProcess(TRY(place.listen())));
    // Succeeds before the process accepts, because the kernel queues connections on a listening
    // socket.
    return place.connect();
}

Result<void> ProcessEther::startProcess(const Descriptor& listener) const {
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    // The copy loses the close-on-exec flag of the original. It must come before the standard
    // descriptors are replaced, as the listener might be one of them.
    posix_spawn_file_actions_adddup2(&actions, listener.get(), ether::inheritedListener);
    for (const int standard : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
        posix_spawn_file_actions_addopen(&actions, standard, "/dev/null", O_RDWR, 0);
    // Closes all from 4 on. An inherited copy of the folder's descriptor would keep the lock held
    // after this program lets go.
    posix_spawn_file_actions_addclosefrom_np(&actions, ether::inheritedListener + 1);

    // The argument array wants writable characters, hence the copies.
    std::string program = program_, stateFolder = stateFolder_, folder = folder_;
    char* const arguments[] = {program.data(), stateFolder.data(), folder.data(), nullptr};
    pid_t child = 0;
    // The error is the return value, not errno.
    const int problem = posix_spawn(&child, program.c_str(), &actions, nullptr, arguments, environ);
    posix_spawn_file_actions_destroy(&actions);
    if (problem != 0) return errnoError(problem, program);

    // It goes into the background at once: it serves other devices too, and may outlive this one.
    int status = 0;
    // Waits for the first process only, whose exit status tells whether the start succeeded.
    TEMP_FAILURE_RETRY(waitpid(child, &status, 0));
    if (status != 0) return posixError(posix::inputOutput, program + " could not start");
    return {};
}
