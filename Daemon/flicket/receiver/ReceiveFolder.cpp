#include "Daemon/flicket/receiver/ReceiveFolder.h"

#include <fcntl.h>

#include <cstdio>

#include "Daemon/flicket/support/FlicketFiles.h"
#include "Daemon/status/FileHelpers.h"
#include "vuvidir/Logs.h"

namespace {

Result<Path> makeFolderOfSession(const std::string& sessionID) {
    // A client can set the identifier, and it becomes the name of a folder that is deleted again.
    if (!Uuid::parse(sessionID)) return posixError(posix::invalidArgument);
    const auto downloads = copyDownloadsURL();
    if (!downloads) return posixError(posix::noSuchFile);
    const Path folder = *downloads / "com.velmar.Flicket" / sessionID / "Files";
    TRY(makeFolders(folder));
    return folder;
}

}  // namespace

std::optional<Path> makeDestinationDirectory(const std::string& sessionID) {
    const Result<Path> folder = makeFolderOfSession(sessionID);
    if (folder) return *folder;
    flicket_log.error("makeDestinationDirectory::createDirectoryAtURL failed %@", folder.error());
    return {};
}

void removeDestinationDirectory(const Path& folder) {
    const Error error = removeObjectAtURL(folder.parent_path()).error();
    if (error && !error.is(posix::domain, posix::noSuchFile))
        flicket_log.error("Failed to remove the receive folder %@: %@", folder, error);
}

Path moveToFreeName(const Path& item, const Path& folder) {
    for (std::string name = item.filename();; name = SDGenerateUniqueFileName(name)) {
        const Path target = folder / name;
        if (renameat2(AT_FDCWD, item.c_str(), AT_FDCWD, target.c_str(), RENAME_NOREPLACE) == 0) return target;
        if (errno == EEXIST) continue;
        flicket_log.error("Failed to move %@ to the chosen folder: %@", item, errnoError(errno));
        return item;
    }
}
