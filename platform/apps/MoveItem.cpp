/*
 * Puts a file or folder into another folder under a name that is free there. A move is a plain
 * rename where it can be; between volumes it copies, syncs and only then removes the original. The
 * copy grows under a temporary name and gets its real one last.
 */
#include "platform/apps/MoveItem.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>

#include "platform/filetypes/FileNames.h"
#include "platform/queues/Device.h"

namespace fs = std::filesystem;

namespace {

// Answers 0 or errno.
int renameWithoutReplacing(const Path& from, const Path& to) {
    if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) return 0;
    if (errno != EINVAL) return errno;
    // Some network file systems do not know the flag.
    if (struct stat taken; lstat(to.c_str(), &taken) == 0) return EEXIST;
    return std::rename(from.c_str(), to.c_str()) == 0 ? 0 : errno;
}

Result<Path> renameUnderFreeName(const Path& item, const Path& folder, std::string name) {
    while (const int problem = renameWithoutReplacing(item, folder / name)) {
        // Only a taken name leads to another try: "a.txt" is followed by "a 2.txt".
        if (problem != EEXIST) return errnoError(problem, name);
        name = nextFileName(name);
    }
    return folder / name;
}

}  // namespace

Result<Path> copyUnderFreeName(const Path& item, const Path& folder) {
    // Lies in the target folder, so that the final rename stays within one volume.
    const Path copy = folder / (".moving-" + Device::current().random.uuid().text());
    std::error_code problem;
    fs::copy(item, copy, fs::copy_options::recursive | fs::copy_options::copy_symlinks, problem);
    // The original may go as soon as the copy has its name.
    if (const auto volume = openFile(folder, O_RDONLY | O_DIRECTORY); !problem && volume && syncfs(volume->get()) != 0)
        problem.assign(errno, std::generic_category());
    Result<Path> named =
        problem ? errnoError(problem.value(), item.native()) : renameUnderFreeName(copy, folder, item.filename());
    if (!named) fs::remove_all(copy, problem);
    return named;
}

Result<Path> moveUnderFreeName(const Path& item, const Path& folder) {
    // "album/" has an empty file name, so its parent "album" is used. The second condition stops
    // at "/", which is its own parent and would recurse forever.
    if (!item.has_filename() && item.has_relative_path()) return moveUnderFreeName(item.parent_path(), folder);
    if (struct stat status; lstat(item.c_str(), &status) != 0) return errnoError(errno, item.native());
    // Otherwise an item would collide with itself and be renumbered.
    if (std::error_code absent; fs::equivalent(item.parent_path(), folder, absent)) return item;

    Result<Path> moved = renameUnderFreeName(item, folder, item.filename());
    // Success returns here too; only a change of volume goes on to copy.
    if (!moved.error().is(posix::domain, posix::crossDevice)) return moved;
    const Path copy = TRY(copyUnderFreeName(item, folder));
    std::error_code ignored;
    fs::remove_all(item, ignored);
    return copy;
}
