/*
 * Checks how apps are opened, launched, suspended, removed and restored on a simulated phone, and
 * what other programs hear about it. The fixture runs a watcher program whose monitor writes each
 * change of an app's state into a list. open() and launch() send their request through ask(),
 * which keeps the latest answer, so a test can compare the answer, the screen and the reported
 * states. The last test needs no screen and follows an idle program that holds a background task.
 */
#include "platform/apps/AppInstalls.h"
#include "platform/apps/Workspace.h"
#include "platform/keystore/DeviceLock.h"
#include "platform/keystore/SoftServices.h"
#include "platform/plinthos/BLXApplicationStateMonitor.h"
#include "platform/plinthos/BackgroundTask.h"
#include "platform/plinthos/HomeFacts.h"
#include "platform/plinthos/PlinthosServices.h"
#include "tests/screen/SpecimenWorld.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using State = ApplicationInfo::State;

constexpr const char* watchApp = "com.velmar.Zuzuza";

// The fixture names this base before SpecimenWorld, so it is destroyed after it. Callbacks of the
// simulated programs write into these members, which must therefore outlive the world.
struct Reports {
    std::vector<ApplicationInfo> reported;
    Texts installed;  // since watchInstalls()
    Error answer;
};

struct AppsOnScreen : testing::Test, Reports, SpecimenWorld {
    AppsOnScreen() {
        // One app has a service and so runs as a real program; the other has only an address
        // scheme, and its reports carry process number 0.
        phone.publishInEachProgram<AppRegistry>(std::make_shared<AppRegistry>(std::vector<AppRecord>{
            {.bundleIdentifier = specimenIdentifier, .urlSchemes = {"specimen"}, .service = specimenApp},
            {.bundleIdentifier = "com.example.quiet", .urlSchemes = {"quiet"}}}));
        watcher = &phone.client({.identifier = "watcher"});
        // The watcher owns the monitor. The plain pointer is good as long as that program keeps
        // it.
        monitor = watcher
                      ->keep(watcher->run(
                          [] { return std::make_unique<BLXApplicationStateMonitor>(Program::current().mainQueue); }))
                      .get();
        monitor->handler = [this](const ApplicationInfo& info) { reported.push_back(info); };
    }

    void watchInstalls() {
        watcher->keep(watcher->run([this] {
            return observeApplicationInstalls(Program::current().mainQueue, [this](const std::vector<AppRef>& apps) {
                for (const AppRef& app : apps) installed.push_back(app->bundleIdentifier);
            });
        }));
    }
    Error ask(const std::function<void(std::function<void(Error)>)>& request) {
        // Until the request is answered the result reads as in progress, so a completion that
        // never comes cannot pass for success. A late one still lands in answer, which the tests
        // with a prompt or a delay read afterwards.
        answer = posixError(posix::inProgress);
        phone.run([&] { request([this](Error error) { answer = std::move(error); }); });
        world.settle();
        return answer;
    }
    Error open(const std::string& url, Workspace::OpenOptions options = {}) {
        return ask([&](auto done) { Workspace::current()->openURLWithOptions(url, options, done); });
    }
    Error launch(const std::string& identifier, LaunchInto where) {
        return ask([&](auto done) { PLSLaunchApplicationWithIdentifier(identifier, where, done); });
    }
    State stateOf(const std::string& identifier) {
        State state{};
        watcher->run(
            [&] { monitor->applicationInfoForApplication(identifier, [&](auto info) { state = info.state; }); });
        world.settle();
        return state;
    }

    TestProgram* watcher;
    BLXApplicationStateMonitor* monitor;
};

TEST_F(AppsOnScreen, AnAddressStartsTheHomeProcessOnlyIfItNeedsAScreen) {
    // An Error is true when something failed, so EXPECT_FALSE means here that the opening worked.
    EXPECT_FALSE(open("quiet://1"));
    EXPECT_EQ(open("nobody://1").code, kApplicationNotFound);
    // The address was accepted, yet without a home process there is nobody to show the app, so it
    // still counts as gone.
    EXPECT_EQ(stateOf("com.example.quiet"), State::gone);
    phone.setFact(facts::homeScreen, false);
    EXPECT_FALSE(open("watchsetup:"));
    // Without a home screen the same kind of address works or fails depending on whether the
    // caller insists on a screen.
    EXPECT_TRUE(open("quiet://1", {.needsScreen = true}));
    phone.setFact(facts::homeScreen, true);
    EXPECT_EQ(screen.home.starts(), 0);

    EXPECT_FALSE(open("watchsetup://?action=StartPairing"));
    EXPECT_EQ(screen.text(), "App Watch, page App\n  Watch\n  watchsetup://?action=StartPairing\n");
    EXPECT_FALSE(open("quiet://2"));
    ASSERT_TRUE(screen.pressHomeButton());
    EXPECT_EQ(screen.text(), "");
    screen.home.kill();
    // The app that comes to the front is reported before the one it covers goes to the background.
    // When the home process is killed, both apps are reported once more, the later one first, with
    // the default state and no process.
    EXPECT_THAT(reported, ElementsAre(ApplicationInfo{watchApp, 0, State::frontmost},
                                      ApplicationInfo{"com.example.quiet", 0, State::frontmost},
                                      ApplicationInfo{watchApp, 0, State::background},
                                      ApplicationInfo{"com.example.quiet", 0, State::background},
                                      ApplicationInfo{"com.example.quiet"}, ApplicationInfo{watchApp}));

    world.advance(5s);
    EXPECT_FALSE(open("com.velmar.Home://a/s"));
    EXPECT_EQ(reported.back(), (ApplicationInfo{"com.velmar.Home", 0, State::frontmost}));
}

TEST_F(AppsOnScreen, AProgramHearsTheEventsOfItsLife) {
    EXPECT_FALSE(launch(specimenIdentifier, LaunchInto::background));
    EXPECT_THAT(takeEvents(), ElementsAre("app: launches in the background", "app window: appeared"));
    EXPECT_EQ(screen.text(), "");
    // Remembered to show further down that the reports name this very process up to its end.
    const int process = specimen.peer().process;

    EXPECT_FALSE(open("specimen://a"));
    ASSERT_TRUE(screen.tap("Count"));
    // The app does hear this address, as the events below show, but its refusal reaches the caller
    // as an error.
    EXPECT_TRUE(open("specimen://refused"));
    // Ten minutes in front do not end the app: the events below go straight from the addresses to
    // the lock.
    world.advance(10min);
    phone.setFact(facts::uiLocked, true);
    EXPECT_EQ(screen.text(), "");
    phone.setFact(facts::uiLocked, false);
    EXPECT_THAT(takeEvents(), ElementsAre("app: foreground", "app: active", "app: opens specimen://a",
                                          "app: opens specimen://refused", "app: inactive", "app: active"));

    screen.home.restart();
    EXPECT_FALSE(launch(specimenIdentifier, LaunchInto::foreground));
    // The count made before the home process restarted is still there, so the app itself has lived
    // through it.
    EXPECT_TRUE(screen.shows("Counted 1"));
    EXPECT_THAT(takeEvents(), ElementsAre("app: inactive", "app: background", "app: foreground", "app: active"));

    reported.clear();
    ASSERT_TRUE(screen.pressHomeButton());
    // Two minutes in the background are enough for the app to be terminated. The matcher asks only
    // that both events are among those heard, not for their order.
    world.advance(2min);
    EXPECT_THAT(takeEvents(), testing::IsSupersetOf({"app: background", "app: terminates"}));
    EXPECT_THAT(reported, ElementsAre(ApplicationInfo{specimenIdentifier, process, State::background},
                                      ApplicationInfo{specimenIdentifier, process}));

    EXPECT_FALSE(launch(specimenIdentifier, LaunchInto::foreground));
    // These are the events of a new launch, not of a return to the foreground, because the old
    // process has ended.
    EXPECT_THAT(takeEvents(), ElementsAre("app: launches", "app window: appeared", "app: active"));
    EXPECT_EQ(launch("com.example.nobody", LaunchInto::foreground).code, kApplicationNotFound);
}

TEST_F(AppsOnScreen, AnyProgramCanBeSuspendedUntilItIsOpened) {
    // The handler now reports only the listener. The entry for the other program in the expected
    // list comes from the direct question by process number.
    watcher->run([&] { monitor->updateInterestedBundleIDs({"listener"}); });
    ASSERT_TRUE(screen.perform([](auto& home, auto done) { home.suspendProgram("listener", 4711, done); }));
    ASSERT_TRUE(screen.perform([](auto& home, auto done) { home.suspendProgram("other", 4712, done); }));
    // Process number 0 stands for no process, and suspending it must fail.
    EXPECT_FALSE(screen.perform([](auto& home, auto done) { home.suspendProgram("not running", 0, done); }));
    watcher->run([&] { monitor->applicationInfoForPID(4712, [&](auto info) { reported.push_back(info); }); });
    world.settle();
    // The listener is not one of the apps the fixture registers. Launching it still works and
    // brings it from suspended to background under the same process number.
    EXPECT_FALSE(launch("listener", LaunchInto::foreground));
    EXPECT_THAT(reported, ElementsAre(ApplicationInfo{"listener", 4711, State::suspended},
                                      ApplicationInfo{"other", 4712, State::suspended},
                                      ApplicationInfo{"listener", 4711, State::background}));
}

TEST_F(AppsOnScreen, WithPromptUnlockNothingOpensWithoutThePasscode) {
    *setDevicePasscode(phone.device, "2580");
    phone.run([] { *DeviceLock().lock(); });
    // The return value says nothing yet, as the passcode page is still waiting. The tap on Cancel
    // fills answer afterwards.
    open("settings:a", {.promptUnlock = true});
    ASSERT_TRUE(screen.tap("Cancel"));
    EXPECT_TRUE(answer.is(posix::domain, posix::cancelled));
    EXPECT_THAT(reported, IsEmpty());

    open("settings:b", {.promptUnlock = true});
    ASSERT_TRUE(screen.type("2580"));
    ASSERT_TRUE(screen.pressReturn());
    EXPECT_FALSE(answer);
    EXPECT_TRUE(screen.shows("settings:b"));
}

TEST_F(AppsOnScreen, ARemovedAppIsRestoredForAllRunningPrograms) {
    watchInstalls();
    EXPECT_FALSE(launch(watchApp, LaunchInto::foreground));
    // The app is in front when it is removed, so the screen must empty as well.
    phone.run([] { *setAppInstalled(watchApp, false); });
    EXPECT_EQ(screen.text(), "");
    EXPECT_EQ(open("watchsetup:").code, kApplicationNotFound);

    // The failing round comes first. The list of installs must still be empty in the second round,
    // which proves that the failure announced nothing.
    for (const bool works : {false, true}) {
        phone.setFact(facts::appRestore, works);
        ask([](auto done) { restoreSystemApp(watchApp, done); });
        // The answer takes exactly two seconds: 1999 ms bring no install, and one more millisecond
        // decides the round.
        world.advance(1999ms);
        EXPECT_THAT(installed, IsEmpty());
        world.advance(1ms);
        EXPECT_EQ(!answer, works);
    }
    EXPECT_THAT(installed, ElementsAre(watchApp));
    EXPECT_FALSE(open("watchsetup:"));
}

// With an idle timeout of one second the program would be long gone after 29 s; the task alone
// keeps it. By 34 s it must have ended either way, and the expiry handler may run only if the task
// was not ended before.
TEST(BackgroundTasks, KeepAnIdleProgramUntilTheyEndOrExpire) {
    for (const bool endsInTime : {true, false}) {
        // Declared before the world, so that the expiry handler never counts into a variable that
        // is gone.
        int expired = 0;
        TestWorld world;
        TestProgram& program = world.addDevice().install({.identifier = "idle", .idleTimeout = 1s});
        Subscription& task = program.keep(program.run([&] { return beginBackgroundTask("work", [&] { ++expired; }); }));
        world.advance(29s);
        ASSERT_TRUE(program.running());
        if (endsInTime) program.run([&] { task.cancel(); });
        world.advance(5s);
        EXPECT_FALSE(program.running());
        EXPECT_EQ(expired, endsInTime ? 0 : 1);
    }
}

}  // namespace
