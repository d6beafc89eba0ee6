#pragma once

#include "platform/values/Files.h"

// The photo library's view of photos and videos that go to another device. For any thread.

// The formats that a device can use. Between devices they travel as opaque data.
struct MediaCapabilities {
    bool heifImages = false, hevcVideos = false;

    static MediaCapabilities ofThisDevice();
    Bytes opaqueData() const;
    static std::optional<MediaCapabilities> fromOpaqueData(ByteView data);
    bool operator==(const MediaCapabilities&) const = default;
};

// A photo, a video, or a bundle of both.
struct MediaSource {
    Path file;
    std::string type;
    bool containsHEIFImage = false, containsHEVCVideo = false;  // of a bundle only the still image is looked at

    static std::optional<MediaSource> open(const Path& file);  // nothing for any other file
};

enum class MediaCompatibility { noConversionNeeded = 1, conversionNeeded = 2 };

// Whether a source must be converted for a receiver. This platform has no transcoder, so all media go as they are.
MediaCompatibility preflightConversion(const MediaSource& source, const std::optional<MediaCapabilities>& receiver);

// The photo in a photo-and-video bundle; nothing for what is no such bundle.
std::optional<Path> stillImageOfBundle(const Path& bundle);
