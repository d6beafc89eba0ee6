/*
 * Checks the icon path from scaling to decoding, and the stricter limits for a peer's picture.
 */
#include "Daemon/status/images/ImageHelpers.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "platform/media/ImageCodec.h"

namespace {

TEST(ImageHelpers, AnIconIsScaledAndKeptToItsSize) {
    Image photo = Image::blank(1080, 200);
    // Noise hardly compresses, so the encoder has to work to meet the requested size.
    std::ranges::generate(photo.pixels, std::mt19937());
    const Bytes data = createImageDataWithSize(photo, 32768).value();
    EXPECT_NEAR(data.size(), 32000, 800);
    const Image icon = createImageWithJPEG2000Data(data).value();
    EXPECT_EQ(std::pair(icon.width, icon.height), std::pair(540, 100));
}

TEST(ImageHelpers, OfAPeerOnlySmallJpeg2000IsDecoded) {
    // The first is small but PNG; the second is JPEG 2000 with 1025 * 1024 = 1,049,600 pixels,
    // 1,024 over the limit.
    for (const Bytes& data :
         {*encodeImage(Image::blank(4, 4), ImageFormat::png), copyImageData(Image::blank(1025, 1024)).value()}) {
        EXPECT_TRUE(createImageWithData(data));
        EXPECT_FALSE(createImageWithJPEG2000Data(data));
    }
    EXPECT_FALSE(createImageWithData({}));
}

}  // namespace
