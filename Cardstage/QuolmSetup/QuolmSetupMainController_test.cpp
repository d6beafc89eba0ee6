#include "Cardstage/QuolmSetup/QuolmSetupMainController.h"

#include "Cardstage/common/CardRecords.h"
#include "platform/keystore/DeviceLock.h"
#include "platform/sensors/SystemFacts.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/testing/RecordedMetrics.h"
#include "platform/testing/Seeds.h"
#include "tests/cards/SetupCardWorld.h"

namespace {

using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty, testing::Not;

constexpr const char* phoneCard = "QuolmSetupMainController";
constexpr const char* testDevice = "00000000-0000-0000-0000-000000000001";

struct PhoneSetupWorld : SetupCardWorld {
    explicit PhoneSetupWorld(std::uint64_t seed = 0) : SetupCardWorld(phoneSetupCards(), seed) {}

    SimulatedThing newPhone(Arguments more = {}) {
        more.insert(more.begin(), "new-phone");
        return bring(more);
    }
    // Its card has come, also if another phone had one before.
    SimulatedThing meet(Arguments more = {}) {
        phone.turnScreenOffAndOn();
        const SimulatedThing other = newPhone(std::move(more));
        EXPECT_TRUE(waitFor("Set up your new phone"));
        return other;
    }
    void press(std::string_view button) {
        ASSERT_TRUE(waitFor(button));
        *screen.tap(button);
        world.advance(1s);
    }
    // What is left of the last card, and how the next phone's setup ends.
    std::vector<std::string> afterwards() {
        std::vector<std::string> seen = leftovers();
        phone.device.setFact(facts::uiLocked, false);
        const SimulatedThing next = meet({"--name", "Next"});
        press("Continue");
        std::ignore = screen.scan(codeOf(next));
        const bool succeeds = waitFor("now has your Wi-Fi") && isSetUp(next, "", "");
        seen.push_back(succeeds ? "the next phone is set up" : screen.text());
        return seen;
    }
    std::string wrongCodeOf(const SimulatedThing& other) { return codeOf(other) == "000000" ? "000001" : "000000"; }
    int tries() { return phone.device.log->count("Try PIN"); }
    // What the records "Start" said.
    std::vector<std::int64_t> actions() {
        std::vector<std::int64_t> found;
        for (const Dictionary& record : usageRecords("QuolmSetup"))
            if (record.get("_op", "") == "Start") found.push_back(record.get("action", std::int64_t{0}));
        return found;
    }
};

struct PhoneSetup : testing::Test, PhoneSetupWorld {};

TEST_F(PhoneSetup, AScannedCodeIsTriedOnceAndNotWhileThrottled) {
    const SimulatedThing other = meet();
    EXPECT_THAT(textOf("infoLabel"), HasSubstr("and your account “kim@example.com”."));
    press("Continue");
    ASSERT_TRUE(waitFor("Scan the code on the new phone"));
    for (int count = 0; count < 3; ++count) {
        *screen.scan(wrongCodeOf(other));
        world.advance(500ms);
    }
    *screen.scan(codeOf(other));
    EXPECT_EQ(tries(), 3);
    world.advance(10s);
    for (int count = 0; count < 2; ++count) *screen.scan(codeOf(other));
    EXPECT_EQ(tries(), 4);

    ASSERT_TRUE(waitFor("Keep this phone near the new phone"));
    ASSERT_TRUE(waitFor("Waiting for a software update"));
    screen.savePage("software update");
    std::ignore = screen.pressHomeButton();
    ASSERT_TRUE(waitFor("About 6 minutes left"));
    EXPECT_EQ(screen.element("progressBar").properties.get(screen::keys::value, 0.0), 0.25);
    screen.savePage("halfway");
    ASSERT_TRUE(waitFor("Syncing"));
    screen.savePage("syncing");
    ASSERT_TRUE(waitFor("now has your Wi-Fi network and your account"));
    EXPECT_THAT(saidBy(other), HasSubstr("is set up: network \"Cabin\", account kim@example.com"));
    EXPECT_TRUE(isSetUp(other, "", ""));
    EXPECT_EQ(phone.device.log->count(codeOf(other)) + phone.device.log->count(wifiKey), 0);

    press("Done");
    EXPECT_THAT(screen.alerts(), IsEmpty());
    EXPECT_THAT(actions(), ElementsAre(9));
    EXPECT_EQ(controllersAlive(), 0u);
}

TEST_F(PhoneSetup, TheCodeCanBeTypedWhetherThisOrTheOtherPhoneWantsIt) {
    for (const std::string who : {"this", "other", "cannot scan"}) {
        SCOPED_TRACE(who);
        const SimulatedThing other =
            meet(who == "cannot scan" ? Arguments{"--name", who, "--no-scan"} : Arguments{"--name", who});
        press("Continue");
        if (who == "this") press("Type a Code Instead");
        if (who == "other") other.type("manual");
        world.advance(1s);
        ASSERT_TRUE(waitFor("Type the six digits that the new phone shows"));
        *screen.type(wrongCodeOf(other));
        ASSERT_TRUE(waitFor("That code is wrong"));
        *screen.type(codeOf(other));
        ASSERT_TRUE(waitFor("now has your Wi-Fi"));
        EXPECT_EQ(usageRecords("QuolmSetup").back().get("badPIN", 0), 1);
        press("Done");
        other.program.kill();
    }
}

TEST_F(PhoneSetup, AFailureSaysWhatToDo) {
    struct Case {
        std::int64_t status;
        const char *title, *info;
        Task cause;
    };
    const Case cases[] = {
        {-6700, "Setup failed", "Hold both devices close together", {}},
        {-6721, "Busy with another phone", "Wait until that has ended", {}},
        {-6767, "No space left", "Free some space on it", {}},
        {301005, "Setup failed", "Sign in to your account on this phone",
         [&] { phone.device.setFact(facts::accountName, ""); }},
        {301000, "Setup failed", "Connect this phone to Wi-Fi", [&] { phone.device.setFact(facts::wifiNetwork, ""); }},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.title);
        const std::string status = std::to_string(c.status);
        const SimulatedThing other = meet({"--name", status, "--no-scan", "--fail", status, "--at", "240"});
        if (c.cause) c.cause();
        press("Continue");
        if (!c.cause) *screen.type(codeOf(other));
        ASSERT_TRUE(waitFor(c.info));
        EXPECT_EQ(textOf("titleLabel"), c.title + (" (" + status + ")"));
        screen.savePage(status);
        EXPECT_EQ(usageRecords("QuolmSetup").back().get("error", std::int64_t{0}), c.status);
        EXPECT_THAT(awakeReasons(), IsEmpty());
        press("OK");
        EXPECT_EQ(savedBy(other), Dictionary());
        other.program.kill();
    }
}

TEST_F(PhoneSetup, TheOtherPhoneStopsIt) {
    for (const bool whileScanning : {true, false}) {
        const SimulatedThing other = meet({"--name", whileScanning ? "Scanning" : "Finishing"});
        press("Continue");
        if (!whileScanning) {
            *screen.scan(codeOf(other));
            ASSERT_TRUE(waitFor("Finish"));
        }
        other.type("stop");
        world.advance(1s);
        EXPECT_THAT(screen.alerts(), IsEmpty());
        other.program.kill();
    }
    EXPECT_THAT(actions(), ElementsAre(9, 9));
    EXPECT_EQ(controllersAlive(), 0u);
}

TEST_F(PhoneSetup, GoesOnWithoutItsCardOnceThatIsHidden) {
    const SimulatedThing other = meet();
    press("Continue");
    *screen.scan(codeOf(other));
    ASSERT_TRUE(waitFor("Backing up"));
    press("Hide");
    EXPECT_THAT(screen.alerts(), IsEmpty());
    EXPECT_EQ(controllersAlive(), 0u);
    world.advance(1min);
    EXPECT_TRUE(isSetUp(other, "", ""));
    EXPECT_THAT(afterwards(), ElementsAre("the next phone is set up"));
}

TEST_F(PhoneSetup, TheExitAlertGoesWhenTheSetupIsOver) {
    const SimulatedThing other = meet({"--no-scan"});
    press("Continue");
    *screen.type(codeOf(other));
    ASSERT_TRUE(waitFor("Finish"));
    press("Close");
    ASSERT_TRUE(screen.shows("Exit the setup?"));
    ASSERT_TRUE(waitFor("now has your Wi-Fi"));
    world.advance(1s);
    EXPECT_FALSE(screen.shows("Exit the setup?"));
    press("Done");
    EXPECT_THAT(screen.alerts(), IsEmpty());
}

TEST_F(PhoneSetup, WithoutWiFiItOffersToTurnItOn) {
    meet();
    phone.device.setFact(facts::wifi, false);
    press("Continue");
    press("Close");
    ASSERT_TRUE(screen.shows("Exit the setup?"));
    screen.savePage("exit");
    press("Cancel");
    press("Turn On Wi-Fi");
    EXPECT_TRUE(screen.shows("Scan the code"));
    EXPECT_TRUE(phone.device.run([] { return Facts().get(facts::wifi); }));
}

TEST_F(PhoneSetup, OnALockedScreenItGoesOnByItselfAfterTheUnlock) {
    const auto lock = [&] {
        phone.device.run([] {
            const DeviceLock lock(Device::current());
            *lock.setPasscode(asBytes("2580"), 1);
            *lock.lock();
        });
        *screen.perform([](auto& home, auto done) { home.touch(done); });
    };
    const auto unlock = [&] {
        *screen.type("2580");
        std::ignore = screen.pressReturn();
        world.advance(2s);
    };
    lock();
    raise(phoneCard, {{"deviceIdentifier", Uuid().text()}});
    EXPECT_THAT(textOf("infoLabel"), Not(HasSubstr("kim")));
    screen.savePage("locked");
    press("Unlock to Continue");
    unlock();
    press("Continue");  // conveyd has seen no new phone, so this card is all there is
    ASSERT_TRUE(waitFor(" (-"));
    press("OK");

    lock();
    const auto alert = raise(phoneCard, {{"deviceIdentifier", Uuid().text()}});
    ASSERT_TRUE(waitFor("Unlock to Continue"));
    *phone.device.run([] { return DeviceLock().unlock(asBytes("2580")); });
    world.advance(1s);
    EXPECT_FALSE(screen.shows("Unlock to Continue"));
    EXPECT_THAT(textOf("infoLabel"), HasSubstr("kim"));
    *screen.tapBeside();
    world.advance(1s);

    lock();
    newPhone();
    press("Unlock to Continue");
    press("Cancel");
    EXPECT_THAT(screen.alerts(), IsEmpty());
    EXPECT_EQ(actions().back(), 10);

    phone.turnScreenOffAndOn();
    press("Unlock to Continue");
    unlock();
    EXPECT_TRUE(waitFor("Scan the code"));
}

TEST_F(PhoneSetup, AMigrationBringsThreeFilesInTheDemonstrationOnly) {
    for (const bool demonstrates : {false, true}) {
        phone.device.setPreference("d2dmFTDemo", demonstrates ? 1 : 0);
        const SimulatedThing other = meet({"--name", demonstrates ? "Two" : "One", "--migrate"});
        press("Continue");
        *screen.scan(codeOf(other));
        ASSERT_TRUE(waitFor("now has your Wi-Fi"));
        press("Done");
        const std::string said = saidBy(other);
        for (const char* name : {"Test1.txt", "Test2.txt", "Test3.txt"})
            EXPECT_EQ(said.find(formatText("got the file %s, 5 bytes", name)) != said.npos, demonstrates);
        EXPECT_EQ(said.find("MigrateDone") != said.npos, demonstrates);
        other.program.kill();
    }
    EXPECT_EQ(phone.device.log->count("Launch setup for migration"), 1);
}

TEST_F(PhoneSetup, TestModesPlayAWholeSetup) {
    phone.device.setFact(facts::internalBuild, true);
    phone.device.setFact(facts::accountName, "+15551234567");
    for (const bool fails : {false, true}) {
        EXPECT_EQ(phone.diagnose(fails ? "quolmui-fail" : "quolmui"), Error());
        ASSERT_TRUE(waitFor("Set up your new tablet"));
        EXPECT_TRUE(screen.shows("“(555) 123-4567”")) << textOf("infoLabel");
        screen.savePage("tablet, phone number");
        press("Continue");
        *screen.type("731500");
        ASSERT_TRUE(waitFor("That code is wrong"));
        screen.savePage("wrong");
        *screen.type("708291");
        ASSERT_TRUE(waitFor("Continue on the new tablet"));
        ASSERT_TRUE(waitFor("Estimating"));
        ASSERT_TRUE(waitFor("About 30 minutes left")) << screen.text();
        ASSERT_TRUE(waitFor(fails ? "It does not answer" : "The tablet now has your Wi-Fi"));
        EXPECT_EQ(screen.shows("Report a Problem"), fails);
        if (fails) screen.savePage("internal");
        press(fails ? "OK" : "Done");
    }
    EXPECT_THAT(openedURLs(), IsEmpty());
}

TEST_F(PhoneSetup, ItsRecordsHaveTheFormThatOthersRead) {
    phone.turnScreenOffAndOn();
    const SimulatedThing other = newPhone({"--no-scan"});
    world.advance(1500ms);
    *screen.tap("Continue");
    world.advance(1s);
    *screen.type(wrongCodeOf(other));
    ASSERT_TRUE(waitFor("That code is wrong"));
    *screen.type(codeOf(other));
    ASSERT_TRUE(waitFor("now has your Wi-Fi"));

    const auto entries = RecordedMetrics(phone.device.folder).entries();
    ASSERT_EQ(entries.size(), 2u);
    auto start = *proto::decode<QMTSharingProximityQuolmSetupTriggered>(entries[0].record.value());
    auto result = *proto::decode<QMTSharingProximityQuolmSetupResult>(entries[1].record.value());
    EXPECT_TRUE(Uuid::parse(start.sessionUUID.value()));
    EXPECT_EQ(start.sessionUUID.value(), result.sessionUUID.value());
    EXPECT_LT(start.smoothedRSSI.value(), 0);
    EXPECT_GT(result.durationMs.value(), 10'000u);

    start.sessionUUID = "";
    start.smoothedRSSI = -60;
    result.sessionUUID = "";
    result.smoothedRSSI = -60;
    result.durationMs = 15'000;
    EXPECT_EQ(toHex(start.data()), "120018c4ffffffffffffffff01200928dc0b") << "after 1.5 s";
    EXPECT_EQ(toHex(result.data()), "120018c4ffffffffffffffff0120002898753001");
    for (const auto& entry : entries) EXPECT_EQ(entry.identifier, 0x400015u);
}

TEST_F(PhoneSetup, EveryWayOut) {
    const Dictionary testMode{{"deviceIdentifier", testDevice}};
    const auto walkTo = [&](const char* page) {
        return [this, page] {
            press("Continue");
            std::ignore = screen.type("708291");
            ASSERT_TRUE(waitFor(page));
        };
    };
    expectEveryWayOut({.className = phoneCard,
                       .userInfo = {{"deviceIdentifier", testDevice}, {"autoStart", true}, {"deviceClassCode", 1}}});
    expectEveryWayOut({phoneCard,
                       testMode,
                       walkTo("Finish"),
                       {WayOut::closeButton, WayOut::tapBeside, WayOut::swipe, WayOut::homeButton}});
    expectEveryWayOut({phoneCard, testMode, walkTo("Done"), {WayOut::tapBeside}});
}

// The seed decides whether the code is scanned or typed, and when the link drops, or the user closes or drags the card.
TEST(PhoneSetupInAnyOrder, EndsOnceAndSuccessIsTrue) {
    const Seeds seeds(24);
    int succeeded = 0, failed = 0;
    for (std::uint64_t seed = seeds.first; seed <= seeds.last; ++seed) {
        SCOPED_TRACE(formatText("seed %d", seed));
        PhoneSetupWorld all(seed);
        Random random(seed);
        const bool scans = random.below(2);
        const SimulatedThing other = all.meet(scans ? Arguments() : Arguments{"--no-scan"});
        all.press("Continue");
        const auto enter = [&](const std::string& code) {
            std::ignore = scans ? all.screen.scan(code) : all.screen.type(code);
        };
        const std::vector<Task> events{
            [&] { enter(all.wrongCodeOf(other)); },
            [&] { other.program.running() ? other.type("manual") : void(); },
            [&] { other.program.kill(); },
            [&] { std::ignore = all.screen.drag(60); },
            [&] { std::ignore = all.screen.drop(2000); },
            [&] { std::ignore = all.screen.tap("Close"); },
            [&] { std::ignore = all.screen.tap("Cancel"); },
            [&] { std::ignore = all.screen.tap("Hide"); },
            [&] { std::ignore = all.screen.pressHomeButton(); },
        };
        const std::string code = all.codeOf(other);
        const std::size_t entersAt = random.below(4);
        for (std::size_t step = 0; step < 6; ++step) {
            if (step == entersAt) enter(code);
            if (random.below(3) == 0) events[random.below(events.size())]();
            all.world.advance(random.below(4000) * 1ms);
        }
        std::ignore = all.screen.drop(0);
        std::ignore = all.screen.type(code);
        all.world.advance(60s);

        const bool isSetUp = all.saidBy(other).find("is set up:") != std::string::npos;
        if (all.screen.shows("now has your Wi-Fi")) {
            EXPECT_TRUE(isSetUp);
            ++succeeded;
        }
        failed += all.screen.shows(" (-");
        if (!all.screen.alerts().empty()) {
            std::ignore = all.screen.tap("doneButton");
            all.world.advance(1s);
            all.phone.device.setFact(facts::uiLocked, true);
            all.world.advance(2s);
        }
        EXPECT_EQ(all.actions().size(), 1u);
        other.program.kill();
        EXPECT_EQ(all.afterwards(), std::vector<std::string>{"the next phone is set up"});
    }
    if (!seeds.enoughForAllEnds) return;
    EXPECT_GT(succeeded, 0);
    EXPECT_GT(failed, 0);
}

}  // namespace
