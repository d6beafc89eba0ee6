/*
 * Wraps file system calls so that a failure comes back as an Error, mostly with the path in its
 * text. Descriptors are held by objects that close them on the way out. replaceFile leaves the
 * writing beside and the renaming to NewFile, which drops the unfinished file if a step before the
 * renaming fails.
 */
#include "platform/values/Files.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstdlib>

#include "platform/values/NewFile.h"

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
        // Checked after each block, so at most one block too much is held; exactly sizeMax bytes
        // still pass.
        if (data.size() > sizeMax) return errnoError(EFBIG, path.native());
    }
}

Error damagedFile(const Path& path) {
    return posixError(posix::illegalSequence,
                      path.native() + " is damaged; put a copy of it in its place, or remove it to start afresh");
}

bool isDamage(const Error& error) { return error.is(posix::domain, posix::illegalSequence); }

Result<void> writeAll(int descriptor, ByteView data) {
    while (!data.empty()) {
        const ssize_t size = TEMP_FAILURE_RETRY(::write(descriptor, data.data(), data.size()));
        if (size < 0) return errnoError(errno);
        // write may take only a part: of 10 bytes with 4 written, the last 6 go next.
        data = data.subspan(size);
    }
    return {};
}

Result<void> replaceFile(const Path& path, ByteView data, unsigned mode) {
    NewFile file = TRY(NewFile::create(path, mode));
    TRY(file.write(data));
    return file.putInPlace();
}

Result<void> syncFolder(const Path& folder) {
    const Descriptor opened = TRY(openFile(folder, O_RDONLY | O_DIRECTORY));
    return fsync(opened.get()) ? errnoError(errno, folder.native()) : Error();
}

Result<void> makeFolders(const Path& folder, unsigned mode) {
    std::error_code ignored;
    // Ends the recursion: "a/b" asks for "a", which asks for the empty path.
    if (folder.empty() || is_directory(folder, ignored)) return {};
    TRY(makeFolders(folder.parent_path(), mode));
    if (mkdir(folder.c_str(), mode) == 0) return {};
    // Kept, as the check below may change errno. Another process may have made the folder since
    // the first check, and that counts as success.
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
    // mkdtemp writes the chosen characters over the six X in the string's own buffer.
    if (!mkdtemp(name.data())) fatal(errnoError(errno, name).text);
    path_ = name;
}

TemporaryFolder::~TemporaryFolder() {
    std::error_code ignored;
    remove_all(path_, ignored);
}
