/*
 * Creates assets in two steps: all files are gathered in an unfinished folder, where an error
 * leaves the library's assets as they were, and then renamed into the library one by one. Reading
 * goes straight to the folder without the queue, so it can meet an asset before or after its
 * rename, but not half of it.
 */
#include "platform/libraries/PhotoLibrary.h"

#include "platform/libraries/UnfinishedEntries.h"

void PhotoLibrary::performChanges(std::vector<Asset> requests, Completion<void> done) {
    perform([this, requests = std::move(requests)] { return createAssets(requests); }, std::move(done));
}

Result<void> PhotoLibrary::createAssets(const std::vector<Asset>& requests) const {
    const auto unfinished = TRY(UnfinishedEntries::make(device_));
    for (const Asset& request : requests) {
        TRY(prepareForItem());
        TRY(unfinished->addItem(request.localIdentifier.text(), request.file));
    }
    for (std::size_t index = 0; index < requests.size(); ++index) {
        const Result<void> finished = unfinished->finish(requests[index].localIdentifier.text(), folder);
        if (finished) continue;
        for (const Asset& created : std::span(requests).first(index)) {
            const std::string entry = created.localIdentifier.text();
            // If the third fails, the first two go back and are deleted with the unfinished
            // folder. An asset that was there before the call stays: its new copy was never moved
            // out, and rename() does not replace a folder that has content.
            rename((folder / entry).c_str(), unfinished->pathOf(entry).c_str());
        }
        return finished;
    }
    return {};
}

std::vector<PhotoLibrary::Asset> PhotoLibrary::assets() const {
    std::vector<Asset> found;
    for (const std::string& name : entryNames().valueOr({}))
        if (const auto identifier = Uuid::parse(name))
            if (auto asset = assetWithLocalIdentifier(*identifier)) found.push_back(std::move(*asset));
    return found;
}

std::optional<PhotoLibrary::Asset> PhotoLibrary::assetWithLocalIdentifier(const Uuid& identifier) const {
    std::error_code absent;
    const std::filesystem::directory_iterator content(folder / identifier.text(), absent);
    // An iterator that failed to open equals the end, so a missing folder and an empty one both
    // give no asset.
    if (content == std::filesystem::directory_iterator()) return {};
    return Asset{identifier, content->path()};
}
