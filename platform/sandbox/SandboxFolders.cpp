/*
 * Opens, creates and removes files by path, but only below the given folders. openParent() finds
 * the folder that the path begins with and walks down from it name by name, each step relative to
 * the descriptor of the one before. The last name is then opened or removed relative to the
 * parent's descriptor, so the path is not resolved a second time. An open file keeps the size it
 * had at opening, which bounds later reads.
 */
#include "platform/sandbox/SandboxFolders.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>

#include "platform/sandbox/Beneath.h"

namespace {

constexpr std::size_t readPieceSize = 256 << 10;

Error outsideSandbox() { return posixError(posix::accessDenied, "the path is outside the sandbox"); }

// One name in a folder.
Result<Descriptor> openStep(const Descriptor& folder, const Path& name, int flags) {
    Result<Descriptor> opened = openBeneath(folder, name, flags);
    const Error& error = opened.error();
    // The kernel's answers to a step out of the folder and to a symbolic link.
    if (error.is(posix::domain, posix::crossDevice) || error.is(posix::domain, posix::linkLoop))
        return outsideSandbox();
    return opened;
}

Result<void> makeStep(const Descriptor& folder, const Path& name) {
    // Something other than a folder may have the name too; openParent() then fails when it opens
    // it with O_DIRECTORY.
    const bool isThere = !mkdirat(folder.get(), name.c_str(), ownerOnlyFolder) || errno == EEXIST;
    return isThere ? Error() : errnoError(errno, name.native());
}

}  // namespace

Result<Bytes> OpenFile::read(std::uint64_t from, std::size_t sizeMax) const {
    // With a size of 100, reading 50 from 80 gives 20 bytes. From 150 the inner minimum makes it
    // 100 - 100, so nothing is read where the difference would otherwise wrap.
    Bytes data(std::min<std::uint64_t>(sizeMax, size - std::min(from, size)));
    std::size_t filled = 0;
    while (filled < data.size()) {
        const ssize_t got =
            TEMP_FAILURE_RETRY(pread(descriptor.get(), &data[filled], data.size() - filled, from + filled));
        if (got < 0) return errnoError(errno, path.native());
        // The file is shorter than at opening; the caller gets what there is.
        if (got == 0) break;
        filled += got;
    }
    data.resize(filled);
    return data;
}

Result<Bytes> OpenFile::readAll(std::size_t sizeMax) const {
    if (size > sizeMax) return posixError(posix::fileTooLarge);
    return read(0, sizeMax);
}

Result<void> OpenFile::readInPieces(std::uint64_t count, const std::function<Result<void>(Bytes&)>& take) const {
    for (std::uint64_t done = 0; done < count;) {
        Bytes piece = TRY(read(done, std::min<std::uint64_t>(readPieceSize, count - done)));
        // Also reached when the count exceeds the size. Without it the loop would not end, as no
        // progress is made.
        if (piece.empty()) return posixError(posix::inputOutput, "the file has become shorter");
        // Counted before the call, since take() may change the piece.
        done += piece.size();
        TRY(take(piece));
    }
    return {};
}

Result<Descriptor> SandboxFolders::openParent(const Path& path, Missing missing) const {
    // c_str() would end at the zero, and the kernel would see a shorter path than the one checked
    // here.
    if (path.native().find('\0') != std::string::npos) return outsideSandbox();
    const Path parent = path.parent_path();
    for (const Path& folder : folders_) {
        std::error_code ignored;
        // A path may begin with the folder as given or with its resolved form. If resolving fails,
        // the root is empty and passed over.
        for (const Path& root : {folder, weakly_canonical(folder, ignored)}) {
            // Compares whole names: /a/b is a beginning of /a/b/c, but not of /a/bc.
            const auto [unmatched, below] = std::mismatch(root.begin(), root.end(), parent.begin(), parent.end());
            if (root.empty() || unmatched != root.end()) continue;
            // /a/b/../c begins with /a/b and yet leads out of it.
            if (std::find(below, parent.end(), "..") != parent.end()) return outsideSandbox();

            if (missing == Missing::make) TRY(makeFolders(folder));
            Descriptor reached = TRY(openFile(folder, O_RDONLY | O_DIRECTORY));
            for (auto name = below; name != parent.end(); ++name) {
                if (missing == Missing::make) TRY(makeStep(reached, *name));
                reached = TRY(openStep(reached, *name, O_RDONLY | O_DIRECTORY));
            }
            return reached;
        }
    }
    return outsideSandbox();
}

Result<OpenFile> SandboxFolders::open(const Path& path) const {
    const Descriptor parent = TRY(openParent(path, Missing::fail));
    // O_NONBLOCK keeps the call from waiting for a writer when the name is a pipe, which is
    // refused below.
    Descriptor file = TRY(openStep(parent, path.filename(), O_RDONLY | O_NONBLOCK | O_NOCTTY));
    struct stat status;
    // Asks the descriptor and not the path, so the answer is about the very file that was opened.
    if (fstat(file.get(), &status)) return errnoError(errno, path.native());
    if (!S_ISREG(status.st_mode)) return posixError(posix::invalidArgument, "it is no regular file");
    return OpenFile{path, std::move(file), static_cast<std::uint64_t>(status.st_size)};
}

Result<NewFile> SandboxFolders::create(const Path& path) const {
    return NewFile::create(TRY(openParent(path, Missing::make)), path);
}

Result<void> SandboxFolders::remove(const Path& path) const {
    const Descriptor parent = TRY(openParent(path, Missing::fail));
    // Without flags this removes no folder, and of a symbolic link only the link itself.
    return unlinkat(parent.get(), path.filename().c_str(), 0) ? errnoError(errno, path.native()) : Error();
}
