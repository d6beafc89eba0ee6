#include "platform/values/Files.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstdlib>

Result<Descriptor> openFile(const Path& path, int flags, unsigned mode) {
    Descriptor file(::open(path.c_str(), flags | O_CLOEXEC, mode));
    if (!file) return errnoError(errno, path.native());
    return file;
}

Result<Bytes> readFile(const Path& path, std::size_t sizeMax) {
    const Descriptor file = TRY(openFile(path, O_RDONLY));
    Bytes data;
    for (std::uint8_t block[16384];;) {
        const ssize_t size = TEMP_FAILURE_RETRY(::read(file.get(), block, sizeof block));
        if (size < 0) return errnoError(errno, path.native());
        if (size == 0) return data;
        append(data, ByteView(block, size));
        if (data.size() > sizeMax) return errnoError(EFBIG, path.native());
    }
}

Error damagedFile(const Path& path) {
    return posixError(posix::inputOutput,
                      path.native() + " is damaged; put a copy of it in its place, or remove it to start afresh");
}

Result<void> writeAll(int descriptor, ByteView data) {
    while (!data.empty()) {
        const ssize_t size = TEMP_FAILURE_RETRY(::write(descriptor, data.data(), data.size()));
        if (size < 0) return errnoError(errno);
        data = data.subspan(size);
    }
    return {};
}

namespace {

Result<void> fill(const Descriptor& file, ByteView data, unsigned mode, const Path& path) {
    TRY(writeAll(file.get(), data));
    if (fchmod(file.get(), mode) || fsync(file.get())) return errnoError(errno, path.native());
    return {};
}

// The file gets its name only when it is whole, so a killed writer leaves nothing half-written. A whole one under the
// passing name is another writer's, living or killed, and is put in place ahead of ours. False: the file system, or
// the length of the name, does not allow this way.
Result<bool> replaceByNamelessFile(const Path& folder, const Path& path, ByteView data, unsigned mode) {
    const auto file = openFile(folder, O_TMPFILE | O_WRONLY);
    if (!file) return false;
    TRY(fill(*file, data, mode, path));

    const std::string nameless = "/proc/self/fd/" + std::to_string(file->get());
    const Path passing = folder / ("." + path.filename().native() + ".replacing");
    const auto putInPlace = [&] { return rename(passing.c_str(), path.c_str()) == 0 || errno == ENOENT; };
    while (linkat(AT_FDCWD, nameless.c_str(), AT_FDCWD, passing.c_str(), AT_SYMLINK_FOLLOW))
        if (errno != EEXIST || !putInPlace()) return false;
    if (putInPlace()) return true;
    const Error error = errnoError(errno, path.native());
    unlink(passing.c_str());
    return error;
}

Result<void> replaceByNamedFile(const Path& folder, const Path& path, ByteView data, unsigned mode) {
    constexpr std::size_t keptOfName = 200;
    std::string beside = folder / ("." + path.filename().native().substr(0, keptOfName) + ".XXXXXX");
    const Descriptor file(mkostemp(beside.data(), O_CLOEXEC));
    if (!file) return errnoError(errno, path.native());

    Result<void> written = fill(file, data, mode, path);
    if (written && rename(beside.c_str(), path.c_str())) written = errnoError(errno, path.native());
    if (!written) unlink(beside.c_str());
    return written;
}

Result<Descriptor> openFolder(const Path& folder) { return openFile(folder, O_RDONLY | O_DIRECTORY); }

Result<void> syncOpened(const Descriptor& file, const Path& path) {
    if (fsync(file.get())) return errnoError(errno, path.native());
    return {};
}

}  // namespace

Result<void> replaceFile(const Path& path, ByteView data, unsigned mode) {
    const Path folder = path.has_parent_path() ? path.parent_path() : ".";
    const Descriptor opened = TRY(openFolder(folder));  // now: a change that has been made must not count as failed
    if (!TRY(replaceByNamelessFile(folder, path, data, mode))) TRY(replaceByNamedFile(folder, path, data, mode));
    return syncOpened(opened, folder);
}

Result<void> syncFolder(const Path& folder) { return syncOpened(TRY(openFolder(folder)), folder); }

Result<void> makeFolders(const Path& folder, unsigned mode) {
    std::error_code ignored;
    if (folder.empty() || is_directory(folder, ignored)) return {};
    TRY(makeFolders(folder.parent_path(), mode));
    if (mkdir(folder.c_str(), mode) == 0) return {};
    const int problem = errno;
    if (is_directory(folder, ignored)) return {};
    return errnoError(problem, folder.native());
}

Result<Descriptor> lockFile(const Path& path) {
    Descriptor file = TRY(openFile(path, O_RDWR | O_CREAT));
    if (TEMP_FAILURE_RETRY(flock(file.get(), LOCK_EX))) return errnoError(errno, path.native());
    return file;
}

TemporaryFolder::TemporaryFolder() {
    std::string name = std::filesystem::temp_directory_path() / "vuvidir-XXXXXX";
    if (!mkdtemp(name.data())) fatal(errnoError(errno, name).text);
    path_ = name;
}

TemporaryFolder::~TemporaryFolder() {
    std::error_code ignored;
    remove_all(path_, ignored);
}
