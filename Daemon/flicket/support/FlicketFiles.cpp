/*
 * Makes and marks places on disk for items that are on their way. Temporary folders lie two levels
 * deep under random names, names are held by empty placeholders, and an extended attribute tells
 * such a placeholder from a finished item. Failures come back as an error or an empty optional,
 * except that a placeholder without its mark still counts as created.
 */
#include "Daemon/flicket/support/FlicketFiles.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/xattr.h>

#include "Daemon/flicket/support/FlicketProtocol.h"
#include "Daemon/status/FileHelpers.h"
#include "platform/filetypes/FileNames.h"
#include "platform/queues/Device.h"
#include "platform/settings/UserFolders.h"
#include "vuvidir/Logs.h"

namespace {

constexpr char incompleteAttribute[] = "user.com.velmar.Flicket.incomplete";
// Folders get it too; without the execute bit an ordinary process can create nothing inside one.
constexpr unsigned placeholderMode = 0600;

}  // namespace

bool isPlainName(std::string_view name) {
    return !name.empty() && name != "." && name != ".." && name.find('/') == name.npos && name.find('\0') == name.npos;
}

std::optional<Path> persistedTransfersBaseURL() {
    const auto downloads = copyDownloadsURL();
    if (!downloads) return {};
    Path folder = *downloads / transfersFolderName;
    // What was received can bring a link of that name, and each start deletes what it finds here.
    std::error_code ignored;
    // remove takes away the link itself, not its target. If the link stays, there is no base
    // folder at all.
    if (is_symlink(folder, ignored) && !std::filesystem::remove(folder, ignored)) return {};
    return folder;
}

Result<Path> SDUniqueTemporaryFolder(const Path& destination) {
    Random& random = Device::current().random;
    const Path parent = destination / (std::string(kUniqueTemporaryFolderPrefix) + random.uuid().text());
    const Path folder = parent / random.uuid().text();
    if (mkdir(parent.c_str(), ownerOnlyFolder) == 0 && mkdir(folder.c_str(), ownerOnlyFolder) == 0) return folder;
    // errno is read before rmdir can change it. The rmdir clears the parent when only the inner
    // mkdir failed.
    const Error error = errnoError(errno, destination.native());
    rmdir(parent.c_str());
    return error;
}

std::string SDGenerateUniqueFileName(std::string_view name) { return nextFileName(name); }

Result<void> createPlaceholder(const Path& path, PlaceholderKind kind) {
    if (kind == PlaceholderKind::file)
        TRY(openFile(path, O_WRONLY | O_CREAT | O_EXCL, placeholderMode));
    else if (mkdir(path.c_str(), placeholderMode))
        return errnoError(errno, path.native());
    setFileIncomplete(path);
    return {};
}

void setFileIncomplete(const Path& path) {
    if (lsetxattr(path.c_str(), incompleteAttribute, "1", 1, 0))
        flicket_log.error("setFileIncomplete::setxattr %@", errnoError(errno));
}

// A size of 0 asks only whether the attribute exists. A missing item, or a file system without
// attributes, gives false.
bool isFileIncomplete(const Path& path) { return lgetxattr(path.c_str(), incompleteAttribute, nullptr, 0) >= 0; }

std::optional<Path> flicketCacheFolder() {
    const auto caches = cachedDataURL();
    if (!caches) return {};
    const Path folder = *caches / "com.velmar.Flicket";
    const auto made = makeFolders(folder);
    if (made) return folder;
    flicket_log.error("copyFlicketCacheFolder::mkdir failed (%d)", made.error().code);
    return {};
}
