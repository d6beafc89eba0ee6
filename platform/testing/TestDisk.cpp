/*
 * Defines the C library's file functions anew for the whole process, to play a disk that can lose
 * data or fail. Each write first leaves a Change that tells how to take it back, filed under the
 * file's device and inode numbers; a sync discards the file's changes, and copySynced() undoes
 * some or all of the rest to get what a power cut leaves. Trouble objects make calls fail below a
 * folder, unless a Spared lives. The replacements reach the kernel through syscall(), since the
 * usual names would lead back here.
 */
#include "platform/testing/TestDisk.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/sendfile.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstring>
#include <map>

#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/queues/Semaphore.h"
#include "platform/values/HiddenMutex.h"

namespace fs = std::filesystem;

namespace testDisk {
namespace {

// A change since the file was last synced, as it would be taken back.
struct Change {
    off_t place;
    Bytes before;
    // Undoing needs this as well as the bytes, as a write may have made the file longer.
    off_t sizeBefore;
    Instant time;
    std::size_t size;  // 0: the file has only got room
};

struct Disk {
    HiddenMutex mutex;
    // Keyed by device and inode, so changes stay with a file when it is renamed.
    std::map<std::pair<dev_t, ino_t>, std::vector<Change>> unsynced;
    std::vector<Trouble*> troubles;
};

Disk& disk() {
    // Never destroyed, so that file calls late in the process's exit still find it.
    static Disk& only = *new Disk;
    return only;
}

// Can be read without the mutex, so file calls take no lock on this account while there is no
// trouble.
std::atomic<int> troubleCount = 0;

std::string linkOf(int descriptor) { return "/proc/self/fd/" + std::to_string(descriptor); }

bool isTroubled(int descriptor, Trouble::Kind kind, std::int64_t bytes = 1) {
    std::error_code ignored;
    return troubleCount > 0 && Trouble::befalls(fs::read_symlink(linkOf(descriptor), ignored).native(), kind, bytes);
}

Bytes readAt(int descriptor, off_t place, std::size_t size) {
    Bytes data(size);
    ssize_t found = pread(descriptor, data.data(), size, place);
    // A descriptor opened only for writing cannot be read, so the file is opened once more through
    // its link.
    if (found < 0)
        if (const auto readable = openFile(linkOf(descriptor), O_RDONLY))
            found = pread(readable->get(), data.data(), size, place);
    data.resize(std::max<ssize_t>(found, 0));
    return data;
}

// Before the file changes from there on: false, if it may not.
bool mayChange(int descriptor, std::optional<off_t> place, std::size_t size) {
    struct stat status {};
    if (fstat(descriptor, &status) != 0 || !S_ISREG(status.st_mode)) return true;
    // Without a given place the write goes to the end of a file opened for appending, otherwise to
    // the current offset.
    if (!place) place = fcntl(descriptor, F_GETFL) & O_APPEND ? status.st_size : lseek(descriptor, 0, SEEK_CUR);
    // 30 bytes at place 90 of a file of 100 make it grow by 20 and overwrite 10. A full disk
    // refuses only growth; overwriting still works.
    const off_t growth = *place + static_cast<off_t>(size) - status.st_size;
    if (growth > 0 && isTroubled(descriptor, Trouble::full, growth)) {
        errno = ENOSPC;
        return false;
    }
    const off_t overwritten = std::clamp<off_t>(status.st_size - *place, 0, size);
    const Program* program = Program::currentOrNull();
    Change change{*place, overwritten > 0 ? readAt(descriptor, *place, overwritten) : Bytes(), status.st_size,
                  program ? program->engine.now() : Instant(), size};
    // Locked only now, because isTroubled() takes the same mutex itself.
    const std::lock_guard lock(disk().mutex);
    std::vector<Change>& changes = disk().unsynced[{status.st_dev, status.st_ino}];
    if (status.st_size == 0) changes.clear();  // also those of an earlier file with this number
    changes.push_back(std::move(change));
    return true;
}

int truncate(int descriptor, off_t size) {
    struct stat status {};
    const bool isShorter = fstat(descriptor, &status) == 0 && size < status.st_size;
    // Shortening is noted as overwriting the lost tail: from 100 to 60 it is 40 bytes at place 60.
    // Lengthening is noted with size 0 at the old end. Neither counts as growth, so mayChange()
    // cannot refuse and its answer is not needed.
    mayChange(descriptor, isShorter ? size : status.st_size, isShorter ? status.st_size - size : 0);
    return static_cast<int>(syscall(SYS_ftruncate, descriptor, size));
}

// Nobody cuts the real power, so nothing has to reach a real disk.
int sync(int descriptor) {
    struct stat status {};
    if (fstat(descriptor, &status) != 0) return -1;
    const std::lock_guard lock(disk().mutex);
    // Without its changes the file has nothing left to take back, so its present content survives
    // a power cut.
    disk().unsynced.erase({status.st_dev, status.st_ino});
    return 0;
}

// All devices of a world share one volume.
int syncAll(int descriptor) {
    struct stat status {};
    if (fstat(descriptor, &status) != 0) return -1;
    const std::lock_guard lock(disk().mutex);
    std::erase_if(disk().unsynced, [&](const auto& file) { return file.first.first == status.st_dev; });
    return 0;
}

int openUnlessTroubled(const char* path, int flags, unsigned mode) {
    if (!Trouble::befalls(path, Trouble::noDescriptor))
        return static_cast<int>(syscall(SYS_openat, AT_FDCWD, path, flags, mode));
    errno = EMFILE;
    return -1;
}

Bytes contentAfterPowerCut(const Path& file, PowerCut* cut) {
    struct stat status {};
    Bytes content = readFile(file).valueOr({});
    if (stat(file.c_str(), &status) != 0) return content;
    const std::lock_guard lock(disk().mutex);
    const auto found = disk().unsynced.find({status.st_dev, status.st_ino});
    if (found == disk().unsynced.end()) return content;
    const std::vector<Change>& changes = found->second;
    const auto isWrittenBack = [&](const Change& change) { return cut && change.time <= cut->now - writeBackTime; };
    const std::size_t writtenBack = std::ranges::count_if(changes, isWrittenBack);
    // Without a cut only synced content stays. Otherwise what was written back stays, and a random
    // number of the changes after it: of 5 changes with 2 written back, 2 to 5 are kept. This
    // relies on the changes being in order of time.
    const std::size_t kept = writtenBack + (cut ? cut->random.below(changes.size() - writtenBack + 1) : 0);
    // Newest first, since each change describes the file just as it was before that change.
    for (std::size_t number = changes.size(); number-- > kept;) {
        const Change& change = changes[number];
        content.resize(change.sizeBefore);
        std::ranges::copy(change.before, content.begin() + change.place);
    }
    // Holds only with a cut, and only if the last change kept made the file longer. Grown from 100
    // to 150 bytes, it loses 0 to 50 bytes at its end.
    if (kept > writtenBack && changes[kept - 1].sizeBefore < std::ssize(content))  // the last one may be torn
        content.resize(content.size() - cut->random.below(content.size() - changes[kept - 1].sizeBefore + 1));
    return content;
}

void copyAttributes(const Path& from, const Path& to) {
    char names[1024], value[1024];
    const ssize_t size = listxattr(from.c_str(), names, sizeof names);
    // The names follow one another, each ended by a zero byte. If the listing fails, size is -1
    // and the loop does not run.
    for (const char* name = names; name < names + size; name += std::strlen(name) + 1)
        setxattr(to.c_str(), name, value, getxattr(from.c_str(), name, value, sizeof value), 0);
    permissions(to, status(from).permissions());
    last_write_time(to, last_write_time(from));
}

}  // namespace

bool isAllWrittenBack(Instant now) {
    const std::lock_guard lock(disk().mutex);
    const auto isWrittenBack = [&](const Change& change) { return !change.size || change.time <= now - writeBackTime; };
    return std::ranges::all_of(disk().unsynced,
                               [&](const auto& file) { return std::ranges::all_of(file.second, isWrittenBack); });
}

void writeAllBack() {
    const std::lock_guard lock(disk().mutex);
    disk().unsynced.clear();
}

void copySynced(const Path& folder, const Path& copy, PowerCut* cut) {
    // The folder may be in trouble at this very moment, and that must not spoil the copy.
    const Spared spared;
    fs::create_directory(copy, folder);
    for (const fs::directory_entry& entry : fs::directory_iterator(folder)) {
        const Path to = copy / entry.path().filename();
        // Asked first, because is_directory() follows links and would have the target copied in
        // place of the link.
        if (entry.is_symlink()) {
            fs::copy_symlink(entry, to);
        } else if (entry.is_directory()) {
            copySynced(entry, to, cut);
        } else if (entry.is_regular_file()) {
            *replaceFile(to, contentAfterPowerCut(entry, cut));
            // After the content, as writing that would change the modification time again.
            copyAttributes(entry, to);
        }
    }
}

Trouble::Trouble(const Path& folder, Kind kind, std::int64_t bytesBefore, std::int64_t failuresMax)
    : folder_(folder.native() + "/"), kind_(kind), bytesBefore_(bytesBefore), failuresLeft_(failuresMax) {
    const std::lock_guard lock(disk().mutex);
    disk().troubles.push_back(this);
    ++troubleCount;
}

Trouble::~Trouble() {
    const std::lock_guard lock(disk().mutex);
    std::erase(disk().troubles, this);
    --troubleCount;
}

bool Trouble::befalls(std::string_view path, Kind kind, std::int64_t bytes) {
    if (troubleCount == 0 || Spared::depth > 0) return false;
    const std::lock_guard lock(disk().mutex);
    return std::ranges::any_of(disk().troubles, [&](Trouble* trouble) {
        // The order of the conditions matters: only matching calls use up bytes, and only calls
        // beyond the bytes use up failures. With 100 bytes and one failure, a first 60 pass, the
        // next 60 fail, and all later ones pass. any_of stops at the first trouble that strikes,
        // so those behind it are not charged.
        return trouble->kind_ == kind && path.starts_with(trouble->folder_) && (trouble->bytesBefore_ -= bytes) < 0 &&
               trouble->failuresLeft_-- > 0;
    });
}

}  // namespace testDisk

using namespace testDisk;

extern "C" {
// In a program it waits through the engine: in virtual time whoever has the lock needs a turn to let go of it.
int flock(int descriptor, int operation) noexcept {
    if (!Program::currentOrNull()) return syscall(SYS_flock, descriptor, operation);
    for (;;) {
        // Never blocks in the kernel; only a lock held by another leads to a further try, a
        // millisecond later. A caller that asked for LOCK_NB gets the first answer.
        const int result = syscall(SYS_flock, descriptor, operation | LOCK_NB);
        if (result == 0 || operation & LOCK_NB || errno != EWOULDBLOCK) return result;
        Semaphore().wait(1ms);
    }
}
int fsync(int descriptor) { return sync(descriptor); }
int fdatasync(int descriptor) { return sync(descriptor); }
int syncfs(int descriptor) noexcept { return syncAll(descriptor); }
int ftruncate(int descriptor, off_t size) noexcept { return truncate(descriptor, size); }
int ftruncate64(int descriptor, off64_t size) noexcept { return truncate(descriptor, size); }
int open(const char* path, int flags, ...) {
    va_list more;
    va_start(more, flags);
    const unsigned mode = va_arg(more, unsigned);
    va_end(more);
    return openUnlessTroubled(path, flags, mode);
}
int open64(const char* path, int flags, ...) __attribute__((alias("open")));
ssize_t read(int descriptor, void* data, size_t size) {
    if (!isTroubled(descriptor, Trouble::unreadable)) return syscall(SYS_read, descriptor, data, size);
    errno = EIO;
    return -1;
}
ssize_t write(int descriptor, const void* data, size_t size) {
    // The change is noted before the system call, while the old bytes can still be read. If that
    // call writes less or fails, undoing merely puts back what is there.
    return mayChange(descriptor, {}, size) ? syscall(SYS_write, descriptor, data, size) : -1;
}
ssize_t pwrite64(int descriptor, const void* data, size_t size, off64_t place) {
    return mayChange(descriptor, place, size) ? syscall(SYS_pwrite64, descriptor, data, size, place) : -1;
}
ssize_t sendfile(int to, int from, off_t* place, size_t size) noexcept {
    // Only the target changes. The full size is noted even if the source has fewer bytes, which
    // does no harm, since undoing goes by the old size.
    return mayChange(to, {}, size) ? syscall(SYS_sendfile, to, from, place, size) : -1;
}
}
