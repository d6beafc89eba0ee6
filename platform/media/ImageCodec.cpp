/*
 * Picks the codec for a picture, by its first bytes when reading and by the wanted format when
 * writing, and leaves the work to the functions of that format. Copying for sharing chains it all:
 * read, decode, convert the colours, encode in the format found, replace the destination. Each TRY
 * returns at the first failure, so the destination is touched only when the new data is complete.
 */
#include "platform/media/ImageCodec.h"

#include <lcms2.h>

#include "platform/media/Formats.h"

using namespace formats;

namespace {

// JPEG 2000 has two entries because it comes both as a file of boxes and as a bare codestream.
constexpr std::pair<std::string_view, ImageFormat> signatures[] = {
    {"\x89PNG\r\n\x1a\n", ImageFormat::png},
    {"\xff\xd8\xff", ImageFormat::jpeg},
    {jpeg2000FileStart, ImageFormat::jpeg2000},
    {jpeg2000CodestreamStart, ImageFormat::jpeg2000},
};

// Camera data is passed on for JPEG only; with the other formats it is dropped.
Result<Bytes> encode(const Image& image, ImageFormat format, ByteView cameraData) {
    if (!image.isWhole()) return posixError(posix::invalidArgument);
    if (format == ImageFormat::png) return encodePng(image);
    if (format == ImageFormat::jpeg) return encodeJpeg(image, cameraData);
    return encodeJpeg2000(image, std::nullopt);
}

}  // namespace

Result<Picture> formats::decode(ByteView data, std::int64_t pixelsMax, int longerSideMin) {
    const auto format = imageFormatOf(data);
    if (!format) return posixError(posix::notSupported, "Not a known kind of picture");
    if (format == ImageFormat::png) return decodePng(data, pixelsMax, longerSideMin);
    if (format == ImageFormat::jpeg) return decodeJpeg(data, pixelsMax, longerSideMin);
    return decodeJpeg2000(data, pixelsMax, longerSideMin);
}

Result<void> formats::convertToStandardColours(Picture& picture) {
    // Without a profile the pixels are left as they are and count as sRGB.
    if (picture.colourProfile.empty()) return {};
    using Profile = std::unique_ptr<void, decltype(&cmsCloseProfile)>;
    const Profile own(cmsOpenProfileFromMem(picture.colourProfile.data(), picture.colourProfile.size()),
                      cmsCloseProfile);
    const Profile standard(cmsCreate_sRGBProfile(), cmsCloseProfile);
    // Null when the profile cannot be read, and also when it does not describe RGB colours, such
    // as one for CMYK.
    const cmsHTRANSFORM transform =
        own ? cmsCreateTransform(own.get(), TYPE_RGBA_8, standard.get(), TYPE_RGBA_8, INTENT_PERCEPTUAL, 0) : nullptr;
    if (!transform) return broken("colour profile");
    Bytes& pixels = picture.image.pixels;
    // Converts in place and counts pixels, not bytes. Without cmsFLAGS_COPY_ALPHA the library
    // leaves the fourth channel alone, so the alpha values stay.
    cmsDoTransform(transform, pixels.data(), pixels.data(), pixels.size() / Image::channels);
    cmsDeleteTransform(transform);
    return {};
}

Error formats::broken(std::string_view format) {
    return posixError(posix::badMessage, "Broken or unsupported " + std::string(format));
}

Result<void> formats::checkSize(std::uint32_t width, std::uint32_t height, std::int64_t pixelsMax) {
    if (width == 0 || height == 0) return broken("picture");
    // Widened before multiplying: 65536 by 65536 would wrap to 0 in 32 bits and pass.
    if (std::uint64_t{width} * height > static_cast<std::uint64_t>(pixelsMax))
        return posixError(posix::fileTooLarge, "The picture has too many pixels");
    return {};
}

std::optional<ImageFormat> imageFormatOf(ByteView data) {
    for (const auto& [signature, format] : signatures)
        if (asText(data).starts_with(signature)) return format;
    return {};
}

// longerSideMin stays at INT_MAX, for which timesSmaller() gives 1, so the picture comes in full
// size.
Result<Image> decodeImage(ByteView data, std::int64_t pixelsMax) { return TRY(decode(data, pixelsMax)).image; }

Result<Bytes> encodeImage(const Image& image, ImageFormat format) { return encode(image, format, {}); }

Result<Bytes> encodeImageToSize(const Image& image, std::size_t size) {
    if (!image.isWhole() || size == 0) return posixError(posix::invalidArgument);
    return encodeJpeg2000(image, size);
}

Result<void> copyImageForSharing(const Path& source, const Path& destination) {
    const Bytes data = TRY(readFile(source));
    Picture picture = TRY(decode(data, photoPixelsMax));
    TRY(convertToStandardColours(picture));
    // The format can be dereferenced because decode() has already refused data without one. The
    // old profile is not handed on, so the pixels must have been converted by now.
    return replaceFile(destination, TRY(encode(picture.image, *imageFormatOf(data), picture.cameraData)));
}
