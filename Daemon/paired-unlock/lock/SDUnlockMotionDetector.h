#pragma once

#include "platform/queues/Timer.h"
#include "platform/sensors/Motion.h"

// Nothing makes one yet. It decides whether the wearer has moved since putting the device on. A moving activity that
// lasts decides always; beside it a preference lets either the accelerometer or the recent activities decide. Lives on
// the main queue, and keeps itself alive from activate() until invalidate().
class SDUnlockMotionDetector : public std::enable_shared_from_this<SDUnlockMotionDetector> {
public:
    SDUnlockMotionDetector(std::shared_ptr<motion::Accelerometer> motionManager,
                           std::shared_ptr<motion::ActivityManager> activityManager);

    // Only the first call of each does anything.
    void activate();
    void invalidate();
    void checkActivityState();

    Task motionDetectedHandler, invalidationHandler;  // each is called at most once
    std::optional<Date> wristOnDate;

    // What has been seen so far, also by the test that may not decide.
    bool motionDetected = false, accelerometerMotion = false, activityMotion = false;

private:
    void handleNewAccelerometerData();
    void handleActivityDetected(const motion::Activity& activity);
    void handlePastActivities(const std::vector<motion::Activity>& activities);
    void comparePastMotion(Date motionStart, Date until);
    void handleMotionDetected();

    const std::shared_ptr<Queue> queue_;
    std::shared_ptr<motion::Accelerometer> motionManager_;
    std::shared_ptr<motion::ActivityManager> activityManager_;
    Subscription accelerometerUpdates_, activityUpdates_;
    bool activateCalled_ = false, invalidateCalled_ = false;
    std::optional<motion::Acceleration> baseAcceleration_;
    std::optional<Timer> motionTimer_;  // one that has fired stays until the wearer is stationary
};
