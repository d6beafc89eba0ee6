/*
 * Drives the motion detector with scripted sensors in a test world whose clock the tests advance.
 * Wearer sets the preference, builds the detector and counts its reports, while Sensors keeps the
 * handlers that the detector subscribes, so that a test can call them as the hardware would. The
 * cases sit close to the limits: 31 hundredths, 3 seconds, 180 seconds and the 1 second of the
 * timer.
 */
#include "Daemon/paired-unlock/lock/SDUnlockMotionDetector.h"

#include <gtest/gtest.h>

#include "platform/testing/TestWorld.h"

namespace {

using motion::Activity;
using enum motion::Confidence;

// One object plays both sensors and is passed for both constructor arguments. Cancelling a
// subscription empties its handler, which shows a test that the detector has let go.
struct Sensors final : motion::Accelerometer, motion::ActivityManager {
    void setUpdateInterval(Duration) override {}
    motion::Acceleration latestSample() const override { return sample; }
    Subscription startUpdates(std::shared_ptr<Queue>, Task handler) override {
        sampled = std::move(handler);
        return Subscription([this] { sampled = nullptr; });
    }
    Subscription startUpdates(std::shared_ptr<Queue>, std::function<void(const Activity&)> handler) override {
        changed = std::move(handler);
        return Subscription([this] { changed = nullptr; });
    }
    void queryActivities(Date from, Date to, std::shared_ptr<Queue> queue,
                         std::function<void(const Result<std::vector<Activity>>&)> completion) override {
        queriedSeconds.push_back(to.secondsSince(from));
        // Answers in a later turn of the queue, with the history as it is by then.
        queue->async([=, this] { completion(history); });
    }

    motion::Acceleration sample;
    std::vector<Activity> history;
    std::vector<double> queriedSeconds;
    Task sampled;
    std::function<void(const Activity&)> changed;
};

struct Wearer {
    Wearer(bool usesAccelerometer, std::optional<double> wornSeconds) {
        watch.setPreference("PUUseAccelerometerMotion", usesAccelerometer);
        // Made inside the device, because the constructor asks for the main queue.
        detector = watch.run([&] { return std::make_shared<SDUnlockMotionDetector>(sensors, sensors); });
        detector->motionDetectedHandler = [this] { ++reports; };
        if (wornSeconds) detector->wristOnDate = ago(*wornSeconds);
    }
    ~Wearer() {
        // Without invalidate() the accelerometer handler in Sensors would keep the detector alive.
        // The exchange holds it in a temporary until the call returns.
        run([&] { std::exchange(detector, nullptr)->invalidate(); });
    }

    Date ago(double seconds) const { return world.engine.wallTime().plusSeconds(-seconds); }
    void run(const Task& task) {
        watch.run(task);
        // Lets queued work finish, such as the answer to a history query, before the test looks at
        // the result.
        world.settle();
    }
    void activate() {
        run([&] { detector->activate(); });
    }

    int reports = 0;
    const std::shared_ptr<Sensors> sensors = std::make_shared<Sensors>();
    TestWorld world;
    TestDevice& watch = world.addDevice();
    std::shared_ptr<SDUnlockMotionDetector> detector;
};

TEST(MotionDetector, ComparesEachSampleWithTheFirst) {
    for (const bool decides : {false, true}) {
        Wearer wearer(decides, {});
        wearer.activate();
        // The first sample becomes the base. Against it the second gives 20 + 10 = 30, the third
        // 10 + 10 + 10 because each 10.9 is cut, and the fourth 21 + 10 = 31, which is enough.
        const std::pair<motion::Acceleration, bool> samples[] = {{{0, 0, -1}, false},
                                                                 {{0.2, 0.1, -1}, false},
                                                                 {{-0.109, 0.109, -1.109}, false},
                                                                 {{0.21, 0.1, -1}, true},
                                                                 {{0.25, 0.1, -1}, true}};
        for (const auto& [sample, moved] : samples) {
            wearer.sensors->sample = sample;
            wearer.run(wearer.sensors->sampled);
            EXPECT_EQ(wearer.detector->accelerometerMotion, moved) << sample.description();
        }
        // Two samples reach the threshold, yet there is at most one report.
        EXPECT_EQ(wearer.reports, decides ? 1 : 0);
    }
}

TEST(MotionDetector, FindsMoreThanThreeSecondsOfMovingInThePast) {
    struct Entry {
        double secondsAgo;
        bool walking;
        motion::Confidence confidence = high;
    };
    // The first run lasts exactly 3 seconds, which is too short, and the second lasts 4. In the
    // third the pause leaves only the last 2 seconds. In the fourth the step from 9 to 5 already
    // makes 4, and in the fifth low confidence does not count.
    const std::pair<std::vector<Entry>, bool> cases[] = {
        {{{3, true}, {1, true}}, false},
        {{{4, true}, {2, true}}, true},
        {{{9, true}, {7, false}, {2, true}}, false},
        {{{9, true}, {5, true}, {4, false}}, true},
        {{{9, true, low}}, false},
    };
    for (const auto& [entries, moved] : cases)
        for (const bool decides : {true, false}) {
            Wearer wearer(!decides, 60);
            for (const Entry& entry : entries)
                wearer.sensors->history.push_back(
                    {wearer.ago(entry.secondsAgo), entry.confidence, !entry.walking, entry.walking});
            wearer.activate();
            EXPECT_EQ(wearer.detector->activityMotion, moved) << entries.front().secondsAgo;
            EXPECT_EQ(wearer.reports, moved && decides);
        }
}

TEST(MotionDetector, LooksBackAsFarAsItWasWornAndAtMostThreeMinutes) {
    const std::pair<std::optional<double>, std::vector<double>> cases[] = {{60, {60}}, {200, {180}}, {{}, {}}};
    for (const auto& [worn, queried] : cases) {
        Wearer wearer(false, worn);
        wearer.activate();
        // A second activation must not query again.
        wearer.activate();
        EXPECT_EQ(wearer.sensors->queriedSeconds, queried);
    }
}

TEST(MotionDetector, ALiveActivityCountsAfterASecondEvenPastTheInvalidation) {
    Wearer wearer(true, {});
    int invalidations = 0;
    wearer.detector->invalidationHandler = [&] { ++invalidations; };
    wearer.activate();
    // The running activity starts the timer and the stationary one stops it after 900 ms. The
    // empty activity must start none, or it would fire before the reports are checked. The last
    // one starts a timer with 100 ms left at the invalidation.
    for (const Activity& activity : {Activity{.confidence = low, .walking = true},
                                     {.confidence = medium, .running = true},
                                     {.stationary = true},
                                     {},
                                     {.confidence = high}}) {
        wearer.run([&] { wearer.sensors->changed(activity); });
        wearer.world.advance(900ms);
    }
    for (int count = 0; count < 2; ++count) wearer.run([&] { wearer.detector->invalidate(); });
    EXPECT_FALSE(wearer.sensors->sampled || wearer.sensors->changed);
    EXPECT_EQ(invalidations, 1);
    EXPECT_EQ(wearer.reports, 0);
    wearer.world.advance(100ms);
    EXPECT_EQ(wearer.reports, 1);
}

}  // namespace
