/*
 * Defines fsync, fdatasync, read, write and pwrite64 in place of the C library's, so that a test
 * can see what was synced and make a folder fail. A sync of a regular file records its content
 * under device and inode, and copySynced later writes files from these records. A Trouble object
 * publishes one folder and a kind through an atomic pointer, which the reading and writing calls
 * consult before they go on to the kernel.
 */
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
    // It is never destroyed, so a sync during the teardown of static objects still finds the mutex
    // and the map.
    static Synced& all = *new Synced;
    return all;
}

struct Troubled {
    std::string folder;
    Trouble::Kind kind;
};

std::atomic<const Troubled*> troubled = nullptr;

std::string linkOf(int descriptor) { return "/proc/self/fd/" + std::to_string(descriptor); }

int sync(int descriptor, long systemCall) {
    struct stat status {};
    if (fstat(descriptor, &status) == 0 && S_ISREG(status.st_mode)) {
        // Opening the link in /proc gives a separate file offset, so the caller's stays where it
        // was, and a descriptor opened only for writing works too.
        Bytes content = readFile(linkOf(descriptor)).valueOr({});
        const std::lock_guard lock(synced().mutex);
        synced().contents[{status.st_dev, status.st_ino}] = std::move(content);
    }
    return static_cast<int>(syscall(systemCall, descriptor));
}

bool isTroubled(int descriptor, Trouble::Kind kind) {
    const Troubled* now = troubled;
    std::error_code ignored;
    // The stored folder ends in a slash: "/a/b/" matches /a/b/c, but not /a/bc.
    return now && now->kind == kind &&
           std::filesystem::read_symlink(linkOf(descriptor), ignored).native().starts_with(now->folder);
}

bool hasRoom(int descriptor, off_t end) {
    if (!isTroubled(descriptor, Trouble::full)) return true;
    struct stat status {};
    // Only growth fails: in a file of 10 bytes a write that ends at 10 passes, and one that ends
    // at 11 gets ENOSPC.
    if (fstat(descriptor, &status) == 0 && end <= status.st_size) return true;
    errno = ENOSPC;
    return false;
}

}  // namespace

void copySynced(const Path& folder, const Path& copy) {
    const std::lock_guard lock(synced().mutex);
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
        struct stat status {};
        if (!entry.is_regular_file() || stat(entry.path().c_str(), &status) != 0) continue;
        // A file that was never synced has no record, and the map then gives empty content: its
        // name is copied, its bytes are not.
        const Path file = copy / relative(entry.path(), folder);
        *makeFolders(file.parent_path());
        *writeAll(openFile(file, O_WRONLY | O_CREAT)->get(), synced().contents[{status.st_dev, status.st_ino}]);
    }
}

Trouble::Trouble(const Path& folder, Kind kind) { troubled = new Troubled{folder.native() + "/", kind}; }

Trouble::~Trouble() { delete troubled.exchange(nullptr); }

}  // namespace testDisk

using namespace testDisk;

extern "C" {
int fsync(int descriptor) { return sync(descriptor, SYS_fsync); }
int fdatasync(int descriptor) { return sync(descriptor, SYS_fdatasync); }
ssize_t read(int descriptor, void* data, size_t size) {
    // The raw system call is needed, since a call of read would come back here.
    if (!isTroubled(descriptor, Trouble::unreadable)) return syscall(SYS_read, descriptor, data, size);
    errno = EIO;
    return -1;
}
ssize_t write(int descriptor, const void* data, size_t size) {
    return hasRoom(descriptor, lseek(descriptor, 0, SEEK_CUR) + size) ? syscall(SYS_write, descriptor, data, size) : -1;
}
ssize_t pwrite64(int descriptor, const void* data, size_t size, off64_t place) {
    return hasRoom(descriptor, place + size) ? syscall(SYS_pwrite64, descriptor, data, size, place) : -1;
}
}
