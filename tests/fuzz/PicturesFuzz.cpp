// Pictures in any format, as a contact, a message, an album or a request brings them.
#include "platform/media/Formats.h"
#include "platform/media/Photo.h"
#include "platform/values/Check.h"
#include "tests/fuzz/Readers.h"

namespace {

void readPicture(ByteView bytes) {
    constexpr std::int64_t sideMax = 64, pixelsMax = 1 << 16;
    static_cast<void>(pixelSizeOf(bytes));
    const Result<Image> image = decodeImage(bytes, pixelsMax);
    if (!image) return;
    CHECK(image->isWhole() && image->width * image->height <= pixelsMax);
    if (const Result<Photo> photo = decodePhoto(bytes, {sideMax, sideMax}))
        CHECK(photo->image.isWhole() && photo->image.width <= sideMax && photo->image.height <= sideMax);
}

}  // namespace

std::vector<Reader> readers() {
    const Image image = Image::blank(5, 3);
    const Bytes turned = *fromHex("45786966000049492a00080000000100120103000100000006000000");  // camera data
    return {{readPicture,
             {*encodeImage(image, ImageFormat::png), *encodeImage(image, ImageFormat::jpeg),
              *encodeImage(image, ImageFormat::jpeg2000), *formats::encodeJpeg(image, turned)}}};
}
