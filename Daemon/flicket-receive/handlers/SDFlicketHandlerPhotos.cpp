/*
 * Imports received photos and videos into the photo library and decides how the transfer ends.
 * triggerImport builds the requests in the background and passes them to the library, whose answer
 * comes back to libraryReported on the main queue. That marks the imported items, then shows the
 * first asset or keeps the transfer for later. If some items were left out, the transfer does not
 * count as a success, although the others are in the library.
 */
#include "Daemon/flicket-receive/handlers/SDFlicketHandlerPhotos.h"

#include <set>

#include "Daemon/status/SDStatusMonitor.h"
#include "Daemon/status/SystemUI.h"
#include "platform/conversion/MediaConverter.h"
#include "platform/filetypes/Types.h"
#include "platform/urls/Urls.h"
#include "platform/values/Text.h"
#include "vuvidir/Logs.h"

namespace {

// Any one of these flags is enough to hold back showing the result.
constexpr std::uint32_t coveringScreens =
    systemUI::lockScreen | systemUI::notificationCenter | systemUI::todayView | systemUI::lockScreenNavigation;

bool isPhotoOrVideo(std::string_view type) { return SFIsImage(type) || SFIsVideo(type); }

bool canBecomeAsset(const Path& file, const std::string& announcedType) {
    // The type from the file name wins. The announced one is used only if the name gives no more
    // than plain data.
    const std::string named = types::forFileName(file), type = named == types::data ? announcedType : named;
    if (SFIsStirpics(type)) {
        // Such an item is a bundle, and it is refused unless both its still image and its video
        // are found.
        if (stillImageOfBundle(file) && videoOfBundle(file)) return true;
        flicket_log.error("PhotoVideoPair initWithBundleAtURL(%@) returned nil", file);
        return false;
    }
    // symlink_status does not follow links, so a link to a photo is refused, as is a directory or
    // a missing file. The error code keeps a missing file from throwing.
    if (std::error_code absent; isPhotoOrVideo(type) && is_regular_file(symlink_status(file, absent))) return true;
    flicket_log.error("Not a Photos type %@. Ignoring", type);
    return false;
}

}  // namespace

std::string SDFlicketHandlerPhotos::suitableContentsDescription() const {
    if (transfer->transferState == State::completedAndKept && transfer->needsAction())
        return countingAlertMessage("GENERIC_ITEM");
    TypeDict photos{"PHOTO", 0}, videos{"VIDEO", 0};
    // Groups that are not video all count as photos.
    for (const SFFlicketTransferItem& group : transfer->metaData.items)
        (SFIsVideo(group.type) ? videos : photos).count += group.count;
    if (photos.count == 0) return videos.count == 0 ? "" : countingAlertMessage(videos.typeKey);
    if (videos.count == 0) return countingAlertMessage(photos.typeKey);

    // Only counts above one become arguments, to match the plural keys: three photos and one video
    // give just "3", with a plural key part for the photos and a singular one for the video.
    std::vector<std::string> numbers;
    for (const std::size_t count : {photos.count, videos.count})
        if (count > 1) numbers.push_back(std::to_string(count));
    return alertMessageForTypeDicts({photos, videos}, std::move(numbers));
}

SFFlicketAction SDFlicketHandlerPhotos::importAction() {
    SFFlicketAction action = ImportHandler::importAction();
    action.requiresUnlockedUI = false;
    return action;
}

void SDFlicketHandlerPhotos::triggerImport() {
    flicket_log.notice("PhotoLibrary preparing import of %d items", transfer->receivedItems.size());
    // Works on a copy of the record, since the transfer may change while the background work reads
    // it.
    const auto makeRequests = [record = *transfer] {
        std::vector<PhotoLibrary::Asset> requests;
        // Unusable files are skipped, so there can be fewer requests than items. libraryReported
        // compares the two numbers to detect that.
        for (const SFFlicketReceivedItem& item : record.receivedItems)
            if (const Path file = pathOfFileURL(item.url).value_or(Path()); canBecomeAsset(file, item.type))
                requests.push_back({entryIdentifier(record, item.url), file});
        return requests;
    };
    inBackground(makeRequests, [this](const std::vector<PhotoLibrary::Asset>& requests) {
        // Also makes sure that libraryReported finds a first request to link to.
        if (requests.empty()) return complete({.success = false});
        const auto reported =
            onMainQueue([this, requests](const auto& changed) { libraryReported(changed, requests); });
        Program::current().shared<PhotoLibrary>()->performChanges(requests, reported);
    });
}

void SDFlicketHandlerPhotos::libraryReported(const Result<void>& changed,
                                             const std::vector<PhotoLibrary::Asset>& requests) {
    if (!changed) {
        flicket_log.error("Photo import failed with error %@ for items %@", changed.error(),
                          join(transfer->urlsToOpen(), ", "));
        noteWhyNotImported(changed.error());
        return complete({.success = false});
    }
    flicket_log.notice("Photo import reported success for %d items", requests.size());
    // Requests know their files by path and items by URL, so the paths are turned into URLs to be
    // compared.
    std::set<std::string> imported;
    for (const PhotoLibrary::Asset& asset : requests) imported.insert(fileURLForPath(asset.file));
    for (SFFlicketReceivedItem& item : transfer->receivedItems) item.isImported = imported.contains(item.url);

    const std::string link = "framehall://asset?identifier=" + requests.front().localIdentifier.text();
    const bool allImported = requests.size() == transfer->receivedItems.size();
    const auto monitor = SDStatusMonitor::sharedMonitor();
    if (monitor->deviceUIUnlocked() && !(monitor->systemUIFlags() & coveringScreens))
        return showAndComplete(link, allImported);
    // The link is stored only after a full import, but the transfer is kept in either case.
    if (allImported) transfer->linkToItems = link;
    complete({.success = allImported, .keep = true});
}
