#include "Daemon/status/FileHelpers.h"

#include <unistd.h>

#include <algorithm>

#include "Daemon/status/PercentEscapes.h"
#include "platform/kondu/Peer.h"
#include "platform/queues/Device.h"
#include "platform/settings/UserFolders.h"
#include "vuvidir/Logs.h"

namespace fs = std::filesystem;

namespace {

constexpr int removalPassesMax = 100;

// Without "." and "..", and without a slash at the end.
Path plain(const Path& path) {
    const Path normal = path.lexically_normal();
    return normal.has_filename() ? normal : normal.parent_path();
}

std::optional<Path> madeFolder(Path folder, std::string_view failureFormat) {
    const auto made = makeFolders(folder);
    if (made) return folder;
    daemon_log.error(failureFormat, made.error());
    return {};
}

}  // namespace

bool isReadable(const Path& file, const kondu::Peer& client) {
    return access(file.c_str(), R_OK) == 0 && !client.isDenied("file-read-data");
}

bool isDirectory(const Path& path) {
    std::error_code problem;
    return fs::is_directory(fs::symlink_status(plain(path), problem));
}

std::optional<Path> copyCommonParent(std::span<const Path> files) {
    if (files.empty()) return {};
    Path common = plain(files.front()).parent_path();
    for (const Path& file : files) {
        const Path parent = plain(file).parent_path();
        const auto sharedEnd = std::mismatch(common.begin(), common.end(), parent.begin(), parent.end()).first;
        Path narrowed;
        for (auto component = common.begin(); component != sharedEnd; ++component) narrowed /= *component;
        common = narrowed;
    }
    return common;
}

std::string createRelativePath(const Path& file, const Path& base) {
    const Path relative = plain(file).lexically_relative(plain(base));
    const bool liesInside = !relative.empty() && relative != "." && *relative.begin() != "..";
    return "./" + (liesInside ? relative : plain(file).filename()).native();
}

std::optional<std::string> createPosixPathFromURL(std::string_view fileURL) {
    if (fileURL.starts_with('/') && fileURL.find('\0') == fileURL.npos) return plain(fileURL);
    if (const auto path = pathOfFileURL(fileURL)) return plain(*path);
    return {};
}

std::optional<std::string> copyLocalizedFileName(const Path& file) {
    if (std::error_code problem; fs::exists(fs::symlink_status(file, problem))) return plain(file).filename();
    daemon_log.error("No name for %@: there is no such file", file);
    return {};
}

std::optional<std::string> SDVolumeNameForMountPoint(const Path& mountPoint) {
    if (mountPoint.is_absolute()) return mountPoint.has_filename() ? mountPoint.filename() : mountPoint;
    daemon_log.error("_SDVolumeNameForMountPoint::URLVolumeNameKey %@", posixError(posix::invalidArgument));
    return {};
}

std::optional<Path> copyDownloadsURL() {
    const Result<Path> folder = usableDownloadsFolder();
    if (folder) return *folder;
    daemon_log.error("Downloads folder: %@", folder.error());
    return {};
}

std::optional<Path> cachedDataURL() {
    return madeFolder(Device::current().libraryFolder() / "Caches", "Caches folder: %@");
}

std::optional<Path> copyUserFolder(UserFolder kind) {
    if (kind == UserFolder::cache) return cachedDataURL();
    return madeFolder(Device::current().runFolder() / "tmp", "copyUserFolder failed with error %@");
}

Path SDSharingLibraryFolderPath() {
    const Path folder = Device::current().libraryFolder() / "Vuvidir";
    return madeFolder(folder, "Failed to create Vuvidir folder: %@").value_or(folder);
}

// Somebody else may remove a part of it meanwhile. What he has taken first ends a pass, though there is more.
Result<void> removeObjectAtURL(const Path& path) {
    std::error_code problem;
    auto removed = fs::remove_all(plain(path), problem);
    for (int pass = 1; problem.value() == ENOENT && pass < removalPassesMax; ++pass)
        removed = fs::remove_all(plain(path), problem);
    if (problem || removed == 0) return errnoError(problem ? problem.value() : ENOENT, path.native());
    return {};
}

Result<void> moveObjectAtURL(const Path& from, const Path& to) {
    if (rename(from.c_str(), to.c_str()) == 0) return {};
    // Callers know the clash of a file and a folder by one code, whichever of the two is in the way.
    return errnoError(errno == EISDIR ? ENOTDIR : errno, to.native());
}

void SDCleanupUniqueTemporaryFolder(const Path& item) {
    (void)removeObjectAtURL(item);
    rmdir(plain(item).parent_path().c_str());
}
