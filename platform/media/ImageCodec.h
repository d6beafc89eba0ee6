#pragma once

#include "platform/media/Image.h"
#include "platform/values/Files.h"

// Reading and writing of PNG, JPEG and JPEG 2000. For any thread.

enum class ImageFormat { png, jpeg, jpeg2000 };

inline constexpr std::int64_t photoPixelsMax = 64 << 20;

std::optional<ImageFormat> imageFormatOf(ByteView data);  // by the first bytes

// A header that promises more pixels is refused (POSIX 27) before any memory is taken for them. So is, with another
// code, data that is cut short.
Result<Image> decodeImage(ByteView data, std::int64_t pixelsMax = photoPixelsMax);

// PNG and JPEG 2000 lose nothing; JPEG has no transparency.
Result<Bytes> encodeImage(const Image& image, ImageFormat format);
// JPEG 2000 that gives up as much detail as it must to come near the size.
Result<Bytes> encodeImageToSize(const Image& image, std::size_t size);

// Writes a copy of the same format and size whose colours any device shows right: they are converted from the
// picture's own profile to sRGB. A photo keeps its camera data, and with it its orientation.
Result<void> copyImageForSharing(const Path& source, const Path& destination);
