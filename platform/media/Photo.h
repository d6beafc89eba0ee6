#pragma once

#include "platform/media/ImageCodec.h"

// Pictures as people want to see and send them: upright, and no larger than need be. For any thread.

struct PixelSize {
    std::int64_t width = 0, height = 0;  // 0: not known

    bool operator==(const PixelSize&) const = default;
};

// What the header of a PNG, JPEG, GIF or HEIF picture says, before any turning. Nothing is decoded.
inline constexpr std::size_t imageHeadSize = 1 << 20;
PixelSize pixelSizeOf(ByteView head);
PixelSize pixelSizeOfImageFile(const Path& path);

// For a JPEG whose pixels stand upright, though its camera data would turn them.
Result<void> setUpright(const Path& jpeg);

struct Photo {
    Image image;
    bool wasChanged = false;  // turned or scaled
};
// Turned as its camera data says, in standard colours, and scaled down to fit the bounds. Refuses as decodeImage().
Result<Photo> decodePhoto(ByteView data, PixelSize bounds);

// A JPEG, with white for what is transparent, that gives up quality and then pixels until it is no larger than that.
// POSIX 27 where no picture would be left.
Result<Bytes> squeezedJpeg(Image image, std::size_t sizeMax);
