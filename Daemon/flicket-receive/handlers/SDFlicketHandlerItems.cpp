// The received items' way into Downloads, and from there one after the other.

#include <fcntl.h>

#include <algorithm>
#include <map>

#include "Daemon/flicket-receive/TransferFolders.h"
#include "Daemon/flicket-receive/UnfinishedTransfer.h"
#include "Daemon/flicket-receive/handlers/SDFlicketHandler.h"
#include "Daemon/status/FileHelpers.h"
#include "platform/apps/MoveItem.h"
#include "platform/settings/UserFolders.h"
#include "platform/urls/Urls.h"
#include "vuvidir/Logs.h"

namespace {

// Both fields can be filled at once: an item that fails does not undo the moves of the others.
struct SavedItems {
    std::map<std::string, Path> places;  // by the URL that an item had
    Error obstacle;                      // may pass: a volume is away or full
};

// A program that may write in the transfer's folder could have put a link on the way to an item.
bool isReachedThroughLink(const Path& item, const Path& folder) {
    // Climbs from the item's parent up to the folder itself and leaves the item unchecked. For
    // /t/a/b in /t it looks at /t/a, then at /t, and stops at / because that no longer begins with
    // /t.
    const Path above = item.parent_path();
    if (!above.native().starts_with(folder.native())) return false;
    std::error_code absent;
    return is_symlink(above, absent) || isReachedThroughLink(above, folder);
}

Result<Path> moveIntoDownloads(const Path& item, const std::optional<Path>& folder) {
    // Has to come before the move, which would otherwise follow the link to a file outside the
    // folder.
    if (folder && isReachedThroughLink(item, *folder)) return posixError(posix::linkLoop);
    return moveUnderFreeName(item, TRY(usableDownloadsFolder()));
}

SavedItems moveAllIntoDownloads(const std::vector<std::string>& urls, const std::optional<Path>& folder) {
    // Both ends are tried before any item is touched. Were the transfer's folder away, each item
    // would fail with noSuchFile, which counts as final below, and a passing trouble would lose
    // the transfer.
    SavedItems saved{.obstacle = usableDownloadsFolder().error()};
    if (!saved.obstacle && folder) saved.obstacle = openFile(*folder, O_PATH | O_DIRECTORY).error();
    if (saved.obstacle) return saved;
    for (const std::string& url : urls) {
        const auto moved = moveIntoDownloads(pathOfFileURL(url).value_or(Path()), folder);
        if (moved) {
            saved.places[url] = *moved;
            if (folder) noteSavedFile(*folder, *moved);
            continue;
        }
        flicket_log.error("Failed to move %@ into Downloads: %@", url, moved.error());
        // Final errors leave the obstacle unset, so the transfer fails instead of waiting for a
        // retry that cannot help. The loop goes on either way, and the last passing error is the
        // one kept.
        const bool isFinal = moved.error().is(posix::domain, posix::linkLoop) ||
                             moved.error().is(posix::domain, posix::noSuchFile);  // somebody has taken it
        if (!isFinal) saved.obstacle = moved.error();
    }
    return saved;
}

}  // namespace

void SDFlicketHandler::saveInDownloads(Task saved) {
    // Links have no file to move, and items saved by an earlier try are left out, so this can be
    // called again after a postponement.
    const auto isUnsaved = [](const SFFlicketReceivedItem& item) { return isFileURL(item.url) && !item.isSaved; };
    std::vector<std::string> urls;
    for (const SFFlicketReceivedItem& item : transfer->receivedItems)
        if (isUnsaved(item)) urls.push_back(item.url);
    if (urls.empty()) return saved();

    const auto notePlaces = [this, isUnsaved, saved = std::move(saved)](const SavedItems& moved) {
        // Places are written back before the obstacle is looked at. Items that did move are then
        // marked as saved, and the next try takes only the rest.
        for (SFFlicketReceivedItem& item : transfer->receivedItems) {
            const auto place = moved.places.find(item.url);
            if (place == moved.places.end()) continue;
            item.url = fileURLForPath(place->second);
            item.isSaved = true;
        }
        if (moved.obstacle) return postpone(moved.obstacle);
        // Without an obstacle, an item still unsaved has failed for good.
        std::ranges::any_of(transfer->receivedItems, isUnsaved) ? complete({.success = false}) : saved();
    };
    // The work gets its own copies of the URLs and the folder and does not touch the record. Only
    // notePlaces changes that.
    inOrder([urls, folder = transferURLForTransfer(*transfer)] { return moveAllIntoDownloads(urls, folder); },
            notePlaces);
}

void SDFlicketHandler::forEachItem(ItemStep step, Succeeded done) {
    // An empty transfer starts with false, so done reports failure although no step has failed.
    stepFrom(0, !transfer->receivedItems.empty(), std::move(step), std::move(done));
}

void SDFlicketHandler::stepFrom(std::size_t index, bool allSucceeded, ItemStep step, Succeeded done) {
    if (index >= transfer->receivedItems.size()) return done(allSucceeded);
    step(transfer->receivedItems[index].url, [=, this](bool succeeded) {
        // The list is checked again because it may have become shorter while the step ran. A
        // failure does not end the walk: true, false, true runs all three steps and then calls
        // done(false).
        if (index < transfer->receivedItems.size()) noteOutcome(transfer->receivedItems[index], succeeded);
        stepFrom(index + 1, allSucceeded && succeeded, step, done);
    });
}

void SDFlicketHandler::removeItemAtURLToFreeUpSpace(std::string_view url) const {
    const auto path = pathOfFileURL(url), folder = transferURLForTransfer(*transfer);
    // Normalizing turns /t/../x into /x, and the separator added to the folder keeps /t2/a from
    // passing as part of /t. Whatever lies outside the transfer's folder stays.
    if (!path || !folder || !path->lexically_normal().native().starts_with((*folder / "").native())) return;
    if (!removeObjectAtURL(*path)) flicket_log.error("failed to remove item at %@", url);
}
