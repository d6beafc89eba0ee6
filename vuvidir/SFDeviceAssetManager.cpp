/*
 * Finds the shipped folder for a product and colour, and notes each request as a file. A query
 * turns its texts into file names once, in its constructor, and both the search and the note build
 * their paths from these. The `assets` fact is read anew for each request and can override what is
 * on disk. Requests and purges do their file work on the manager's queue.
 */
#include "vuvidir/SFDeviceAssetManager.h"

#include <fcntl.h>

#include "platform/plinthos/HomeFacts.h"
#include "platform/plugins/Resources.h"
#include "platform/urls/Urls.h"
#include "vuvidir/Errors.h"
#include "vuvidir/Logs.h"

namespace {

constexpr const char* fallbackFolderName = "fallback";

// The texts come from peers.
std::string asFileName(std::string_view text) {
    // Cut before escaping, so that no escape is split. Texts that agree in their first 24 bytes
    // give the same name.
    std::string name = percentEscaped(text.substr(0, 24), ",");
    // An empty text would name the folder it is joined to, and ".." the one above; they become "_"
    // and "_..".
    return name.empty() || name[0] == '.' ? "_" + name : name;
}

Path assetNoteOf(const SFDeviceAssetQuery& query) {
    return Device::current().libraryFolder() / "DeviceAssets" / query.stringIdentifier();
}

Result<Path> findAssetBundle(const Path& assetsFolder, const SFDeviceAssetQuery& query, const std::string& outcome) {
    if (outcome == "error") return posixError(posix::hostUnreachable, "the assets cannot be fetched");
    const Path product = assetsFolder / query.product();
    std::error_code absent;
    // If the product has a folder "3" but no "9", colour 9 gets "fallback". The fact "fallback"
    // passes over the colour's folder even if it exists.
    const bool hasColor = outcome != "fallback" && std::filesystem::is_directory(product / query.color(), absent);
    const Path bundle = product / (hasColor ? query.color() : fallbackFolderName);
    if (!std::filesystem::is_directory(bundle, absent)) return SFStatusError(kSFStatusNotFound);
    return bundle;
}

Result<void> noteAssetRequest(const SFDeviceAssetQuery& query) {
    const Path note = assetNoteOf(query);
    TRY(makeFolders(note.parent_path()));
    return openFile(note, O_WRONLY | O_CREAT).error();
}

}  // namespace

SFDeviceAssetQuery::SFDeviceAssetQuery(std::string_view product, std::string_view color, std::string_view variant)
    : product_(asFileName(product)), color_(asFileName(color)), variant_(variant.empty() ? "" : asFileName(variant)) {}

SFDeviceAssetQuery SFDeviceAssetQuery::withPhoneProductType(std::string_view productType, std::string_view colorHousing,
                                                            std::string_view colorCoverGlass) {
    return {formatText("phone-%s", productType), formatText("%s-%s", colorHousing, colorCoverGlass)};
}

SFDeviceAssetQuery SFDeviceAssetQuery::withWatchProductType(std::string_view productType,
                                                            std::string_view marketingProductNumber,
                                                            std::string_view enclosureMaterial) {
    // The marketing number becomes the variant, which sets the note apart but plays no part in the
    // search for a folder.
    return {formatText("watch-%s", productType), enclosureMaterial, marketingProductNumber};
}

SFDeviceAssetQuery SFDeviceAssetQuery::withBluetoothProductIdentifier(std::uint32_t productIdentifier,
                                                                      std::uint32_t color, bool engagement) {
    // 0x6012 and colour 3 with engagement give the identifier "accessory-6012+3+engagement".
    return {formatText("accessory-%04X", productIdentifier), std::to_string(color), engagement ? "engagement" : ""};
}

SFDeviceAssetQuery SFDeviceAssetQuery::withRoomelColor(std::uint32_t color) {
    return {"Roomel", std::to_string(color)};
}

std::string SFDeviceAssetQuery::stringIdentifier() const {
    return product_ + "+" + color_ + (variant_.empty() ? "" : "+" + variant_);
}

std::optional<Path> SFDeviceAssetBundle::pathForResource(std::string_view name) const {
    return findResource(path, name);
}

SFDeviceAssetManager::SFDeviceAssetManager(std::shared_ptr<Queue> queue)
    : SFDeviceAssetManager(std::move(queue), resourcesFolder() / "assets") {}

SFDeviceAssetManager::SFDeviceAssetManager(std::shared_ptr<Queue> queue, Path assetsFolder)
    : queue_(std::move(queue)), assetsFolder_(std::move(assetsFolder)) {}

void SFDeviceAssetManager::getAssetBundleForDeviceQuery(const SFDeviceAssetQuery& query,
                                                        SFDeviceAssetRequestConfiguration configuration) const {
    // Captures copies and not `this`, which may be gone by then.
    queue_->async([folder = assetsFolder_, query, answer = std::move(configuration.queryResultHandler)] {
        // A note that cannot be written is only logged; the search goes on.
        if (const Error error = noteAssetRequest(query).error())
            asset_log.error("Cannot note the request for %@: %@", query, error);
        const std::string outcome = Facts().get(facts::assets);
        // Comes after the note, so a request that gets no answer is noted too.
        if (outcome == "silent" || !answer) return;
        const Result<Path> bundle = findAssetBundle(folder, query, outcome);
        if (!bundle) return answer(std::nullopt, query.product(), false, bundle.error());
        answer(SFDeviceAssetBundle{*bundle}, query.product(), bundle->filename() == fallbackFolderName, {});
    });
}

void SFDeviceAssetManager::purgeAssetsMatchingQuery(const SFDeviceAssetQuery& query) const {
    queue_->async([query] {
        std::error_code absent;
        std::filesystem::remove(assetNoteOf(query), absent);
    });
}

std::string SFDeviceAssetManager::networkStatus() const { return "Assets: " + Facts().get(facts::assets); }
