#pragma once

#include "platform/power/SFPowerSource.h"
#include "vuvidir/BrambleCoalescer.h"

class SDPowerSourceManager;

// The power source of an accessory that is known only from its advertisements: it ends when they have stopped for a
// while. Lives on its queue. Destroying it withdraws the source too, without the handler.
class SDBLEPowerSourceContainer {
public:
    static constexpr Duration idleTime = 30s;
    static constexpr int statusInvalidated = -6703;

    SDBLEPowerSourceContainer(SFPowerSource powerSource, std::shared_ptr<Queue> queue);
    ~SDBLEPowerSourceContainer();

    SFPowerSource powerSource;  // others see a change after publish()
    // Runs once, at the end of invalidate(), and may destroy the container.
    void setInvalidationHandler(Task handler) { invalidationHandler_ = std::move(handler); }

    void trigger();  // keeps it alive for another idleTime
    int publish();   // triggers too
    bool isPublished() const { return published_.has_value(); }
    void invalidate();

    std::string description() const;

private:
    void withdraw();

    const std::shared_ptr<SDPowerSourceManager> manager_;
    std::optional<SFPowerSource> published_;
    Task invalidationHandler_;
    bool invalidated_ = false;
    BrambleCoalescer idle_;
};
