#pragma once

#include "platform/queues/Lifetime.h"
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

// Converts media into formats that a receiver can use. This platform has no transcoder: unless a program publishes
// one, no conversion is needed and all media go as they are.
struct MediaConversionManager {
    using Capabilities = std::optional<MediaCapabilities>;

    virtual ~MediaConversionManager() = default;
    virtual MediaCompatibility preflight(const MediaSource& source, const Capabilities& receiver) = 0;
    // Writes the result into the folder, unless the subscription ends first. The callbacks come later, on the caller's
    // queue.
    virtual Subscription enqueue(const MediaSource& source, const Capabilities& receiver, const Path& folder,
                                 std::function<void(double fraction)> progressed,
                                 std::function<void(const Result<Path>&)> done) = 0;
};

// The photo in a photo-and-video bundle; nothing for what is no such bundle.
std::optional<Path> stillImageOfBundle(const Path& bundle);
