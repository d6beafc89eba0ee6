/*
 * Finds out whether a photo, video or bundle contains HEIF or HEVC, and whether a given device can
 * show it. Opening a source sets its two format flags once; the later comparison with a device's
 * capabilities reads only these. Capabilities cross between devices as a small JSON dictionary.
 */
#include "platform/conversion/MediaConverter.h"

#include "platform/conversion/MediaFacts.h"
#include "platform/conversion/MovieHeader.h"
#include "platform/filetypes/Types.h"
#include "platform/values/Json.h"

namespace {

// Both writing and reading use these keys, so changing one breaks the exchange with devices that
// still use the old one.
constexpr std::string_view heifKey = "HEIF", hevcKey = "HEVC";

bool isHEIF(std::string_view type) {
    return types::conformsTo(type, types::heic) || types::conformsTo(type, types::heif);
}

// Takes the part with the smallest path, because a directory is listed in no fixed order. A folder
// that cannot be read yields nothing.
std::optional<Path> partOfBundle(const Path& bundle, bool (*isWanted)(std::string_view type)) {
    if (!types::conformsTo(types::ofFile(bundle).valueOr({}), types::stirpicBundle)) return {};
    std::optional<Path> part;
    std::error_code problem;
    for (std::filesystem::directory_iterator item(bundle, problem), end; item != end; item.increment(problem))
        if (isWanted(types::forFileName(*item)) && (!part || item->path() < *part)) part = *item;
    return part;
}

}  // namespace

MediaCapabilities MediaCapabilities::ofThisDevice() {
    const Facts device;
    return {.heifImages = device.get(facts::heifImages), .hevcVideos = device.get(facts::hevcVideos)};
}

Bytes MediaCapabilities::opaqueData() const {
    return toBytes(json::write(Dictionary{{heifKey, heifImages}, {hevcKey, hevcVideos}}));
}

std::optional<MediaCapabilities> MediaCapabilities::fromOpaqueData(ByteView data) {
    const auto formats = json::readDictionary(asText(data));
    if (!formats) return {};
    // A missing key counts as a format the device cannot show.
    return MediaCapabilities{formats->get(heifKey, false), formats->get(hevcKey, false)};
}

std::optional<MediaSource> MediaSource::open(const Path& file) {
    const std::string type = types::ofFile(file).valueOr({});
    // A still image is enough for a bundle; without a video the HEVC flag stays false.
    if (const auto still = stillImageOfBundle(file)) {
        const auto video = videoOfBundle(file);
        return MediaSource{file, type, isHEIF(types::forFileName(*still)), video && MovieHeader::of(*video).hasHEVC};
    }
    if (SFIsImage(type)) return MediaSource{file, type, isHEIF(type)};
    if (SFIsVideo(type)) return MediaSource{file, type, false, MovieHeader::of(file).hasHEVC};
    return {};
}

bool MediaSource::isShownBy(const std::optional<MediaCapabilities>& device) const {
    const MediaCapabilities shown = device.value_or(MediaCapabilities{});
    return (shown.heifImages || !containsHEIFImage) && (shown.hevcVideos || !containsHEVCVideo);
}

std::optional<Path> stillImageOfBundle(const Path& bundle) { return partOfBundle(bundle, SFIsImage); }

std::optional<Path> videoOfBundle(const Path& bundle) { return partOfBundle(bundle, SFIsVideo); }
