/*
 * Collects the files of an entry in a hidden place below the library folder and moves them into
 * the library with one rename(). make() clears leftovers and takes a shared lock, addItem() brings
 * in files by clone, hard link or copy, and finish() publishes the entry. The lock lasts as long
 * as the object, whose destructor deletes what was not published.
 */
#include "platform/libraries/UnfinishedEntries.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <sys/file.h>
#include <sys/ioctl.h>
#include <sys/sendfile.h>

namespace fs = std::filesystem;

namespace {

Result<void> copyContent(const Descriptor& source, const Path& destination) {
    constexpr std::size_t stepSize = 1 << 30;
    // O_EXCL refuses a name that is taken, as linkat() and link() do, so no way of sharing
    // replaces a file.
    const Descriptor copy = TRY(openFile(destination, O_WRONLY | O_CREAT | O_EXCL));
    // Without an offset argument sendfile() moves the source's own, and it returns 0 at the end.
    // It may copy less than asked, hence the loop.
    while (const ssize_t size = TEMP_FAILURE_RETRY(sendfile(copy.get(), source.get(), nullptr, stepSize)))
        if (size < 0) return errnoError(errno, destination.native());
    // The content and then its name reach the disk before finish() can publish them.
    if (fsync(copy.get())) return errnoError(errno, destination.native());
    return syncFolder(destination.parent_path());
}

// The clone gets its name only once it has worked, so a file system without clones sees no file come and go.
bool cloneContent(const Descriptor& source, const Path& destination) {
    const auto clone = openFile(destination.parent_path(), O_TMPFILE | O_WRONLY);
    if (!clone || ioctl(clone->get(), FICLONE, source.get()) != 0) return false;
    // linkat() on a bare descriptor can need a privilege; following its link in /proc does not.
    const std::string nameless = "/proc/self/fd/" + std::to_string(clone->get());
    return linkat(AT_FDCWD, nameless.c_str(), AT_FDCWD, destination.c_str(), AT_SYMLINK_FOLLOW) == 0;
}

Result<void> shareFile(const Path& file, const Path& destination) {
    std::error_code problem;
    if (!is_regular_file(fs::symlink_status(file, problem)))
        return errnoError(problem ? problem.value() : EINVAL, file.native());
    const Descriptor source = TRY(openFile(file, O_RDONLY | O_NOFOLLOW));
    if (cloneContent(source, destination) || link(file.c_str(), destination.c_str()) == 0) return {};
    return copyContent(source, destination);
}

void removeContents(const Path& folder) {
    std::error_code problem, ignored;
    for (fs::directory_iterator entry(folder, problem), end; entry != end; entry.increment(problem))
        fs::remove_all(*entry, ignored);
}

}  // namespace

// Each one in use holds a shared lock on their common parent, so whoever gets it alone finds only leftovers.
Result<std::unique_ptr<UnfinishedEntries>> UnfinishedEntries::make(Device& device) {
    const Path parent = device.libraryFolder() / "Unfinished";
    TRY(makeFolders(parent));
    Descriptor inUse = TRY(openFile(parent, O_RDONLY | O_DIRECTORY));
    if (flock(inUse.get(), LOCK_EX | LOCK_NB) == 0) removeContents(parent);
    if (TEMP_FAILURE_RETRY(flock(inUse.get(), LOCK_SH))) return errnoError(errno, parent.native());
    // Made only under the shared lock: from here on no other make() can get the exclusive one and
    // delete it.
    const Path folder = parent / device.random.uuid().text();
    TRY(makeFolders(folder));
    return std::unique_ptr<UnfinishedEntries>(new UnfinishedEntries(std::move(inUse), folder));
}

UnfinishedEntries::~UnfinishedEntries() {
    std::error_code ignored;
    // Runs before inUse_ is closed, so the lock still covers the folder while it is deleted.
    fs::remove_all(folder_, ignored);
}

Result<void> UnfinishedEntries::addItem(const std::string& entry, const Path& item) const {
    const Path destination = pathOf(entry) / item.filename();
    std::error_code problem;
    const bool isFolder = is_directory(fs::symlink_status(item, problem));
    TRY(makeFolders(isFolder ? destination : pathOf(entry)));
    if (!isFolder) return shareFile(item, destination);
    // One level deep: a folder within the folder is no regular file, so shareFile() refuses it.
    for (fs::directory_iterator part(item, problem), end; part != end; part.increment(problem))
        TRY(shareFile(*part, destination / part->path().filename()));
    return problem ? errnoError(problem.value(), item.native()) : Error();
}

// An entry is never empty, and rename() replaces only an empty folder.
Result<void> UnfinishedEntries::finish(const std::string& entry, const Path& library) const {
    if (rename(pathOf(entry).c_str(), (library / entry).c_str()) == 0) return {};
    return errno == ENOTEMPTY || errno == EEXIST ? Error() : errnoError(errno, entry);
}
