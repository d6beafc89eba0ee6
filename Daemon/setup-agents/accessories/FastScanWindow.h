#pragma once

#include "vuvidir/SFDeviceDiscovery.h"

// Lets a discovery hear every advertisement for 10 s, while headphones are close but not yet close enough. After a
// window that led to no card the next waits 100 s. Lives on the agent's queue.
class FastScanWindow {
public:
    enum class Next { afterPause, atOnce };

    FastScanWindow(std::shared_ptr<Queue> queue, std::optional<SFDeviceDiscovery>& discovery);

    void start(const SFDevice& candidate);  // while the discovery runs
    void stop(const char* reason, Next next);
    bool isOpen() const { return open_; }

private:
    void reportPowerUse(const char* state) const;

    const std::shared_ptr<Queue> queue_;
    std::optional<SFDeviceDiscovery>& discovery_;
    bool open_ = false;
    std::optional<Instant> lastEnd_;
    Timer timer_;
};
