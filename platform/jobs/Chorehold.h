#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"
#include "platform/values/Value.h"

// A job's attributes. Times are seconds since 2001.
inline constexpr std::string_view kChoreholdJobWindowStartTime = "kChoreholdJobWindowStartTime",
                                  kChoreholdJobWindowEndTime = "kChoreholdJobWindowEndTime",
                                  kChoreholdPowerPluggedinTime = "kChoreholdPowerPluggedinTime",
                                  kChoreholdNetworkRequired = "kChoreholdNetworkRequired",
                                  kChoreholdCellularAllowed = "kChoreholdCellularAllowed",
                                  kChoreholdAllowedDuringRoaming = "kChoreholdAllowedDuringRoaming",
                                  kChoreholdRequiredBatteryLevel = "kChoreholdRequiredBatteryLevel";
// An event's.
inline constexpr std::string_view kChoreholdJobStatus = "kChoreholdJobStatus",
                                  kChoreholdJobExpired = "kChoreholdJobExpired";
inline constexpr std::int64_t kChoreholdJobRefused = 1, kChoreholdJobDue = 2;

// The program's jobs (Jobs.h) as dictionaries of attributes. A job gives one event, and is then gone.
// Lives on its queue, where the events come.
class Chorehold {
public:
    using Handler = std::function<void(const std::string& name, const Dictionary& event)>;

    Chorehold(std::shared_ptr<Queue> queue, Handler handler);

    void addJob(const std::string& name, const Dictionary& attributes);
    void removeJob(const std::string& name);
    std::optional<Dictionary> copyJob(const std::string& name) const;

private:
    const std::shared_ptr<Queue> queue_;
    const Handler handler_;
    Subscription runs_;
    Lifetime lifetime_;
};
