/*
 * Looks after the folders of accepted transfers, from the stored acceptance to the move into
 * Downloads or the deletion. keepAcceptance writes the record from which loadAllPersistedTransfers
 * rebuilds a transfer in a later run, and cleanUpTransfer ends it. Whether the items folder is
 * marked as accepted and whole decides, in loading and in cleaning up, if files are worth keeping.
 * Both ways lead to finishMove, which deletes a transfer's folder only after its items have left
 * it.
 */
#include "Daemon/flicket-receive/TransferFolders.h"

#include <algorithm>
#include <map>

#include "Daemon/flicket-receive/UnfinishedTransfer.h"
#include "Daemon/flicket/receiver/ReceiveFolder.h"
#include "Daemon/flicket/support/FlicketFiles.h"
#include "Daemon/status/FileHelpers.h"
#include "vuvidir/Logs.h"

namespace fs = std::filesystem;

namespace {

// Something that is already gone counts as removed. Any other failure is only logged, and the
// caller carries on.
void cleanUpURL(const Path& path, Result<void> (*remove)(const Path&) = removeObjectAtURL) {
    flicket_log.info("Cleaning up path %@", path);
    const Error error = remove(path).error();
    if (error && !error.is(posix::domain, posix::noSuchFile))
        flicket_log.error("%{public}@: error cleaning up transfer folder at %@: %@", "cleanUpURL:", path, error);
}

void cleanUpItemsInCustomDestination(const SFFlicketTransfer& transfer) {
    const auto destination = createPosixPathFromURL(transfer.customDestinationURL.value_or(""));
    if (!destination || transfer.transferState == SFFlicketTransferState::completed) return;
    for (const SFFlicketReceivedItem& item : transfer.receivedItems) {
        const auto path = item.isSaved ? std::nullopt : createPosixPathFromURL(item.url);
        if (path && *path != *destination && Path(*path).parent_path() == *destination) cleanUpURL(*path);
    }
}

// The transfer's folder goes only once it is empty. It lies inside Downloads, so each move is a rename.
Result<std::vector<std::string>> finishMove(const Path& transferFolder) {
    const Path items = transferFolder / kReceiveFolderName;
    if (!isDirectory(items)) {  // gone, or a link that a client has put there
        cleanUpURL(transferFolder, removeTransferFolder);
        return std::vector<std::string>();
    }
    Array urls;
    std::error_code problem;
    // All URLs are gathered before anything moves, so the directory does not change under the
    // iterator. An error ends the loop early; what was not listed then keeps rmdir from
    // succeeding.
    for (fs::directory_iterator entry(items, problem); entry != fs::directory_iterator(); entry.increment(problem))
        urls.push_back(fileURLForPath(entry->path()));
    // From Downloads/com.velmar.Flicket/one, two steps up lead to Downloads.
    const Array moved = moveReceivedItems(std::move(urls), transferFolder.parent_path().parent_path());
    // rmdir refuses a folder that still has entries, so an item that could not be moved is never
    // deleted with the rest. ENOENT is fine, since the folder is gone anyway.
    if (rmdir(items.c_str()) != 0 && errno != ENOENT) {
        const Error error = errnoError(errno);
        flicket_log.error("Keeping the received items in %@: %@", items, error);
        return error;
    }
    cleanUpURL(transferFolder, removeTransferFolder);
    return textsIn(moved);
}

// Replaces the items that were moved by their new places: Files/a.ics no longer exists and is
// dropped, and Downloads/a.ics is added as saved. Links stay. When the move fails the record is
// left untouched, and when nothing was moved its state stays as it was.
void saveItems(SFFlicketTransfer& transfer, const Path& folder) {
    const auto saved = finishMove(folder);
    if (!saved) return;
    std::erase_if(transfer.receivedItems, [](const SFFlicketReceivedItem& item) {
        std::error_code ignored;
        return isFileURL(item.url) && !exists(pathOfFileURL(item.url).value_or(Path()), ignored);
    });
    for (const std::string& url : *saved) transfer.receivedItems.push_back({.url = url, .isSaved = true});
    if (!saved->empty()) transfer.transferState = SFFlicketTransferState::completed;
}

}  // namespace

// A folder held by this process comes first. Otherwise the identifier becomes part of a path, so
// one that is not a plain name gives no folder, and neither does a Downloads that is away.
std::optional<Path> transferURLForTransfer(const SFFlicketTransfer& transfer) {
    if (auto held = heldTransferFolder(transfer.identifier)) return held;
    const auto base = persistedTransfersBaseURL();
    if (!base || !isPlainName(transfer.identifier)) return {};
    return *base / transfer.identifier;
}

Result<void> keepAcceptance(const SFFlicketTransfer& transfer) {
    const auto folder = transferURLForTransfer(transfer);
    if (!folder) return posixError(posix::noSuchFile);
    // Writing again would also renew the record's modification time, by which
    // loadAllPersistedTransfers orders the transfers.
    if (isAcceptedAndWhole(*folder / kReceiveFolderName)) return {};  // it is stored
    return storeAcceptedTransfer(*folder, transfer);
}

Result<std::vector<std::shared_ptr<SFFlicketTransfer>>> loadAllPersistedTransfers() {
    flicket_log.info("Loading all persisted transfers");
    const auto base = persistedTransfersBaseURL();
    if (!base) return posixError(posix::noSuchFile);

    // A multimap, since two transfers with the same time must both be kept.
    std::multimap<fs::file_time_type, Path> folders;
    std::error_code problem;
    for (fs::directory_iterator entry(*base, problem); entry != fs::directory_iterator(); entry.increment(problem))
        folders.emplace(timeOfAcceptance(entry->path()), entry->path());

    std::vector<std::shared_ptr<SFFlicketTransfer>> unfinished;
    for (const auto& [time, path] : folders) {
        const std::string name = path.filename();
        if (name.starts_with('.') || heldTransferFolder(name)) continue;  // not every file system has locks
        // Taken before the contents are judged, so that a folder in use elsewhere is not cleared
        // away. The lock lasts for this round of the loop unless holdTransferFolder takes it over.
        auto lock = lockTransferFolder(path);
        if (!lock) continue;
        if (!isAcceptedAndWhole(path / kReceiveFolderName)) {
            flicket_log.error("%{public}@ receive data at %@ is not valid", "loadAllPersistedTransfers", path);
            cleanUpURL(path);
            continue;
        }
        // Three outcomes: a readable transfer is held and answered; POSIX 2 means that no record
        // or no item is left, so whatever lies there is moved out; after any other error, such as
        // POSIX 16 for another device, the folder stays.
        if (auto transfer = readUnfinishedTransfer(path)) {
            holdTransferFolder(path, *std::move(lock));
            unfinished.push_back(*std::move(transfer));
        } else if (transfer.error().is(posix::domain, posix::noSuchFile)) {
            flicket_log.notice("Finishing the move of %@", path);
            std::ignore = finishMove(path);
        } else {
            flicket_log.error("Leaving %@ as it is: %@", path, transfer.error());
        }
    }
    removeBaseIfEmpty(*base);
    return unfinished;
}

void markTransferAsDone(const SFFlicketTransfer& transfer) {
    if (const auto folder = transferURLForTransfer(transfer)) markAsDone(*folder / kReceiveFolderName);
}

void cleanUpTransfer(SFFlicketTransfer& transfer) {
    flicket_log.notice("Cleaning up transfer %@", transfer);
    const auto folder = transferURLForTransfer(transfer);
    const bool wasTaken = transfer.transferState == SFFlicketTransferState::completed ||
                          transfer.transferState == SFFlicketTransferState::completedAndKept;
    // A failed transfer whose files arrived whole still gives them to the user. If a handler took
    // them, or they are incomplete, the folder is discarded instead.
    if (folder && !wasTaken && isAcceptedAndWhole(*folder / kReceiveFolderName)) {
        saveItems(transfer, *folder);
    } else {
        cleanUpItemsInCustomDestination(transfer);
        if (folder) discardTransferFolder(*folder);
    }
    if (folder) withReceiveFolders([base = folder->parent_path()] { removeBaseIfEmpty(base); });
}
