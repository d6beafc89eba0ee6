/*
 * Tests how media files are recognized, using files made on the spot. Images and bundles are told
 * apart by name and may be empty, whereas movies are assembled from nested boxes so that a codec
 * name can be put in the right place or a wrong one.
 */
#include "platform/conversion/MediaConverter.h"

#include <gtest/gtest.h>

#include "platform/conversion/MovieHeader.h"
#include "platform/filetypes/Types.h"

using namespace std::string_view_literals;

namespace {

TEST(MediaConverter, TellsMediaAndTheirNewerFormats) {
    const TemporaryFolder folder;
    const auto open = [&](const Path& name, std::string_view content = {}) {
        *replaceFile(folder.path() / name, asBytes(content));
        return MediaSource::open(folder.path() / name);
    };
    EXPECT_FALSE(open("a.txt"));
    EXPECT_FALSE(open("a.jpg").value().containsHEIFImage);
    EXPECT_TRUE(open("a.heic").value().containsHEIFImage);

    const Path bundle = folder.path() / ("live." + *types::preferredExtension(types::stirpicBundle));
    *makeFolders(bundle);
    // A video alone gives the bundle no still image, so this must be checked before the still is
    // added.
    open(bundle / "live.mov");
    EXPECT_FALSE(stillImageOfBundle(bundle));
    open(bundle / "still.heic");
    EXPECT_EQ(stillImageOfBundle(bundle), bundle / "still.heic");
    EXPECT_TRUE(MediaSource::open(bundle).value().containsHEIFImage);
    EXPECT_FALSE(stillImageOfBundle(folder.path()));
}

// Writes the size in big-endian order, counting the eight bytes of size and kind: an empty box has
// size 8. The top byte is fixed at 0, so a box must stay below 16 MiB.
std::string box(std::string_view kind, const std::string& content = {}) {
    const std::size_t size = content.size() + 8;
    return std::string{0, char(size >> 16), char(size >> 8), char(size)}.append(kind) + content;
}

// The codec is the kind of the first entry in stsd, after eight bytes of header. The padding in
// stsz makes a track long without changing its format.
std::string track(std::string_view codec, std::size_t tablesSize = 0) {
    const std::string formats = box("stsd", std::string(8, 0) + box(codec, std::string(8, 0)));
    return box("trak", box("mdia", box("minf", box("stbl", formats + box("stsz", std::string(tablesSize, 0))))));
}

TEST(MediaConverter, OnlyTheFormatOfATrackMakesAMovieHEVC) {
    // After twelve bytes come the time scale 2 and the duration 6, so 6 / 2 = 3 seconds. The sv
    // suffix keeps the zero bytes, at which a plain literal would end.
    const std::string threeSeconds = box("mvhd", std::string(12, 0).append("\0\0\0\x02\0\0\0\x06"sv).append(80, 0));
    const struct {
        const char* name;
        std::string content;
        bool hasHEVC;
        // Stays 0 for the movies without an mvhd box.
        double seconds = 0;
    } cases[] = {
        {"plain", box("mdat") + box("moov", threeSeconds + track("hvc1")), true, 3},
        {"after a long sound track", box("moov", track("mp4a", 2 << 20) + track("hev1")), true},
        {"in the pictures", box("mdat", "hvc1") + box("moov", track("avc1")), false},
        {"in the title", box("moov", track("avc1") + box("udta", "was hvc1")), false},
        {"a size too small", std::string("\0\0\0\x04moov"sv) + track("hvc1"), false},
    };
    const TemporaryFolder folder;
    const Path movie = folder.path() / "a.mp4";
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        *replaceFile(movie, asBytes(c.content));
        EXPECT_EQ(MediaSource::open(movie).value().containsHEVCVideo, c.hasHEVC);
        EXPECT_EQ(MovieHeader::of(movie).seconds, c.seconds);
    }
}

TEST(MediaConverter, CapabilitiesTravelAsData) {
    const MediaCapabilities some{.hevcVideos = true};
    EXPECT_EQ(MediaCapabilities::fromOpaqueData(some.opaqueData()), some);
    // Valid JSON, but a list and no dictionary.
    EXPECT_FALSE(MediaCapabilities::fromOpaqueData(asBytes("[1]")));
}

}  // namespace
