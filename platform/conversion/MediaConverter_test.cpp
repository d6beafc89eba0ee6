#include "platform/conversion/MediaConverter.h"

#include <gtest/gtest.h>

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
    EXPECT_FALSE(open("a.mp4", "\0\0\0\x0cmdathvc1\0\0\0\x10moov....avc1"sv).value().containsHEVCVideo);
    EXPECT_TRUE(open("b.mp4", "\0\0\0\x0cmdat....\0\0\0\x10moov....hvc1"sv).value().containsHEVCVideo);

    const Path bundle = folder.path() / ("live." + *types::preferredExtension(types::stirpicBundle));
    *makeFolders(bundle);
    open(bundle / "live.mov");
    EXPECT_FALSE(stillImageOfBundle(bundle));
    open(bundle / "still.heic");
    EXPECT_EQ(stillImageOfBundle(bundle), bundle / "still.heic");
    EXPECT_TRUE(MediaSource::open(bundle).value().containsHEIFImage);
    EXPECT_FALSE(stillImageOfBundle(folder.path()));
}

TEST(MediaConverter, CapabilitiesTravelAsData) {
    const MediaCapabilities some{.hevcVideos = true};
    EXPECT_EQ(MediaCapabilities::fromOpaqueData(some.opaqueData()), some);
    EXPECT_FALSE(MediaCapabilities::fromOpaqueData(asBytes("[1]")));
}

}  // namespace
