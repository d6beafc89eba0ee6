#pragma once

#include <functional>
#include <memory>
#include <mutex>

#include "platform/values/Date.h"

// What the loggers need to know of the device's status; one for each program, for any of its queues. The daemon
// connects it to the status monitor at its start. Until then the link is enabled and there has been no quiet wake.
class MetricsStatus {
public:
    // Called on the queue of whoever logs.
    struct Sources {
        std::function<bool()> disableZPLK = [] { return false; };
        std::function<std::optional<Date>()> lastQuietWakeDate = [] { return std::nullopt; };
    };

    static std::shared_ptr<MetricsStatus> shared();

    void setSources(Sources sources);

    bool disableZPLK() const;
    std::optional<Date> lastQuietWakeDate() const;

private:
    Sources sources() const;

    mutable std::mutex mutex_;
    Sources sources_;
};
