#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/values/Files.h"

// The photo library's view of photos and videos that go to another device. For any thread.

// The formats that a device can use. Between devices they travel as opaque data.
struct MediaCapabilities {
    bool heifImages = false, hevcVideos = false;

    static MediaCapabilities ofThisDevice();  // on a queue of a program
    Bytes opaqueData() const;
    static std::optional<MediaCapabilities> fromOpaqueData(ByteView data);
    bool operator==(const MediaCapabilities&) const = default;
};

// A photo, a video, or a bundle of both.
struct MediaSource {
    Path file;
    std::string type;
    bool containsHEIFImage = false, containsHEVCVideo = false;

    static std::optional<MediaSource> open(const Path& file);              // nothing for any other file
    bool isShownBy(const std::optional<MediaCapabilities>& device) const;  // one that names none shows neither format
};

enum class MediaCompatibility { noConversionNeeded = 1, conversionNeeded = 2 };

inline constexpr std::string_view mediaConversionErrorDomain = "MediaConversion";
enum MediaConversionError : std::int64_t { kMediaConversionFailed = 1, kMediaConversionUnavailable = 2 };

// Converts media into formats that a receiver can use. Called on the main queue.
struct MediaConversionManager {
    using Capabilities = std::optional<MediaCapabilities>;

    virtual ~MediaConversionManager() = default;

    static std::shared_ptr<MediaConversionManager> current();  // the one that a test has published, else the system's

    virtual MediaCompatibility preflight(const MediaSource& source, const Capabilities& receiver) = 0;
    // Writes the result into the folder, unless the subscription ends first. The callbacks come later.
    virtual Subscription enqueue(const MediaSource& source, const Capabilities& receiver, const Path& folder,
                                 std::function<void(double fraction)> progressed,
                                 std::function<void(const Result<Path>&)> done) = 0;
};

// The parts of a photo-and-video bundle; nothing for what is no such bundle.
std::optional<Path> stillImageOfBundle(const Path& bundle);
std::optional<Path> videoOfBundle(const Path& bundle);
