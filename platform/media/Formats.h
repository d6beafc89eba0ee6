#pragma once

#include <algorithm>
#include <climits>

#include "platform/media/Image.h"
#include "platform/values/Result.h"

// The codecs behind ImageCodec.h, one file for each library.
namespace formats {

struct Picture {
    Image image;
    Bytes colourProfile, cameraData;  // ICC and Exif; empty where there is none
};

// Of any of the formats. A picture whose longer side is at least twice `longerSideMin` comes smaller, by a whole
// number, but not below that: so one that is only looked at takes little time and memory, whatever its header says.
Result<Picture> decode(ByteView data, std::int64_t pixelsMax, int longerSideMin = INT_MAX);
Result<void> convertToStandardColours(Picture& picture);

Error broken(std::string_view format);
Result<void> checkSize(std::uint32_t width, std::uint32_t height, std::int64_t pixelsMax);
inline int timesSmaller(int width, int height, int longerSideMin) {
    return std::max(1, std::max(width, height) / longerSideMin);
}
inline constexpr std::int64_t undividedPixelsMax = 8 << 20;  // where a smaller picture is wanted and cannot be had

Result<Picture> decodePng(ByteView data, std::int64_t pixelsMax, int longerSideMin);
Result<Bytes> encodePng(const Image& image);

Result<Picture> decodeJpeg(ByteView data, std::int64_t pixelsMax, int longerSideMin);
Result<Bytes> encodeJpeg(const Image& image, ByteView cameraData, int quality = 92);

struct Codestream {
    ByteView data;
    int width = 0, height = 0;
    int levels = INT_MAX;  // how often its sides can be halved
};
// The one in a JPEG 2000 file, if all its headers ask for no more memory than a picture of that size needs.
Result<Codestream> checkedCodestream(ByteView data, std::int64_t pixelsMax);
Result<Picture> decodeJpeg2000(ByteView data, std::int64_t pixelsMax, int longerSideMin);
Result<Bytes> encodeJpeg2000(const Image& image, std::optional<std::size_t> size);

inline constexpr std::string_view jpeg2000FileStart{"\0\0\0\x0cjP  \r\n\x87\n", 12};
inline constexpr std::string_view jpeg2000CodestreamStart = "\xff\x4f\xff\x51";

}  // namespace formats
