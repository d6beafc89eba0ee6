/*
 * Locates the neighbourhood's folder and opens sockets in it. A caller enters first, which checks
 * and locks the folder, and then connects or listens through the object it got; the lock lasts as
 * long as that object's descriptor is open. A forwarded socket takes neither check nor lock.
 */
#include "platform/ether/MeetingPlace.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>

#include "platform/launch/process/DeviceFolder.h"

namespace ether {

namespace {

constexpr const char* socketName = "socket";

// Through the folder's descriptor, since its path may be longer than an address can be.
Result<Descriptor> openSocket(int folder, int (*attach)(int, const sockaddr*, socklen_t),
                              const char* name = socketName) {
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    // For descriptor 7 this gives /proc/self/fd/7/socket, however deep the folder lies. `attach`
    // is bind or connect, so both sides use the same form of address.
    std::snprintf(address.sun_path, sizeof address.sun_path, "/proc/self/fd/%d/%s", folder, name);
    Descriptor opened(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (!opened || attach(opened.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
        return errnoError(errno, "the neighbourhood's socket");
    return opened;
}

}  // namespace

Path MeetingPlace::usualFolder() {
    // A variable that is set but empty counts as unset, here and for the runtime folder.
    if (const char* named = std::getenv("QUOLM_ETHER"); named && *named) return named;
    if (const char* runtime = std::getenv("XDG_RUNTIME_DIR"); runtime && *runtime) return Path(runtime) / "quolm-ether";
    return "/tmp/quolm-ether-" + std::to_string(geteuid());
}

Path MeetingPlace::usualStateFolder() {
    const char* named = std::getenv("QUOLM_ETHER");
    const Result<Path> devices = launch::namedDevicesFolder();
    // With devices in /a/devices the state goes to /a/neighbourhood. When that folder cannot be
    // told, it goes below the usual one.
    return (named && *named) || !devices ? usualFolder() / "state" : devices->parent_path() / "neighbourhood";
}

Path MeetingPlace::forwardedSocket() {
    const char* named = std::getenv("QUOLM_ETHER_SOCKET");
    return named ? named : "";
}

Result<Descriptor> MeetingPlace::connectTo(const Path& socket) {
    // A bare file name has no parent, so it is looked up in the current folder. O_PATH suffices,
    // since the descriptor only serves as the start of a path.
    const Descriptor folder =
        TRY(openFile(socket.has_parent_path() ? socket.parent_path() : ".", O_PATH | O_DIRECTORY));
    return openSocket(folder.get(), ::connect, socket.filename().c_str());
}

Result<MeetingPlace> MeetingPlace::enter(const Path& folder) {
    TRY(makeFolders(folder));
    // The owner and mode are read from the opened descriptor, not from the path, so the folder
    // that is checked is the one that gets locked. A symbolic link as the last part is refused.
    Descriptor opened = TRY(openFile(folder, O_RDONLY | O_DIRECTORY | O_NOFOLLOW));
    struct stat status;
    // Mode 0755 passes, 0775 does not: whoever can write to the folder could replace the socket.
    if (fstat(opened.get(), &status) != 0 || status.st_uid != geteuid() || (status.st_mode & (S_IWGRP | S_IWOTH)))
        return posixError(posix::accessDenied, folder.native() + " is not this user's alone");
    // Blocks until the present holder lets go; a signal only restarts the wait.
    if (TEMP_FAILURE_RETRY(flock(opened.get(), LOCK_EX)) != 0) return errnoError(errno, folder.native());
    return MeetingPlace(std::move(opened));
}

Result<Descriptor> MeetingPlace::connect() const { return openSocket(folder_.get(), ::connect); }

Result<Descriptor> MeetingPlace::listen() const {
    // bind fails on an existing name even when nobody listens there any more.
    removeSocket();
    Descriptor listener = TRY(openSocket(folder_.get(), bind));
    // The mode is set before listening, because connections are refused until then.
    if (fchmodat(folder_.get(), socketName, ownerOnlyFile, 0) != 0 || ::listen(listener.get(), SOMAXCONN) != 0)
        return errnoError(errno, "the neighbourhood's socket");
    return listener;
}

// The result is ignored: there may be no socket to remove.
void MeetingPlace::removeSocket() const { unlinkat(folder_.get(), socketName, 0); }

}  // namespace ether
