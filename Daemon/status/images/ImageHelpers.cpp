/*
 * Encodes pictures for sending and decodes received bytes, turning each failure into a log line
 * and an empty optional. Both decoders go through createImage(), which differs for them in the
 * accepted format and the pixel limit.
 */
#include "Daemon/status/images/ImageHelpers.h"

#include "platform/media/ImageCodec.h"
#include "vuvidir/Logs.h"

namespace {

constexpr int iconSideMax = 540;
constexpr std::int64_t peerIconPixelsMax = 1024 * 1024;

// The format is found from the bytes themselves and checked before decoding, so data of an
// unwanted format never reaches decodeImage(). An empty required accepts each format that
// imageFormatOf() recognises.
std::optional<Image> createImage(ByteView data, std::optional<ImageFormat> required, std::int64_t pixelsMax) {
    const auto format = imageFormatOf(data);
    if (!format) {
        daemon_log.error("createImageWithData::ImageSourceCreateWithData returned NULL");
        return {};
    }
    if (required && format != required) {
        daemon_log.error("createImageWithData::ImageSourceGetType image format invalid");
        return {};
    }
    auto image = decodeImage(data, pixelsMax);
    if (image) return *std::move(image);
    daemon_log.error("createImageWithData::ImageSourceGetCount returned zero (%@)", image.error());
    return {};
}

}  // namespace

std::optional<Bytes> copyImageData(const Image& image, std::size_t requestedSize) {
    // The size 0 selects plain JPEG 2000 encoding instead of a target of zero bytes.
    auto data = requestedSize ? encodeImageToSize(image, requestedSize) : encodeImage(image, ImageFormat::jpeg2000);
    if (data) return *std::move(data);
    daemon_log.error("copyImageData failed %@", data.error());
    return {};
}

std::optional<Bytes> createImageDataWithSize(const Image& image, std::size_t requestedSize) {
    return copyImageData(scaledToFit(image, iconSideMax), requestedSize);
}

std::optional<Image> createImageWithData(ByteView data) { return createImage(data, std::nullopt, photoPixelsMax); }

std::optional<Image> createImageWithJPEG2000Data(ByteView data) {
    return createImage(data, ImageFormat::jpeg2000, peerIconPixelsMax);
}
