#include "Daemon/flicket/receiver/ReceiveFolder.h"

#include <fcntl.h>

#include "Daemon/flicket/support/FlicketFiles.h"
#include "Daemon/status/FileHelpers.h"
#include "platform/apps/MoveItem.h"
#include "platform/urls/Urls.h"
#include "vuvidir/Logs.h"

namespace {

Result<Path> makeFolderOfSession(const std::string& sessionID) {
    // A client can set the identifier, and it becomes the name of a folder that is deleted again.
    if (!Uuid::parse(sessionID)) return posixError(posix::invalidArgument);
    const auto base = persistedTransfersBaseURL();
    if (!base) return posixError(posix::noSuchFile);
    const Path folder = *base / sessionID / kReceiveFolderName;
    TRY(makeFolders(folder));
    return folder;
}

// Beside the folder, where no sender can put anything.
Path markOf(const Path& folder) { return folder.parent_path() / "Accepted"; }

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
    removeTransfersFolderIfEmpty(folder.parent_path().parent_path());
}

void removeTransfersFolderIfEmpty(const Path& base) { rmdir(base.c_str()); }

Result<void> markAcceptedAndWhole(const Path& folder) { return openFile(markOf(folder), O_WRONLY | O_CREAT).error(); }

bool isAcceptedAndWhole(const Path& folder) { return access(markOf(folder).c_str(), F_OK) == 0; }

Array moveReceivedItems(Array urls, const Path& folder) {
    for (Value& url : urls) {
        const Result<Path> moved = moveUnderFreeName(*pathOfFileURL(*url.as<std::string>()), folder);
        if (moved)
            url = fileURLForPath(*moved);
        else
            flicket_log.error("Failed to move an item to the chosen folder: %@", moved.error());
    }
    return urls;
}
