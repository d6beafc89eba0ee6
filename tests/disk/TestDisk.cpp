#include "tests/disk/TestDisk.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <map>

#include "platform/values/HiddenMutex.h"

namespace testDisk {
namespace {

struct Synced {
    HiddenMutex mutex;
    std::map<std::pair<dev_t, ino_t>, Bytes> contents;
};

Synced& synced() {
    static Synced& all = *new Synced;
    return all;
}

std::atomic<const std::string*> fullFolder = nullptr;

std::string linkOf(int descriptor) { return "/proc/self/fd/" + std::to_string(descriptor); }

int sync(int descriptor, long systemCall) {
    struct stat status {};
    if (fstat(descriptor, &status) == 0 && S_ISREG(status.st_mode)) {
        Bytes content = readFile(linkOf(descriptor)).valueOr({});
        const std::lock_guard lock(synced().mutex);
        synced().contents[{status.st_dev, status.st_ino}] = std::move(content);
    }
    return static_cast<int>(syscall(systemCall, descriptor));
}

bool hasRoom(int descriptor) {
    const std::string* folder = fullFolder;
    if (!folder) return true;
    std::error_code ignored;
    if (!std::filesystem::read_symlink(linkOf(descriptor), ignored).native().starts_with(*folder)) return true;
    errno = ENOSPC;
    return false;
}

}  // namespace

void copySynced(const Path& folder, const Path& copy) {
    const std::lock_guard lock(synced().mutex);
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
        struct stat status {};
        if (!entry.is_regular_file() || stat(entry.path().c_str(), &status) != 0) continue;
        const Path file = copy / relative(entry.path(), folder);
        *makeFolders(file.parent_path());
        *writeAll(openFile(file, O_WRONLY | O_CREAT)->get(), synced().contents[{status.st_dev, status.st_ino}]);
    }
}

Full::Full(const Path& folder) { fullFolder = new std::string(folder.native() + "/"); }

Full::~Full() { delete fullFolder.exchange(nullptr); }

}  // namespace testDisk

using namespace testDisk;

extern "C" {
int fsync(int descriptor) { return sync(descriptor, SYS_fsync); }
int fdatasync(int descriptor) { return sync(descriptor, SYS_fdatasync); }
ssize_t write(int descriptor, const void* data, size_t size) {
    return hasRoom(descriptor) ? syscall(SYS_write, descriptor, data, size) : -1;
}
ssize_t pwrite64(int descriptor, const void* data, size_t size, off64_t place) {
    return hasRoom(descriptor) ? syscall(SYS_pwrite64, descriptor, data, size, place) : -1;
}
}
