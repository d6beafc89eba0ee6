/*
 * Encodes small pictures and checks what comes back when the data is whole, cut short, damaged or
 * made to ask for too much. Headers are altered by finding a marker in good data and overwriting
 * bytes at a fixed distance from it. The test of sharing builds a photo with its own colour
 * profile and camera data, and the last tests cover scaling and archiving without a codec.
 */
#include "platform/media/ImageCodec.h"

#include <gtest/gtest.h>
#include <lcms2.h>

#include <algorithm>
#include <random>

#include "platform/values/Archive.h"

namespace {

constexpr ImageFormat allFormats[] = {ImageFormat::png, ImageFormat::jpeg, ImageFormat::jpeg2000};

Image filled(int width, int height, std::array<std::uint8_t, 4> colour) {
    Image image = Image::blank(width, height);
    for (std::size_t at = 0; at < image.pixels.size(); ++at) image.pixels[at] = colour[at % 4];
    return image;
}

Image noise(int width, int height) {
    Image image = Image::blank(width, height);
    // The generator has its default seed, so each run sees the same noise; alpha is random too.
    std::ranges::generate(image.pixels, std::mt19937());
    return image;
}

TEST(ImageCodec, LosslessFormatsGiveBackEveryPixel) {
    for (const ImageFormat format : {ImageFormat::png, ImageFormat::jpeg2000}) {
        for (const Image& image : {noise(70, 33), noise(1, 1), filled(3, 90, {1, 2, 3, 255})}) {
            const Bytes data = *encodeImage(image, format);
            EXPECT_EQ(imageFormatOf(data), format);
            EXPECT_EQ(*decodeImage(data), image);
        }
    }
}

TEST(ImageCodec, RefusesWhatIsCutOrTooLarge) {
    for (const ImageFormat format : allFormats) {
        const Bytes data = *encodeImage(noise(40, 40), format);
        // 40 by 40 is 1600 pixels: the limit itself is allowed, one less is not.
        EXPECT_TRUE(decodeImage(data, 1600));
        EXPECT_EQ(decodeImage(data, 1599).error().code, posix::fileTooLarge);
        // Tries each length below 200, where the headers lie, then every 97th. Cuts within the
        // last 30 bytes are not tested.
        for (std::size_t size = 0; size < data.size() - 30; size += size < 200 ? 1 : 97)
            EXPECT_FALSE(decodeImage(ByteView(data).first(size))) << size;
    }
}

TEST(ImageCodec, SurvivesDamagedHeaders) {
    std::mt19937 random;
    for (const ImageFormat format : allFormats) {
        const Bytes good = *encodeImage(noise(16, 16), format);
        for (int round = 0; round < 300; ++round) {
            Bytes data = good;
            data[random() % 200] = random();
            // A changed byte may do no harm, so success is allowed; a picture that does come out
            // must have as many pixels as its size says.
            if (const auto image = decodeImage(data, 10000)) {
                EXPECT_TRUE(image->isWhole());
            }
        }
    }
}

// Offsets count from the first byte of the marker. For the tiles, 22 skips the marker, its length,
// the capabilities and four 4-byte numbers; width and height of 1 then ask for 4096 tiles in a
// picture of 64 by 64. Code block sides are stored as exponents less two, so 0 means 4.
TEST(ImageCodec, RefusesJpeg2000HeadersThatAskForMuchMemory) {
    const struct {
        const char* name;
        std::string_view marker;
        std::size_t offset;
        Bytes bytes;
    } cases[] = {
        {"tiles of one pixel", "\xff\x51", 22, {0, 0, 0, 1, 0, 0, 0, 1}},
        {"65535 layers", "\xff\x52", 6, {0xff, 0xff}},
        {"code blocks of 4 by 4", "\xff\x52", 10, {0, 0}},
        {"a marker that could hide others", "\xff\x64", 1, {0x70}},
    };
    for (const auto& c : cases) {
        Bytes data = *encodeImage(filled(64, 64, {9, 9, 9, 255}), ImageFormat::jpeg2000);
        std::ranges::copy(c.bytes, data.begin() + asText(data).find(c.marker) + c.offset);
        EXPECT_FALSE(decodeImage(data)) << c.name;
    }
}

TEST(ImageCodec, RefusesAJpeg2000BoxThatHoldsLessThanItsCodestreamsStart) {
    const Bytes good = *encodeImage(noise(16, 16), ImageFormat::jpeg2000);
    // A box starts with a 4-byte length, followed by its name.
    const std::size_t box = asText(good).find("jp2c") - 4;
    for (int size = 1; size < 12; ++size) {
        // Keeps the 8 bytes of the box's header and 4 of the codestream. Lengths 8 to 11 then
        // leave 0 to 3 bytes of content, and smaller ones do not even cover the header; 1
        // announces a 64-bit length instead.
        Bytes data(good.begin(), good.begin() + box + 12);
        data[box + 2] = 0;
        data[box + 3] = size;
        EXPECT_FALSE(decodeImage(data)) << size;
    }
}

TEST(ImageCodec, EncodesToASize) {
    const Bytes data = *encodeImageToSize(noise(200, 200), 20000);
    // Accepts 18900 to 20100 bytes, so the result may pass the wanted size slightly.
    EXPECT_NEAR(data.size(), 19500, 600);
    EXPECT_EQ(decodeImage(data)->width, 200);
    EXPECT_FALSE(encodeImageToSize({}, 20000));
}

// An RGB profile with a gamma of 1, in which a byte is proportional to the light.
Bytes linearLightProfile() {
    const cmsCIExyY white{0.3127, 0.3290, 1};
    const cmsCIExyYTRIPLE primaries{{0.68, 0.32, 1}, {0.265, 0.69, 1}, {0.15, 0.06, 1}};
    cmsToneCurve* linear = cmsBuildGamma(nullptr, 1);
    cmsToneCurve* curves[] = {linear, linear, linear};
    const cmsHPROFILE profile = cmsCreateRGBProfile(&white, &primaries, curves);
    Bytes data(4096);
    // Holds the room in the buffer on the way in and the bytes written on the way out.
    cmsUInt32Number size = data.size();
    cmsSaveProfileToMem(profile, data.data(), &size);
    cmsCloseProfile(profile);
    // The three channels share this one curve, so it is freed once.
    cmsFreeToneCurve(linear);
    data.resize(size);
    return data;
}

void insertSegment(Bytes& jpeg, int marker, std::string_view content) {
    Bytes segment;
    appendBigEndian(segment, marker, 2);
    // The length of a JPEG segment counts its own two bytes but not the marker.
    appendBigEndian(segment, content.size() + 2, 2);
    append(segment, asBytes(content));
    // Goes right behind the two bytes that open a JPEG, and so before any segment inserted
    // earlier.
    jpeg.insert(jpeg.begin() + 2, segment.begin(), segment.end());
}

TEST(ImageCodec, ACopyForSharingHasStandardColoursAndKeepsTheCameraData) {
    Bytes photo = *encodeImage(filled(16, 8, {128, 128, 128, 255}), ImageFormat::jpeg);
    // The explicit 14 is needed because the text holds a zero byte, at which it would otherwise
    // end. The two ones say that this is part 1 of 1.
    insertSegment(photo, 0xffe2, std::string("ICC_PROFILE\0\1\1", 14).append(asText(linearLightProfile())));
    insertSegment(photo, 0xffe1, "Exif: turned left");
    const TemporaryFolder folder;
    *replaceFile(folder.path() / "photo", photo);

    ASSERT_TRUE(copyImageForSharing(folder.path() / "photo", folder.path() / "copy"));
    const Bytes copy = *readFile(folder.path() / "copy");
    // Left unconverted, the grey would still read about 128.
    EXPECT_NEAR(decodeImage(copy)->at(3, 3)[1], 188, 2);  // half the light, in sRGB
    EXPECT_NE(asText(copy).find("Exif: turned left"), std::string::npos);
    EXPECT_EQ(asText(copy).find("ICC_PROFILE"), std::string::npos);
}

TEST(Image, ScalesDownInProportionWithoutTheColourOfTransparentPixels) {
    Image stripes = filled(100, 10, {200, 0, 0, 255});
    // Every second column becomes transparent green. Each pixel of the half-size picture then
    // averages two opaque and two transparent ones: red stays 200 and alpha is 510 / 4 = 127.
    for (int y = 0; y < 10; ++y)
        for (int x = 0; x < 100; x += 2) std::ranges::copy(Bytes{0, 255, 0, 0}, stripes.at(x, y));
    EXPECT_EQ(scaledToFit(stripes, 50), filled(50, 5, {200, 0, 0, 127}));
    // 10 * 2 / 100 is 0, which is raised to 1.
    EXPECT_EQ(scaledToFit(stripes, 2).height, 1);
    EXPECT_EQ(scaledToFit(stripes, 500), stripes);
}

TEST(Image, ComesOutOfAValueOnlyWhole) {
    EXPECT_EQ(unarchive<Image>(archive(noise(3, 2))), noise(3, 2));
    // 3 by 2 pixels need 24 bytes, so 23 is one short.
    EXPECT_FALSE(unarchive<Image>(archive(Image{3, 2, Bytes(23)})));
}

}  // namespace
