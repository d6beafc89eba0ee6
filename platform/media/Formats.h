#pragma once

#include "platform/media/Image.h"
#include "platform/values/Result.h"

// The codecs behind ImageCodec.h, one file for each library.
namespace formats {

struct Picture {
    Image image;
    Bytes colourProfile, cameraData;  // ICC and Exif; empty where there is none
};

Result<Picture> decode(ByteView data, std::int64_t pixelsMax);  // of any of the formats
Result<void> convertToStandardColours(Picture& picture);

Error broken(std::string_view format);
Result<void> checkSize(std::uint32_t width, std::uint32_t height, std::int64_t pixelsMax);

Result<Picture> decodePng(ByteView data, std::int64_t pixelsMax);
Result<Bytes> encodePng(const Image& image);

Result<Picture> decodeJpeg(ByteView data, std::int64_t pixelsMax);
Result<Bytes> encodeJpeg(const Image& image, ByteView cameraData, int quality = 92);

// The codestream in a JPEG 2000 file, if all its headers ask for no more memory than a picture of that size needs.
Result<ByteView> checkedCodestream(ByteView data, std::int64_t pixelsMax);
Result<Picture> decodeJpeg2000(ByteView data, std::int64_t pixelsMax);
Result<Bytes> encodeJpeg2000(const Image& image, std::optional<std::size_t> size);

inline constexpr std::string_view jpeg2000FileStart{"\0\0\0\x0cjP  \r\n\x87\n", 12};
inline constexpr std::string_view jpeg2000CodestreamStart = "\xff\x4f\xff\x51";

}  // namespace formats
