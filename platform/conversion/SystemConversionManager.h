#pragma once

#include <list>

#include "platform/conversion/MediaConverter.h"

// Converts with the tools of a Linux computer: a HEIF image to a JPEG by `heif-convert`, an HEVC video to H.264 by
// `ffmpeg`. Two conversions run at once, and the others wait in order. Lives on the main queue, in a shared_ptr.
class SystemConversionManager final : public MediaConversionManager,
                                      public std::enable_shared_from_this<SystemConversionManager> {
public:
    MediaCompatibility preflight(const MediaSource& source, const Capabilities& receiver) override;
    Subscription enqueue(const MediaSource& source, const Capabilities& receiver, const Path& folder,
                         std::function<void(double fraction)> progressed,
                         std::function<void(const Result<Path>&)> done) override;

private:
    class Conversion;

    void remove(const Conversion* conversion);
    void startWaitingLater();

    std::list<std::shared_ptr<Conversion>> conversions_;  // those that run come first
};
