/*
 * Checks the sizes, turns and limits of Photo.h on small pictures made in memory. Most tests
 * encode a picture with the program's own codecs, pass it through the function in question and
 * look at the size and a few pixels. Since JPEG loses detail, colours are compared with some
 * tolerance.
 */
#include "platform/media/Photo.h"

#include <gtest/gtest.h>

#include <random>

#include "platform/media/Formats.h"

namespace {

// The generator has its default seed, so each run gets the same bytes. Noise compresses badly,
// which makes files large for their number of pixels. The alpha is random too.
Image noise(int width, int height) {
    Image image = Image::blank(width, height);
    std::minstd_rand numbers;
    for (std::uint8_t& byte : image.pixels) byte = numbers();
    return image;
}

// The bounds of 100 by 32 hold the stored 64 by 32, so orientations 1 to 4 are not scaled. Those
// from 5 to 8 would stand 32 by 64 and have to shrink to 16 by 32. 9 is out of range and counts as
// no turn.
TEST(Photo, StandsAsTheCameraSays) {
    Image stored = Image::blank(64, 32);  // black, with a white square at the top left
    for (int y = 0; y < 16; ++y) std::fill_n(stored.at(0, y), 16 * Image::channels, 255);
    const struct {
        int orientation, width, height;
        bool right, bottom;  // where the square ends up
    } cases[] = {{1, 64, 32, false, false}, {2, 64, 32, true, false},  {3, 64, 32, true, true},
                 {4, 64, 32, false, true},  {5, 16, 32, false, false}, {6, 16, 32, true, false},
                 {7, 16, 32, true, true},   {8, 16, 32, false, true},  {9, 64, 32, false, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.orientation);
        Bytes camera = *fromHex("45786966000049492a0008000000010012010300010000000000000000000000");
        // Just this byte differs between the cases, so one block of camera data serves them all.
        camera[24] = c.orientation;
        const Photo photo = *decodePhoto(*formats::encodeJpeg(stored, camera), {100, 32});
        ASSERT_EQ((PixelSize{photo.image.width, photo.image.height}), (PixelSize{c.width, c.height}));
        EXPECT_GT(*photo.image.at(c.right ? c.width - 1 : 0, c.bottom ? c.height - 1 : 0), 200);
        EXPECT_EQ(photo.wasChanged, c.orientation != 1 && c.orientation != 9);
    }
}

TEST(Photo, ThatStandsUprightIsTurnedNoMore) {
    const TemporaryFolder folder;
    const Path file = folder.path() / "a.jpg";
    for (const char* camera : {"45786966000049492a0008000000010012010300010000000600000000000000",
                               "4578696600004d4d002a00000008000101120003000000010006000000000000"}) {
        *replaceFile(file, *formats::encodeJpeg(Image::blank(64, 32), *fromHex(camera)));
        // The bounds hold the picture both lying and standing, so nothing is scaled and wasChanged
        // can tell of a turn alone.
        EXPECT_TRUE(decodePhoto(*readFile(file), {64, 64})->wasChanged);
        EXPECT_TRUE(setUpright(file));
        EXPECT_FALSE(decodePhoto(*readFile(file), {64, 64})->wasChanged);
    }
}

TEST(Photo, OfALargePictureIsReadInASmallerSize) {
    Image flag = Image::blank(1000, 500);  // red, then blue
    for (int y = 0; y < flag.height; ++y)
        for (int x = 0; x < flag.width; ++x)
            std::ranges::copy(x < 500 ? Bytes{200, 0, 0, 255} : Bytes{0, 0, 200, 255}, flag.at(x, y));
    for (const ImageFormat format : {ImageFormat::png, ImageFormat::jpeg, ImageFormat::jpeg2000}) {
        SCOPED_TRACE(static_cast<int>(format));
        const Bytes data = *encodeImage(flag, format);
        // 100 is the least that was asked for. Even a decoder that can only halve gets below 200,
        // as 1000 / 8 = 125.
        const int width = formats::decode(data, photoPixelsMax, 100)->image.width;
        EXPECT_TRUE(width >= 100 && width < 200) << width;

        const Photo photo = *decodePhoto(data, {50, 50});
        EXPECT_TRUE(photo.wasChanged);
        ASSERT_EQ((PixelSize{photo.image.width, photo.image.height}), (PixelSize{50, 25}));
        // Both points lie well away from column 25, where scaling mixes red and blue.
        EXPECT_NEAR(photo.image.at(5, 12)[0], 200, 3);
        EXPECT_NEAR(photo.image.at(45, 12)[2], 200, 3);
    }
    // In proportion, 3 rows would shrink to 3 * 50 / 900, less than one; a row has to remain all
    // the same.
    for (const ImageFormat format : {ImageFormat::png, ImageFormat::jpeg, ImageFormat::jpeg2000})
        EXPECT_EQ(decodePhoto(*encodeImage(noise(900, 3), format), {50, 50})->image.height, 1);

    // 8192 by 8192, and interlaced: it can be read only whole.
    const Bytes interlaced =
        *fromHex("89504e470d0a1a0a0000000d49484452000020000000200001000000012dd6c7620000000049444154");
    // Twice 480 is far below 8192, so a smaller picture is wanted and the stricter limit for whole
    // reading applies. Twice 4800 is above 8192, so that limit is passed over and reading fails on
    // the missing pixels instead.
    EXPECT_EQ(decodePhoto(interlaced, {480, 480}).error().code, posix::fileTooLarge);
    EXPECT_EQ(decodePhoto(interlaced, {4800, 4800}).error().code, posix::badMessage);
}

TEST(Photo, IsSqueezedBelowASizeOrRefused) {
    const Bytes small = *squeezedJpeg(noise(300, 200), 4000);
    EXPECT_LE(small.size(), 4000u);
    // Guards against giving up far more pixels than the limit calls for.
    EXPECT_GT(pixelSizeOf(small).width, 60);
    EXPECT_EQ(squeezedJpeg(noise(300, 200), 100).error().code, posix::fileTooLarge);
    // A side of 8 is below the least that shrinking may reach, but that matters only once the data
    // is too large.
    EXPECT_GT(*decodeImage(*squeezedJpeg(Image::blank(8, 8), SIZE_MAX))->at(0, 0), 250) << "transparent becomes white";
}

TEST(Photo, HeadersTellTheSize) {
    const Image image = noise(30, 20);
    for (const Bytes& file :
         {*encodeImage(image, ImageFormat::png), *encodeImage(image, ImageFormat::jpeg),
          *fromHex("4749463839611e001400"), *fromHex("00000008667479700000001469737065000000000000001e00000014")}) {
        EXPECT_EQ(pixelSizeOf(file), (PixelSize{30, 20}));
        // Five bytes end before any size is told, which must give an unknown size and not a wrong
        // one.
        EXPECT_EQ(pixelSizeOf(ByteView(file).first(5)), PixelSize());
    }
}

}  // namespace
