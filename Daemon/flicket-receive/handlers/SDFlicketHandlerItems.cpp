// What a handler knows of the files, and their way into Downloads.

#include <algorithm>
#include <set>

#include "Daemon/flicket-receive/TransferFolders.h"
#include "Daemon/flicket-receive/handlers/SDFlicketHandler.h"
#include "Daemon/status/FileHelpers.h"
#include "platform/apps/MoveItem.h"
#include "platform/settings/UserFolders.h"
#include "platform/urls/Urls.h"
#include "vuvidir/Logs.h"
#include "vuvidir/OperationKeys.h"

namespace {

using SavedPlaces = std::map<std::string, Path>;  // by the URL that an item had

// A program that may write in the transfer's folder could have put a link on the way to an item.
bool isReachedThroughLink(const Path& item, const Path& folder) {
    const Path above = item.parent_path();
    if (!above.native().starts_with(folder.native())) return false;
    std::error_code absent;
    return is_symlink(above, absent) || isReachedThroughLink(above, folder);
}

Result<Path> moveIntoDownloads(const Path& item, const Path& downloads, const std::optional<Path>& folder) {
    if (folder && isReachedThroughLink(item, *folder)) return posixError(posix::linkLoop);
    TRY(makeFolders(downloads));
    return moveUnderFreeName(item, downloads);
}

SavedPlaces moveAllIntoDownloads(const std::vector<std::string>& urls, const std::optional<Path>& folder) {
    const Path downloads = downloadsFolder();
    SavedPlaces places;
    for (const std::string& url : urls) {
        if (const auto moved = moveIntoDownloads(pathOfFileURL(url).value_or(Path()), downloads, folder))
            places[url] = *moved;
        else
            flicket_log.error("Failed to move %@ into Downloads: %@", url, moved.error());
    }
    return places;
}

}  // namespace

std::string SDFlicketHandler::announcedTypeOf(const std::string& savedURL) const {
    const auto found = announcedTypes_.find(savedURL);
    return found == announcedTypes_.end() ? "" : found->second;
}

void SDFlicketHandler::saveInDownloads(Task saved) {
    const std::set<std::string> savedBefore(transfer->savedURLs.begin(), transfer->savedURLs.end());
    std::vector<std::string> urls = transfer->completedURLs;
    std::erase_if(urls, [&](const std::string& url) { return !isFileURL(url) || savedBefore.contains(url); });
    if (urls.empty()) return saved();

    const auto notePlaces = [this, saved = std::move(saved)](const SavedPlaces& places) {
        std::map<Path, std::string> typesByName;
        for (const Dictionary& file : transfer->metaData.rawFiles)
            typesByName[file.get(kSFOperationFileNameKey, "")] = file.get(kSFOperationFileTypeKey, "");
        for (std::string& url : transfer->completedURLs) {
            const auto place = places.find(url);
            if (place == places.end()) continue;
            const Path name = pathOfFileURL(url)->filename();
            url = transfer->savedURLs.emplace_back(fileURLForPath(place->second));
            announcedTypes_[url] = typesByName[name];
        }
        const auto files = static_cast<std::size_t>(std::ranges::count_if(transfer->completedURLs, isFileURL));
        files == transfer->savedURLs.size() ? saved() : complete({.success = false});
    };
    inBackground([urls, folder = transferURLForTransfer(*transfer)] { return moveAllIntoDownloads(urls, folder); },
                 notePlaces);
}

void SDFlicketHandler::forEachCompletedURL(ItemStep step, Succeeded done) {
    stepFrom(0, !transfer->completedURLs.empty(), std::move(step), std::move(done));
}

void SDFlicketHandler::stepFrom(std::size_t index, bool allSucceeded, ItemStep step, Succeeded done) {
    if (index >= transfer->completedURLs.size()) return done(allSucceeded);
    step(transfer->completedURLs[index],
         [=, this](bool succeeded) { stepFrom(index + 1, allSucceeded && succeeded, step, done); });
}

void SDFlicketHandler::removeItemAtURLToFreeUpSpace(std::string_view url) const {
    const auto path = pathOfFileURL(url), folder = transferURLForTransfer(*transfer);
    if (!path || !folder || !path->lexically_normal().native().starts_with((*folder / "").native())) return;
    if (!removeObjectAtURL(*path)) flicket_log.error("failed to remove item at %@", url);
}
