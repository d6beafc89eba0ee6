#include "tools/device/LogCommand.h"

#include <fcntl.h>
#include <sys/inotify.h>
#include <sys/stat.h>

#include "platform/launch/process/DeviceFolder.h"
#include "platform/log/FileLog.h"

namespace {

Result<void> printRest(const Descriptor& file) {
    std::uint8_t block[16384];
    for (ssize_t size; file && (size = read(file.get(), block, sizeof block)) > 0;)
        TRY(writeAll(STDOUT_FILENO, ByteView(block, size)));
    return {};
}

bool isNamed(const Descriptor& file, const Path& path) {
    struct stat open, named;
    return fstat(file.get(), &open) == 0 && stat(path.c_str(), &named) == 0 && open.st_ino == named.st_ino;
}

}  // namespace

Result<void> logCommand(const Path& folder, Arguments arguments) {
    const bool follows = takeFlag(arguments, "--follow") || takeFlag(arguments, "-f");
    TRY(cli::operands(arguments, 0));
    if (!launch::isDeviceFolder(folder)) return launch::noSuchDevice(folder);

    const Descriptor changes(follows ? inotify_init1(IN_CLOEXEC) : -1);
    if (follows && inotify_add_watch(changes.get(), folder.c_str(), IN_MODIFY | IN_DELETE) < 0)
        return errnoError(errno, folder.native());

    const Path path = FileLog::pathIn(folder);
    Descriptor file;
    char events[4096];
    do {
        if (!isNamed(file, path)) TRY(printRest(std::exchange(file, openFile(path, O_RDONLY).valueOr({}))));
        TRY(printRest(file));
    } while (follows && launch::isDeviceFolder(folder) && read(changes.get(), events, sizeof events) > 0);
    return {};
}
