#pragma once

#include "platform/power/SFPowerSource.h"
#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"

// Reports the device's power sources as they come, change and go. It reads what is published, and starts no program.
//
// Set the handlers, then activate it. From then on it lives on its queue. Handlers come there, never inside a call, and
// may invalidate or destroy it.
class SFPowerSourceMonitor {
public:
    enum ChangeFlag : std::uint32_t { chargeChanged = 1, detailsChanged = 2, anyChange = 0xFFFFFFFF };

    explicit SFPowerSourceMonitor(std::shared_ptr<Queue> queue = nullptr);  // by default the main queue

    std::uint32_t changeFlags = 0;  // which changes are reported
    std::function<void(const SFPowerSource&)> foundHandler, lostHandler;
    std::function<void(const SFPowerSource&, std::uint32_t changes)> changedHandler;
    Task invalidationHandler;

    // The completion comes first, then "found" for each source that exists.
    void activateWithCompletion(std::function<void(const Error&)> completion = {});
    void invalidate();  // after it only the invalidation handler runs, once

private:
    void look();
    void report(Task handler);

    const std::shared_ptr<Queue> queue_;
    std::vector<SFPowerSource> known_;
    Subscription factChanges_, storeChanges_;
    bool invalidated_ = false;
    Lifetime lifetime_;
};
