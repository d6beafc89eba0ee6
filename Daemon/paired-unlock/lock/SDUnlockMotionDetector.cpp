/*
 * Judges movement from acceleration samples, live activity changes and the recorded activities of
 * the last minutes. activate() subscribes to the first two and queries the third, and each signal
 * that may decide ends in handleMotionDetected(). The accelerometer and the recorded activities
 * set their own flags even when the preference lets the other decide. wristOnDate must be set
 * before activate(), or the history is not queried until checkActivityState() is called again.
 */
#include "Daemon/paired-unlock/lock/SDUnlockMotionDetector.h"

#include <algorithm>
#include <cmath>

#include "Daemon/status/Preferences.h"
#include "platform/queues/Engine.h"
#include "vuvidir/Logs.h"
#include "vuvidir/Queues.h"

namespace {

constexpr Duration accelerometerInterval = 1s, liveMotionDuration = 1s;
constexpr double accelerometerThreshold = 31, lookBackSeconds = 180, pastMotionSeconds = 3;

bool shouldUseAccelerometerMotion() { return booleanValueForPreference("PUUseAccelerometerMotion", false); }

// Gives the change along one axis in hundredths, with the fraction cut off. From 0 to -0.109 is
// 10.9 and counts as 10, so the same change on three axes makes 30 and stays below the threshold
// of 31.
double changeOfAxis(double base, double sample) {
    const double scaledBase = base * 100, scaledSample = sample * 100;
    return std::abs(std::trunc(scaledBase - scaledSample));
}

}  // namespace

SDUnlockMotionDetector::SDUnlockMotionDetector(std::shared_ptr<motion::Accelerometer> motionManager,
                                               std::shared_ptr<motion::ActivityManager> activityManager)
    : queue_(SFMainQueue()), motionManager_(std::move(motionManager)), activityManager_(std::move(activityManager)) {
    motionManager_->setUpdateInterval(accelerometerInterval);
}

void SDUnlockMotionDetector::activate() {
    queue_->assertCurrent();
    // After invalidate() both managers are null, so a late activation has to stop here.
    if (std::exchange(activateCalled_, true) || invalidateCalled_) return;
    // This strong capture keeps the detector alive until invalidate() cancels the subscription;
    // the activity updates below hold it only weakly.
    accelerometerUpdates_ = motionManager_->startUpdates(queue_, [self = shared_from_this()] {
        std::shared_ptr(self)->handleNewAccelerometerData();  // a copy, since a handler may end these updates
    });
    activityUpdates_ = activityManager_->startUpdates(
        queue_,
        weakly(this, [](auto& self, const motion::Activity& activity) { self.handleActivityDetected(activity); }));
    paired_unlock_log.notice("Motion detector activated");
    checkActivityState();
}

void SDUnlockMotionDetector::invalidate() {
    queue_->assertCurrent();
    if (std::exchange(invalidateCalled_, true)) return;
    // Cancelling the accelerometer updates drops the reference that they hold, which may be the
    // last, so this one keeps the members valid to the end.
    const auto self = shared_from_this();
    motionDetected = false;
    accelerometerUpdates_.cancel();
    motionManager_.reset();
    activityUpdates_.cancel();
    activityManager_.reset();
    if (const Task handler = std::exchange(invalidationHandler, nullptr)) handler();
}

void SDUnlockMotionDetector::handleNewAccelerometerData() {
    const motion::Acceleration sample = motionManager_->latestSample();
    // The first sample stays the base, so a slow turn adds up over many samples instead of
    // vanishing between neighbours.
    if (!baseAcceleration_) {
        baseAcceleration_ = sample;
        return;
    }
    const motion::Acceleration& base = *baseAcceleration_;
    const double change =
        changeOfAxis(base.x, sample.x) + changeOfAxis(base.y, sample.y) + changeOfAxis(base.z, sample.z);
    paired_unlock_log.notice("Accelerometer changed (base: (%@), new: (%@), diff: %.0f)", base, sample, change);
    if (change < accelerometerThreshold) return;

    paired_unlock_log.notice("Accelerometer motion detected with sum change: %.0f", change);
    accelerometerMotion = true;
    if (!shouldUseAccelerometerMotion()) return;
    auto_unlock_log.notice("Using accelerometer motion");
    handleMotionDetected();
}

void SDUnlockMotionDetector::handleActivityDetected(const motion::Activity& activity) {
    paired_unlock_log.notice("Activity changed %@", activity);
    // A low-confidence activity neither starts the timer nor stops a running one. Since a fired
    // timer stays in place, a wearer who keeps moving does not start another.
    if (activity.stationary && motionTimer_) {
        paired_unlock_log.notice("Invalidating motion timer");
        motionTimer_.reset();
    } else if (!activity.stationary && activity.confidence != motion::Confidence::low && !motionTimer_) {
        paired_unlock_log.notice("Restarting motion timer");
        motionTimer_.emplace(queue_, weakly(this, [](SDUnlockMotionDetector& self) {
                                 paired_unlock_log.notice("Motion timer fired");
                                 self.handleMotionDetected();
                             }));
        motionTimer_->arm(liveMotionDuration);
    }
}

void SDUnlockMotionDetector::checkActivityState() {
    queue_->assertCurrent();
    if (!wristOnDate) return paired_unlock_log.notice("Device off wrist, not checking past activity state");
    if (!activityManager_) return;
    // Movement from before the device was put on must not count. Worn for 60 seconds, it asks
    // about 60; worn for 200, about 180.
    const Date now = queue_->engine.wallTime(), start = std::max(now.plusSeconds(-lookBackSeconds), *wristOnDate);
    paired_unlock_log.notice("Start date %@", start);
    activityManager_->queryActivities(
        start, now, queue_, weakly(this, [](auto& self, const Result<std::vector<motion::Activity>>& activities) {
            paired_unlock_log.notice("Motion activity error %@", activities.error());
            // A failed query counts as an empty history.
            self.handlePastActivities(activities.valueOr({}));
        }));
}

void SDUnlockMotionDetector::handlePastActivities(const std::vector<motion::Activity>& activities) {
    paired_unlock_log.notice("Past motion activities %@", activities.size());
    std::optional<Date> motionStart;
    // Expects the activities oldest first. motionStart marks where an unbroken run of confident
    // movement began, and a later entry of the run shows that it lasted at least until then.
    for (const motion::Activity& activity : activities) {
        const bool moves = activity.walking || activity.running || activity.inVehicle || activity.cycling;
        if (!moves || activity.confidence == motion::Confidence::low) {
            motionStart.reset();
            continue;
        }
        if (!motionStart) motionStart = activity.startDate;
        paired_unlock_log.notice("Comparing motion dates (motion start: %@, current: %@)", motionStart,
                                 activity.startDate);
        comparePastMotion(*motionStart, activity.startDate);
    }
    const Date now = queue_->engine.wallTime();
    paired_unlock_log.notice("Comparing motion date to now (motion start: %@, now: %@)", motionStart, now);
    // The last activity is taken to go on until now, so walking that began 4 seconds ago counts
    // even with no entry after it.
    if (motionStart) comparePastMotion(*motionStart, now);
}

void SDUnlockMotionDetector::comparePastMotion(Date motionStart, Date until) {
    if (until.secondsSince(motionStart) <= pastMotionSeconds) return;
    activityMotion = true;
    paired_unlock_log.notice("Acitivity motion detected");
    if (shouldUseAccelerometerMotion()) return;
    paired_unlock_log.notice("Using acitivity motion");
    handleMotionDetected();
}

void SDUnlockMotionDetector::handleMotionDetected() {
    paired_unlock_log.notice("Detected motion");
    motionDetected = true;
    // Taken out before the call, so that a second signal finds no handler.
    if (const Task handler = std::exchange(motionDetectedHandler, nullptr)) handler();
}
