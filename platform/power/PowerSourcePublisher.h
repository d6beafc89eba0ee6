#pragma once

#include "platform/power/SFPowerSource.h"
#include "platform/warden/WardenHold.h"

inline constexpr std::size_t publishedPowerSourcesMax = 64;  // on a device

// Publishing answers 0, one of these, or the last for any other failure.
inline constexpr int kPowerSourceMalformed = -6705, kPowerSourceNoRoom = -6728, kPowerSourceNotPublished = -6700;

// Shows one power source to all programs of the device, until this object or its program ends. After a death of wardend
// it publishes the source again. Lives on its queue.
class PowerSourcePublisher {
public:
    explicit PowerSourcePublisher(std::shared_ptr<Queue> queue);

    // The first call publishes, later ones replace; after a failure the source stays as it was. Waits for wardend.
    int publish(const SFPowerSource& source);
    const std::optional<SFPowerSource>& published() const { return published_; }

private:
    std::optional<SFPowerSource> published_;
    WardenHold hold_;
};
