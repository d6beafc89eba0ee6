#include "Daemon/flicket/receiver/ReceiveFolder.h"

#include <fcntl.h>
#include <sys/file.h>

#include <algorithm>
#include <map>
#include <mutex>

#include "Daemon/flicket/support/FlicketFiles.h"
#include "Daemon/status/FileHelpers.h"
#include "platform/apps/MoveItem.h"
#include "platform/queues/Program.h"
#include "platform/urls/Urls.h"
#include "vuvidir/Logs.h"

namespace {

struct HeldFolders {
    std::mutex mutex;
    std::map<Path, Descriptor> locks;
};

struct FoldersQueue {
    const std::shared_ptr<Queue> queue = Program::current().makeQueue("com.velmar.flicket.folders-queue");
};

// Beside the folder, where no sender can put anything.
Path markOf(const Path& folder) { return folder.parent_path() / "Accepted"; }

void holdUnderNewName(const Path& transferFolder, const Path& newName) {
    const auto held = Program::current().shared<HeldFolders>();
    const std::lock_guard guard(held->mutex);
    if (auto lock = held->locks.extract(transferFolder))
        held->locks.insert_or_assign(newName, std::move(lock.mapped()));
}

}  // namespace

void withReceiveFolders(Task work) {
    Program& program = Program::current();
    program.shared<FoldersQueue>()->queue->async(
        [&engine = program.engine, work = std::move(work)] { engine.blocking(work); });
}

std::optional<Path> makeDestinationDirectory(const std::string& sessionID) {
    // A client can set the identifier, and it becomes the name of a folder that is deleted again.
    const Result<Path> folder =
        Uuid::parse(sessionID) ? makeReceiveFolder(sessionID) : posixError(posix::invalidArgument);
    if (folder) return *folder;
    flicket_log.error("makeDestinationDirectory::createDirectoryAtURL failed %@", folder.error());
    return {};
}

void removeDestinationDirectory(const Path& folder) {
    const Error error = removeTransferFolder(folder.parent_path()).error();
    if (error && !error.is(posix::domain, posix::noSuchFile))
        flicket_log.error("Failed to remove the receive folder %@: %@", folder, error);
    removeBaseIfEmpty(folder.parent_path().parent_path());
}

// Locked before anything lies in it, so that no clean-up can fall between the two.
Result<Path> makeReceiveFolder(const std::string& identifier) {
    const auto base = persistedTransfersBaseURL();
    if (!base) return posixError(posix::noSuchFile);
    const Path transferFolder = *base / identifier;
    if (heldTransferFolder(identifier) != transferFolder) {
        TRY(makeFolders(transferFolder));
        holdTransferFolder(transferFolder, TRY(lockTransferFolder(transferFolder)));
    }
    TRY(makeFolders(transferFolder / kReceiveFolderName));
    return transferFolder / kReceiveFolderName;
}

void holdTransferFolder(const Path& transferFolder, Descriptor lock) {
    const auto held = Program::current().shared<HeldFolders>();
    const std::lock_guard guard(held->mutex);
    held->locks.insert_or_assign(transferFolder, std::move(lock));
}

std::optional<Path> heldTransferFolder(std::string_view identifier) {
    const auto held = Program::current().shared<HeldFolders>();
    const std::lock_guard guard(held->mutex);
    const auto hasIdentifier = [&](const auto& lock) { return lock.first.filename() == identifier; };
    const auto found = std::ranges::find_if(held->locks, hasIdentifier);
    return found == held->locks.end() ? std::nullopt : std::optional(found->first);
}

Result<void> removeTransferFolder(const Path& transferFolder) {
    const Result<void> removed = removeObjectAtURL(transferFolder);
    const auto held = Program::current().shared<HeldFolders>();
    const std::lock_guard guard(held->mutex);
    held->locks.erase(transferFolder);
    return removed;
}

void discardTransferFolder(const Path& transferFolder, Task endWriting) {
    // Whatever becomes of the rest, none of it is moved to Downloads at the next start.
    markAsDone(transferFolder / kReceiveFolderName);
    const Path discarded = transferFolder.native() + ".discarded";
    const bool isRenamed = rename(transferFolder.c_str(), discarded.c_str()) == 0;
    if (!isRenamed && errno == ENOENT && !endWriting) return;
    if (isRenamed) holdUnderNewName(transferFolder, discarded);  // the old name may have a new transfer at once
    const Path doomed = isRenamed ? discarded : transferFolder;

    Program& program = Program::current();
    program.background([&program, doomed, endWriting = std::move(endWriting)]() mutable {
        program.engine.blocking([&] {
            if (endWriting) endWriting();
            const Error error = removeTransferFolder(doomed).error();
            if (error && !error.is(posix::domain, posix::noSuchFile))
                flicket_log.error("Failed to remove the receive folder %@: %@", doomed, error);
        });
        // The task owns the archive reader, which lives there.
        program.mainQueue->async([doomed, endWriting = std::move(endWriting)] {
            withReceiveFolders([base = doomed.parent_path()] { removeBaseIfEmpty(base); });
        });
    });
}

Result<Descriptor> lockTransferFolder(const Path& transferFolder) {
    Descriptor folder = TRY(openFile(transferFolder, O_RDONLY | O_DIRECTORY | O_NOFOLLOW));
    // Where the file system has no locks, everything is as if nobody held any.
    if (flock(folder.get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK)
        return errnoError(errno, transferFolder.native());
    return folder;
}

void removeBaseIfEmpty(const Path& base) { rmdir(base.c_str()); }

Result<void> markAcceptedAndWhole(const Path& folder) {
    TRY(openFile(markOf(folder), O_WRONLY | O_CREAT));
    return syncFolder(folder.parent_path());
}

// What cannot be told is kept.
bool isAcceptedAndWhole(const Path& folder) { return access(markOf(folder).c_str(), F_OK) == 0 || errno != ENOENT; }

void markAsDone(const Path& folder) { unlink(markOf(folder).c_str()); }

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
