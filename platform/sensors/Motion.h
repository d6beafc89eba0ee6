#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"
#include "platform/values/Result.h"

// A device's motion sensors. Handlers come on the given queue, never from inside a call, and not after their
// subscription has ended. No simulated device has them.
namespace motion {

struct Acceleration {
    double x = 0, y = 0, z = 0;  // in g

    std::string description() const;
};

struct Accelerometer {
    virtual ~Accelerometer() = default;

    virtual void setUpdateInterval(Duration interval) = 0;
    virtual Acceleration latestSample() const = 0;
    virtual Subscription startUpdates(std::shared_ptr<Queue> queue, Task updated) = 0;
};

enum class Confidence { low, medium, high };

// What the wearer does from that date on. Several flags may be set, or none.
struct Activity {
    Date startDate;
    Confidence confidence = Confidence::low;
    bool stationary = false, walking = false, running = false, inVehicle = false, cycling = false;

    std::string description() const;
};

struct ActivityManager {
    virtual ~ActivityManager() = default;

    virtual Subscription startUpdates(std::shared_ptr<Queue> queue, std::function<void(const Activity&)> changed) = 0;
    // The oldest first.
    virtual void queryActivities(Date from, Date to, std::shared_ptr<Queue> queue,
                                 std::function<void(const Result<std::vector<Activity>>&)> completion) = 0;
};

}  // namespace motion
