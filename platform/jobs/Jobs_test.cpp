/*
 * Drives jobs through a simulated device: an agent adds them, the launcher starts it when they are
 * due, and its handler notes each run in `story`. Tests advance the clock, change facts, reboot or
 * kill, and compare what was noted since the last look. The last one does the same for activities.
 */
#include "platform/jobs/Jobs.h"

#include <gtest/gtest.h>

#include "platform/jobs/Activity.h"
#include "platform/jobs/JobList.h"
#include "platform/power/PowerFacts.h"
#include "platform/settings/LockFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/testing/TestDisk.h"
#include "platform/testing/TestWorld.h"

namespace {

using Network = jobs::Conditions::Network;
using Texts = std::vector<std::string>;

struct JobsTest : testing::Test {
    void add(jobs::Job job) {
        ASSERT_TRUE(agent.run([&] { return jobs::add(job); }));
        world.settle();
    }
    Date in(Duration time) const { return world.engine.wallTime().plusSeconds(toSeconds(time)); }
    Texts after(Duration time) {
        world.advance(time);
        // Empties the story, so each expectation covers just its own stretch of time.
        return std::exchange(story, {});
    }
    void begin() {
        // Runs at each start of the agent. A test that sets `start` replaces the usual handler.
        if (start) return start();
        keepInProgram(jobs::handle("", Program::current().mainQueue, [this](jobs::Run run) {
            story.push_back(run.job.name + (run.expired ? " expired" : ""));
            handle(std::move(run));
        }));
    }

    // These members stand before the world because the agent's callbacks use them, and so they are
    // destroyed after it.
    std::optional<testDisk::Trouble> unreadable;
    Texts story;
    Task start;
    std::function<void(jobs::Run)> handle = [](jobs::Run run) { run.end(); };
    TestWorld world;
    TestDevice& phone = world.addDevice();
    // The short idle timeout lets the agent end between runs, so that jobs have to start it.
    TestProgram& agent = phone.install({.identifier = "agent", .idleTimeout = 5s}, [this] { begin(); });
};

TEST_F(JobsTest, comeAtTheirTimesOverRestartsAndMissedRunsMakeOne) {
    add({.name = "once", .start = in(90min)});
    add({.name = "hourly", .start = in(1h), .intervalSeconds = 3600});
    // No battery reaches 101 percent, so this job can come by expiring alone.
    add({.name = "never", .end = in(150min), .conditions = {.batteryPercentMin = 101}});
    EXPECT_EQ(after(59min), Texts{});
    EXPECT_FALSE(agent.running());
    phone.reboot();
    // That reaches minute 151: hourly at 60, once at 90, hourly at 120, and the expiry at 150.
    EXPECT_EQ(after(92min), (Texts{"hourly", "once", "hourly", "never expired"}));

    phone.stop();
    world.advance(10h);
    phone.reboot();
    // The clock is at minute 751 after ten hours off. The missed runs make one at once, and the
    // next falls on minute 780, 29 minutes on: just outside this stretch and inside the following
    // one.
    EXPECT_EQ(after(28min), Texts{"hourly"});
    EXPECT_EQ(after(2min), Texts{"hourly"});
    EXPECT_EQ(jobs::JobList(phone.device).read().size(), 1u);

    // Another program does not see the job. The additions below fail for want of a manifest and
    // for an interval under a second.
    EXPECT_FALSE(phone.client({.identifier = "other"}).run([] { return jobs::find("hourly"); }));
    EXPECT_FALSE(phone.run([] { return jobs::add({.name = "of nobody"}); }));
    EXPECT_FALSE(agent.run([] { return jobs::add({.name = "spinning", .intervalSeconds = 0}); }));
}

TEST_F(JobsTest, comeAlsoIfTheirListCannotBeReadAtTheStart) {
    add({.name = "daily", .start = in(1h)});
    // The folder is unreadable while the device starts, and is readable again before the job's
    // time comes.
    phone.reboot([&] { unreadable.emplace(phone.device.libraryFolder() / "Jobs", testDisk::Trouble::unreadable); });
    unreadable.reset();
    EXPECT_EQ(after(2h), Texts{"daily"});
}

TEST_F(JobsTest, comeOnceTooEarlyAndNeverLateWhenAClockThatRanAheadIsSetRight) {
    const Date right = world.engine.wallTime();
    add({.name = "hourly", .start = in(1h), .intervalSeconds = 3600});
    // The hourly job's start has now passed, so it runs and is set anew by the wrong clock.
    world.engine.setWallTime(right.plusSeconds(400 * Date::secondsPerDay));
    EXPECT_EQ(after(1s), Texts{"hourly"});
    add({.name = "once", .start = in(1h)});
    EXPECT_EQ(after(1s), Texts());
    world.engine.setWallTime(right);
    phone.reboot();
    // Both starts lie some 400 days ahead, but so does the time at which they were set, and
    // therefore both come at once.
    EXPECT_EQ(after(1s), (Texts{"hourly", "once"}));
    // The hourly job's next start was brought back to one interval after that run.
    EXPECT_EQ(after(59min), Texts());
    EXPECT_EQ(after(1min), Texts{"hourly"});
}

TEST_F(JobsTest, aClockThatIsSetBackByLessThanAMinuteBringsNoneEarly) {
    const Date right = world.engine.wallTime();
    add({.name = "later", .start = in(5h)});
    phone.stop();
    // The job now seems to have been set 30 seconds in the future. That is too little to be taken
    // for a clock that ran ahead, which would bring it at once.
    world.engine.setWallTime(right.plusSeconds(-30));
    phone.reboot();
    EXPECT_EQ(after(1s), Texts());
    world.engine.setWallTime(right);
    EXPECT_EQ(after(4h), Texts());
    EXPECT_EQ(after(2h), Texts{"later"});
}

TEST_F(JobsTest, waitForTheirConditions) {
    using Setting = std::pair<const FactInfo*, Value>;
    // `before` leaves the condition unmet and `meets` then fulfils it.
    const struct {
        jobs::Conditions conditions;
        std::vector<Setting> before;
        Setting meets;
    } cases[] = {
        {{.network = Network::any}, {{&facts::wifi, false}}, {&facts::cellularData, true}},
        {{.network = Network::any}, {{&facts::airplaneMode, true}}, {&facts::airplaneMode, false}},
        {{.network = Network::notCellular}, {}, {&facts::wifi, true}},
        {{.notWhileRoaming = true}, {{&facts::wifi, false}, {&facts::roaming, true}}, {&facts::wifi, true}},
        {{.batteryPercentMin = 20}, {{&facts::batteryLevel, 19}}, {&facts::batteryLevel, 20}},
        {{.externalPower = true}, {{&facts::externalPower, false}}, {&facts::externalPower, true}},
        {{.unlockedSinceBoot = true}, {{&facts::lockState, facts::bagLocked}}, {&facts::lockState, facts::bagUnlocked}},
    };
    // Facts carry over from case to case: the one for notCellular relies on Wi-Fi still being off
    // from the first.
    for (const auto& each : cases) {
        SCOPED_TRACE(each.meets.first->name);
        for (const auto& [fact, value] : each.before) phone.setFact(*fact, value);
        // The restart follows the facts, so in the last case the device has not been unlocked
        // since its start.
        phone.reboot();
        add({.name = "job", .conditions = each.conditions});
        EXPECT_EQ(after(1h), Texts{});
        phone.setFact(*each.meets.first, each.meets.second);
        EXPECT_EQ(after(1s), Texts{"job"});
    }
}

TEST_F(JobsTest, onlyPowerThatIsConnectedAfterwardsAndStaysCountsAsPluggedIn) {
    add({.name = "job", .conditions = {.pluggedInSeconds = 2}});
    EXPECT_EQ(after(1h), Texts{});
    // Two stretches of 1.5 seconds don't add up to the 2 required, as unplugging starts the count
    // afresh. The last stretch goes on to 2.5 seconds.
    for (const bool plugged : {false, true, false, true}) {
        phone.setFact(facts::externalPower, plugged);
        EXPECT_EQ(after(1500ms), Texts{});
    }
    EXPECT_EQ(after(1s), Texts{"job"});
}

TEST_F(JobsTest, aCrashRepeatsARunAndItsEndSparesAJobThatWasAddedAnew) {
    // Keeps the run without ending it, so the job stays in the list.
    handle = [](jobs::Run run) { keepInProgram(std::move(run)); };
    add({.name = "job"});
    phone.setFact(facts::batteryLevel, 50);
    EXPECT_EQ(after(1min), Texts{"job"}) << "once in a life, which the run keeps going";

    // The old run ends after a new job has taken its name. The new one has another token, and must
    // still come an hour later.
    handle = [&](jobs::Run run) {
        *jobs::add({.name = "job", .start = in(1h)});
        run.end();
        handle = [](jobs::Run next) { next.end(); };
    };
    // The next life remembers no given runs, so the unfinished one is given again.
    agent.kill();
    EXPECT_EQ(after(1min), Texts{"job"});
    EXPECT_EQ(after(3h), Texts{"job"});
}

TEST_F(JobsTest, aProgramWithoutAHandlerIsStartedOnceAndTheJobWaits) {
    start = [] {};
    add({.name = "job", .start = in(1min)});
    world.advance(1h);
    // The job stays due for the whole hour, yet accounts for a single start.
    EXPECT_EQ(agent.starts(), 2);
    // With the usual handler back, its first look finds the waiting job.
    start = nullptr;
    agent.start();
    EXPECT_EQ(after(1s), Texts{"job"});
}

TEST_F(JobsTest, aStandingJobKeepsItsProgramRunningWhileItsConditionsHold) {
    add({.name = "unsent", .conditions = {.network = Network::any}, .standing = true});
    agent.kill();
    world.advance(2s);
    EXPECT_TRUE(agent.running());

    phone.setFact(facts::wifi, false);
    phone.reboot();
    world.advance(1min);
    EXPECT_FALSE(agent.running());
    phone.setFact(facts::wifi, true);
    // The agent runs again, but its handler hears nothing, since standing jobs are not given to
    // handlers.
    EXPECT_EQ(after(1min), Texts{});
    EXPECT_TRUE(agent.running());

    EXPECT_TRUE(agent.run([] { return jobs::remove("unsent"); }));
    world.advance(1min);
    EXPECT_FALSE(agent.running());
}

TEST_F(JobsTest, anActivityKeepsItsTimeOverRestartsAndEndsWhenItIsDone) {
    using State = jobs::Activity::State;
    bool continues = false;
    const auto handler = [&](const std::shared_ptr<jobs::Activity>& activity) {
        if (activity->state() == State::checkIn) {
            EXPECT_FALSE(activity->setState(State::done));
            // Set again at each start. Because the criteria are the same, the 23 restarts below do
            // not postpone the first run.
            return activity->setCriteria({.repeating = true, .interval = jobs::oneDayInterval});
        }
        story.push_back("run");
        if (!continues) return;
        EXPECT_TRUE(activity->setState(State::continuing));
        keepInProgram(activity);
    };
    start = [=] { keepInProgram(jobs::Activity::registerActivity("daily", Program::current().mainQueue, handler)); };
    for (int hour = 0; hour < 23; ++hour) {
        agent.restart();
        EXPECT_EQ(after(1h), Texts{});
    }
    // 23 hours and these two pass the one-day mark.
    EXPECT_EQ(after(2h), Texts{"run"});
    EXPECT_FALSE(agent.running());

    continues = true;
    // This run is kept as continuing, so its end is not stored and the kill below makes it come
    // again.
    EXPECT_EQ(after(24h), Texts{"run"});
    continues = false;
    agent.kill();
    EXPECT_EQ(after(1h), Texts{"run"});

    // The clock was years ahead, and is put right.
    world.engine.setWallTime(world.engine.wallTime().plusSeconds(-1e8));
    agent.restart();
    // The stored start is now about 1157 days away. The time it was set lies ahead as well, so the
    // run comes at once, and the next one a day after it.
    EXPECT_EQ(after(1h), Texts{"run"});
    EXPECT_EQ(after(24h), Texts{"run"});
}

}  // namespace
