/*
 * Describes media for an exchange between devices: it packs the usable formats into JSON and
 * unpacks them, and finds out whether a file is a photo, a video or a bundle and whether it uses
 * HEIF or HEVC. A bundle is tried first and judged by its still image. Only for a plain video are
 * the contents searched, by stepping through the boxes of the movie.
 */
#include "platform/media/MediaConverter.h"

#include <fcntl.h>

#include "platform/filetypes/Types.h"
#include "platform/values/Json.h"

namespace {

constexpr std::string_view heifKey = "HEIF", hevcKey = "HEVC";

// An error counts as no data, and near the end of the file the result is shorter than asked.
Bytes readAt(const Descriptor& file, std::uint64_t position, std::size_t sizeMax) {
    Bytes data(sizeMax);
    data.resize(std::max<ssize_t>(0, pread(file.get(), data.data(), data.size(), position)));
    return data;
}

// A movie is a row of boxes, each with its size and kind in front. The box "moov" names the codecs of the tracks.
bool namesHevcTrack(const Path& movie) {
    constexpr std::size_t headerSize = 8, longHeaderSize = 16, searchedSizeMax = 1 << 20;
    // Bounds the walk, also for a box of size 0, which would leave the position where it is.
    constexpr int boxesMax = 64;
    // Without O_NONBLOCK, opening a named pipe could wait for a writer.
    const auto file = openFile(movie, O_RDONLY | O_NONBLOCK);
    std::uint64_t position = 0;
    for (int box = 0; file && box < boxesMax; ++box) {
        const Bytes header = readAt(*file, position, longHeaderSize);
        if (header.size() < longHeaderSize) break;
        std::uint64_t size = readBigEndian(ByteView(header).first(4));
        // A size of 1 says that the real one follows the header in 8 bytes.
        if (size == 1) size = readBigEndian(ByteView(header).subspan(headerSize));
        if (asText(header).substr(4, 4) == "moov") {
            const Bytes tracks = readAt(*file, position, std::min<std::uint64_t>(size, searchedSizeMax));
            return asText(tracks).find("hvc1") != std::string::npos || asText(tracks).find("hev1") != std::string::npos;
        }
        position += size;
    }
    return false;
}

}  // namespace

MediaCapabilities MediaCapabilities::ofThisDevice() { return {.heifImages = true, .hevcVideos = true}; }

Bytes MediaCapabilities::opaqueData() const {
    return toBytes(json::write(Dictionary{{heifKey, heifImages}, {hevcKey, hevcVideos}}));
}

// A format that the data don't mention counts as unusable; data that are no dictionary give
// nothing.
std::optional<MediaCapabilities> MediaCapabilities::fromOpaqueData(ByteView data) {
    const auto formats = json::readDictionary(asText(data));
    if (!formats) return {};
    return MediaCapabilities{formats->get(heifKey, false), formats->get(hevcKey, false)};
}

std::optional<MediaSource> MediaSource::open(const Path& file) {
    const std::string type = types::ofFile(file).valueOr({});
    if (const auto still = stillImageOfBundle(file))
        return MediaSource{file, type, types::conformsTo(types::forFileName(*still), types::heic)};
    if (SFIsImage(type)) return MediaSource{file, type, types::conformsTo(type, types::heic)};
    if (SFIsVideo(type)) return MediaSource{file, type, false, namesHevcTrack(file)};
    return {};
}

std::optional<Path> stillImageOfBundle(const Path& bundle) {
    if (!types::conformsTo(types::ofFile(bundle).valueOr({}), types::stirpicBundle)) return {};
    std::optional<Path> still;
    std::error_code problem;
    // A folder that can't be read, or fails midway, ends the loop without an exception. Folders
    // have no set order, so the smallest path is taken to give the same answer each time.
    for (std::filesystem::directory_iterator item(bundle, problem), end; item != end; item.increment(problem))
        if (SFIsImage(types::forFileName(*item)) && (!still || item->path() < *still)) still = *item;
    return still;
}
