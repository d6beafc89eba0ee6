#include <gmock/gmock.h>

#include "Daemon/auto-unlock-keys/SDAutoUnlockWiFiRequest.h"
#include "Daemon/auto-unlock-keys/UnlockKeychain.h"
#include "Daemon/auto-unlock/AttemptTestMode.h"
#include "platform/notices/DistributedCenter.h"
#include "platform/power/PowerAssertions.h"
#include "platform/sensors/WearerFacts.h"
#include "platform/settings/ComputerFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/testing/RecordedMetrics.h"
#include "tests/auto-unlock/UnlockHome.h"
#include "vuvidir/SFUnlockProtocols.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct Attempt : testing::Test, UnlockHome {
    Attempt() { enableAndLock(); }

    std::int64_t failureCode() {
        const Error error = attempt().error;
        EXPECT_FALSE(isUnlocked(desk)) << error.description();
        return error.code;
    }

    void expectUnlockAndLock() {
        EXPECT_EQ(attempt().error, Error());
        EXPECT_TRUE(isUnlocked(desk));
        lock(desk);
    }

    SFAutoUnlockState state() {
        auto answer = SFAutoUnlockState::unknown;
        withManager(desk, [&](auto& manager) {
            manager.autoUnlockStateWithCompletionHandler([&](auto state, const Error&) { answer = state; });
        });
        return answer;
    }
};

TEST_F(Attempt, UnlocksWithTheSecretAndThenWithTokens) {
    watch.setFact(facts::screenOn, false);
    desk.setFact(facts::asleep, true);
    desk.setFact(facts::asleep, false);
    world.advance(42s);
    for (const bool useToken : {false, true, true}) {
        const End end = attempt();
        ASSERT_EQ(end.error, Error());
        EXPECT_TRUE(isUnlocked(desk));
        EXPECT_FALSE(Facts(desk.device).get(facts::uiLocked));
        EXPECT_EQ(end.device.name, "Watch");
        EXPECT_EQ(end.results.at("Success"), Value(1));
        EXPECT_EQ(end.results.at("Distance"), Value(1.0));
        EXPECT_EQ(end.results.at("TimeSinceLastWake"), Value(42));
        EXPECT_FALSE(end.results.contains("ErrorCode"));

        const auto frames = takeFrames();
        ASSERT_THAT(typesOf(frames), ElementsAre(301, 301, 8, 9, 10, 11));
        for (const Carried& info : {frames[0], frames[1]})
            EXPECT_EQ(proto::decodeOrEmpty<SDAutoUnlockZPLKInfo>(info.wrapper.payload.value()).useToken, useToken);
        lock(desk);
    }
    EXPECT_THAT(heard->beginnings, ElementsAre("Watch", "Watch", "Watch"));
    EXPECT_EQ(watch.log->count("unlocked by Cuffin"), 3);
    EXPECT_EQ(RecordedMetrics(watch.folder).lines(metrics::powerFile).size(), 6u);
    EXPECT_THAT(leftovers(), IsEmpty());
    EXPECT_EQ(wakeUpsWithin(60s), 0);
}

TEST_F(Attempt, StopsAfterFiveFailuresUntilThePasscodeIsTyped) {
    cut(watch);
    EXPECT_EQ(failureCode(), 131) << "and is not counted";
    joinAll();
    setDistance(desk, watch, 3);
    for (int round = 0; round < 5; ++round) EXPECT_EQ(failureCode(), 130);
    EXPECT_TRUE(heard->attempts.back().counted);

    setDistance(desk, watch, 2.99);
    takeFrames();
    EXPECT_EQ(failureCode(), 127);
    EXPECT_EQ(heard->attempts.back().results.at("ErrorString"), Value("Reached attempt limit"));
    EXPECT_THAT(takeFrames(), IsEmpty());

    unlock(desk);
    lock(desk);
    expectUnlockAndLock();
    restartConveyd(desk);
    EXPECT_EQ(failureCode(), 127) << "it has not seen the computer unlocked";
}

TEST_F(Attempt, NeedsAWatchThatIsWornAndUnlocked) {
    const struct {
        const char* wrist;
        bool locked;
        std::int64_t code;
    } cases[] = {{"off", false, 158}, {"on", true, 135}, {"off", true, 159}, {"undetected", false, 119}};
    for (const auto& each : cases) {
        watch.setFact(facts::wrist, each.wrist);
        if (each.locked) lock(watch);
        EXPECT_EQ(failureCode(), each.code);
        watch.setFact(facts::wrist, "on");
        unlock(watch);
        expectUnlockAndLock();
    }
    watch.setFact(facts::wifi, false);
    EXPECT_EQ(failureCode(), 199);
    watch.setFact(facts::wifi, true);
    watch.setFact(facts::lostMode, true);
    EXPECT_EQ(failureCode(), 119);
    watch.setFact(facts::lostMode, false);
    expectUnlockAndLock();
    desk.setFact(facts::lostMode, true);
    EXPECT_EQ(failureCode(), 127);
    desk.setFact(facts::lostMode, false);
    unlock(desk);
    lock(desk);
    expectUnlockAndLock();
    watch.setManagedPreference(kAutoUnlockRestrictionsDomain, "allowAutoUnlock", false);
    EXPECT_EQ(failureCode(), 119);
    EXPECT_THAT(leftovers(), IsEmpty());
}

TEST_F(Attempt, AnUnpairedWatchOpensNothingUntilItIsPairedAndEnabledAgain) {
    for (const bool isRunning : {true, false}) {
        SCOPED_TRACE(isRunning);
        if (!isRunning) conveydOf(watch).kill();
        ASSERT_FALSE(changePairing(phone, watch, &pairing::Control::remove));
        if (!isRunning) conveydOf(watch).start();
        world.advance(10s);
        EXPECT_FALSE(holdsSecrets(watch));
        EXPECT_NE(attempt().error, Error());
        EXPECT_FALSE(isUnlocked(desk));

        ASSERT_FALSE(pair(phone, watch));
        unlock(desk);
        enableAndLock();
    }
}

TEST_F(Attempt, EndsAndIsRefusedWhenManagementForbidsIt) {
    const auto allow = [&](bool allowed) {
        desk.setManagedPreference(kAutoUnlockRestrictionsDomain, "allowAutoUnlock", allowed);
        desk.post(profileListChangedName);
    };
    int changesOfTheList = 0;
    TestProgram& settings = desk.client();
    settings.run([&] {
        settings.keep(DistributedCenter::current()->observe(SFAutoUnlockManagerDevicesChangedNotification,
                                                            [&](const auto&) { ++changesOfTheList; }));
    });
    cut(desk, watch, ether::ServiceID::ranging);
    beginAttempt();
    EXPECT_EQ(state(), SFAutoUnlockState::watchConnected);
    allow(false);
    EXPECT_EQ(endOfAttempt().error.code, 111);
    joinAll();
    EXPECT_THAT(leftovers(), IsEmpty());
    EXPECT_FALSE(isUnlocked(desk));
    EXPECT_EQ(failureCode(), 111);
    EXPECT_EQ(changesOfTheList, 1);
    allow(true);
    expectUnlockAndLock();
    EXPECT_EQ(changesOfTheList, 2);
}

TEST_F(Attempt, EndsWhenTheWatchChangesWhileItRuns) {
    cut(desk, watch, ether::ServiceID::link);
    beginAttempt();
    EXPECT_EQ(state(), SFAutoUnlockState::watchConnected);
    lock(watch);
    joinAll();
    const Instant sighted = world.engine.now();
    EXPECT_EQ(endOfAttempt().error.code, 103);
    EXPECT_LE(world.engine.now() - sighted, 35s);
    unlock(watch);

    // It is taken off while another request still has its link, and gives no token.
    const auto other = conveydOf(watch).run([] {
        const auto request = std::make_shared<SDAutoUnlockWiFiRequest>();
        request->zplkInfo = Dictionary();
        request->queueAvailableHandler = [](const auto&) {};
        request->activateWithCompletion({});
        return request;
    });
    beginAttempt();
    watch.setFact(facts::wrist, "off");
    conveydOf(watch).run([&] { other->invalidate(); });
    EXPECT_EQ(endOfAttempt().error.code, 158);
    EXPECT_FALSE(isUnlocked(desk));
    watch.setFact(facts::wrist, "on");

    // It has sent its token, and is taken off before it is measured.
    cut(desk, watch, ether::ServiceID::ranging);
    beginAttempt();
    watch.setFact(facts::wrist, "off");
    joinAll();
    EXPECT_EQ(endOfAttempt().error.code, 138);
    EXPECT_FALSE(isUnlocked(desk));
    watch.setFact(facts::wrist, "on");
    expectUnlockAndLock();

    cut(desk, watch, ether::ServiceID::ranging);
    beginAttempt();
    restartConveyd(watch);
    joinAll();
    EXPECT_EQ(endOfAttempt().error.code, 138);
    expectUnlockAndLock();
    EXPECT_THAT(leftovers(), IsEmpty());
}

TEST_F(Attempt, TellsOfRadiosThatAreOffFiveTimes) {
    const auto isShown = [&](std::int64_t code) {
        EXPECT_EQ(failureCode(), code);
        return heard->attempts.back().error.userInfo.get(SDAutoUnlockShowScreenLockErrorKey, false);
    };
    desk.setFact(facts::internetSharing, true);
    EXPECT_EQ(failureCode(), 146);
    desk.setFact(facts::internetSharing, false);

    desk.setFact(facts::wifi, false);
    cut(watch);
    EXPECT_EQ(failureCode(), 131) << "no watch is there that Wi-Fi would have served";
    joinAll();
    for (int round = 1; round <= 7; ++round) EXPECT_EQ(isShown(120), round <= 5) << round;
    desk.setFact(facts::bluetooth, false);
    for (int round = 1; round <= 6; ++round) EXPECT_EQ(isShown(124), round <= 5) << round;

    desk.setFact(facts::wifi, true);
    unlock(desk);
    restartConveyd(desk);
    lock(desk);
    EXPECT_FALSE(isShown(123));
    desk.setFact(facts::bluetooth, true);
    expectUnlockAndLock();
}

TEST_F(Attempt, WaitsFiveSecondsForTheLidOrADisplay) {
    desk.setFact(facts::lidClosed, true);
    for (int round = 0; round < 6; ++round) EXPECT_EQ(failureCode(), 145) << "and is not counted";

    beginAttempt();
    world.advance(2s);
    desk.setFact(facts::externalDisplay, true);
    EXPECT_EQ(endOfAttempt().results.at("DisplayWait"), Value(2.0));
    lock(desk);

    desk.setFact(facts::externalDisplay, false);
    beginAttempt();
    world.advance(3s);
    desk.setFact(facts::lidClosed, false);
    EXPECT_EQ(endOfAttempt().results.at("ClamshellWait"), Value(3.0));
    EXPECT_TRUE(isUnlocked(desk));
}

// The lid holds the attempt just before the unlock.
TEST_F(Attempt, LocksAgainWhenItCannotConfirm) {
    const auto codeAfter = [&](const Task& mishap) {
        desk.setFact(facts::lidClosed, true);
        beginAttempt();
        mishap();
        const int unlocksBefore = desk.log->count("VKX Unlock succeeded");
        desk.setFact(facts::lidClosed, false);
        const Error error = endOfAttempt().error;
        EXPECT_EQ(desk.log->count("VKX Unlock succeeded"), unlocksBefore + 1);
        EXPECT_FALSE(isUnlocked(desk));
        EXPECT_TRUE(Facts(desk.device).get(facts::uiLocked));
        joinAll();
        EXPECT_FALSE(enable(watch).error);
        lock(desk);
        return error.code;
    };
    const auto forgetKey = [&](TestDevice& device, TestDevice& peer) {
        withKeys(device, [&](auto& keys) { keys.secrets.deleteRangingKeyForDeviceID(idOf(peer)); });
    };
    EXPECT_EQ(codeAfter([&] { cut(desk, watch); }), 136);
    EXPECT_EQ(codeAfter([&] { forgetKey(desk, watch); }), 189);
    EXPECT_EQ(codeAfter([&] { forgetKey(watch, desk); }), 191);

    unlock(desk);
    desk.setFact(facts::lidClosed, true);
    beginAttempt();
    cut(desk, watch);
    desk.setFact(facts::lidClosed, false);
    EXPECT_EQ(endOfAttempt().error.code, 136);
    EXPECT_TRUE(isUnlocked(desk)) << "as it was before";
}

// An old watch needs no session key, so the key store alone stands in its way.
TEST_F(Attempt, DoesNotUnlockForAWatchThatIsDisabledWhileItRuns) {
    watch.setFact(facts::systemVersion, "3.0.0");
    restartConveyd(watch);
    expectUnlockAndLock();  // for a token

    desk.setFact(facts::lidClosed, true);
    beginAttempt();
    EXPECT_TRUE(disable(watch));
    desk.setFact(facts::lidClosed, false);
    EXPECT_EQ(endOfAttempt().error.code, 101);
    EXPECT_FALSE(isUnlocked(desk));
}

TEST_F(Attempt, DoesNotUnlockOnceTheWatchsKeyIsReplaced) {
    expectUnlockAndLock();
    unlock(desk);
    const Bytes otherKey = *withKeys(phone, [](auto& keys) { return keys.ltks.localLTK(); });
    withKeys(desk, [&](auto& keys) {
        ASSERT_TRUE(unlockKeychain::storeLongTermKey(unlockKeychain::newLTKInfo(otherKey, {}), idOf(watch), "Watch"));
        keys.ltks.checkRemoteLTKForDeviceID(idOf(watch));
    });
    lock(desk);
    EXPECT_EQ(failureCode(), 117);
}

TEST_F(Attempt, TakesOnlyEnabledWatchesAndOneOfThem) {
    TestDevice& second = addPairedWatch("Second", add("Second Phone", "phone"));
    TestDevice& strangers =
        addPairedWatch("Stranger's", add("Stranger's Phone", "phone", "lee@example.com"), "lee@example.com");
    for (const TestDevice* near : {&second, &strangers}) setDistance(desk, *near, 0.5);
    cut(watch);
    EXPECT_EQ(failureCode(), 131);
    joinAll();

    ASSERT_FALSE(enable(second).error);
    lock(desk);
    expectUnlockAndLock();
    EXPECT_EQ(heard->beginnings.size(), 1u);
    lock(watch);
    EXPECT_EQ(attempt().device.name, "Second");
    lock(desk);
    cut(second);
    EXPECT_EQ(failureCode(), 135) << "what the one watch has said, once the other is given up";
    EXPECT_THAT(leftovers(), IsEmpty());
    EXPECT_EQ(heard->attempts.size(), 4u);
}

TEST_F(Attempt, IsNotDisturbedByTheOneBeforeOrASecondRequest) {
    cut(watch);
    EXPECT_EQ(failureCode(), 131);
    beginAttempt();  // while the session of the first still tries to say so
    EXPECT_EQ(state(), SFAutoUnlockState::inProgress);
    std::vector<std::pair<bool, Error>> replies;
    withManager(desk, [&](auto& manager) {
        EXPECT_TRUE(manager.attemptInProgress());
        manager.attemptAutoUnlock({AttemptType::authorization, {}, [&](bool started, const Error& error) {
                                       replies.emplace_back(started, error);
                                   }});
    });
    desk.setFact(facts::lidClosed, true);
    world.advance(3s);
    joinAll();
    world.advance(3s);
    desk.setFact(facts::lidClosed, false);

    EXPECT_EQ(endOfAttempt().error, Error());
    EXPECT_THAT(replies, ElementsAre(std::pair(false, Error())));
    EXPECT_EQ(state(), SFAutoUnlockState::notInProgress);
    EXPECT_THAT(leftovers(), IsEmpty());
    EXPECT_EQ(heard->attempts.size(), 2u);
}

TEST_F(Attempt, CallsAnOldWatchThroughItsPhone) {
    watch.setFact(facts::systemVersion, "3.0.0");
    restartConveyd(watch);
    const auto assertions = [&] {
        return conveydOf(watch).run([] { return PowerAssertions::current()->held().size(); });
    };
    const auto advertisesEagerly = [&] {
        return stateOf(watch).find("every 0.1 s: activity=7 ue=") != std::string::npos;
    };

    for (int round = 0; round < 2; ++round) {
        expectUnlockAndLock();
        world.advance(5s);
    }
    EXPECT_THAT(takeFrames(), IsEmpty()) << "the links are encrypted";
    EXPECT_EQ(watch.log->count("Received trigger message over nearby pipe"), 2);
    EXPECT_EQ(phone.log->count("Received ACK (time"), 2);
    world.advance(6900ms);
    EXPECT_EQ(assertions(), 1u);
    EXPECT_TRUE(advertisesEagerly()) << stateOf(watch);
    world.advance(200ms);
    EXPECT_EQ(assertions(), 0u);
    EXPECT_FALSE(advertisesEagerly());

    // Only the phone is in reach, and says how the watch is.
    cut(desk, watch);
    const Instant start = world.engine.now();
    EXPECT_EQ(failureCode(), 132);
    EXPECT_EQ(world.engine.now() - start, 12s);
    EXPECT_EQ(heard->beginnings.back(), "Proxied Cuffin");
    cut(desk, phone, ether::ServiceID::link);
    EXPECT_EQ(failureCode(), 143);
    lock(watch);
    EXPECT_EQ(failureCode(), 135);
    watch.setFact(facts::wrist, "off");
    EXPECT_EQ(failureCode(), 144);
    joinAll();
    EXPECT_THAT(leftovers(), IsEmpty());
}

TEST_F(Attempt, APhoneFollowsItsWatch) {
    const auto speaksForIt = [&] { return stateOf(phone).find("Proxy Advertising Enabled: YES") != std::string::npos; };
    EXPECT_TRUE(speaksForIt());
    restartConveyd(phone);
    world.advance(5s);
    EXPECT_TRUE(speaksForIt());

    withTransport(watch, [](auto& transport) {
        transport.sendPayload({{}, std::string(QDNDefaultPairedDevice), SDAutoUnlockMessageTypeWatchInfoRequest}, {});
    });
    world.settle();
    EXPECT_TRUE(speaksForIt()) << "a request is no answer";

    setDistance(phone, watch, 200);
    world.advance(5s);
    takeMessages();
    EXPECT_THAT(stateOf(phone), testing::HasSubstr("Paired Watch Unlock Enabled: NO"));
    setDistance(phone, watch, 1);
    world.advance(5s);
    EXPECT_TRUE(speaksForIt());
    EXPECT_THAT(typesOf(takeMessages(), 400), ElementsAre(302, 303));
}

TEST_F(Attempt, RangesInTheDriversFormOrNotAtAll) {
    desk.setPreference("AutoUnlockUseGeonix", false);
    expectUnlockAndLock();
    setDistance(desk, watch, 3);
    EXPECT_EQ(failureCode(), 130);
    desk.setPreference("DisableRanging", true);
    expectUnlockAndLock();
    desk.setPreference("DisableRanging", false);
    setDistance(desk, watch, 1);
    desk.setPreference("AUUseRangingKey", false);
    EXPECT_EQ(failureCode(), 137);
    watch.setPreference("AUUseRangingKey", false);
    expectUnlockAndLock();
}

TEST_F(Attempt, TestModeNeedsTheRightPasscode) {
    const auto authorize = [&] {
        beginAttempt(AttemptType::authorization);
        return endOfAttempt();
    };
    cut(watch);
    desk.setPreference(SFAutoUnlockManagerAutoUnlockTestModeDictionary,
                       Dictionary{{std::to_string(getuid()), Dictionary{{"AUTestMode", "1"}}}});
    desk.setPreference(SFAutoUnlockManagerAutoUnlockAuthorizationTestModeDefault, true);
    desk.setPreference(SFAutoUnlockManagerAutoUnlockTestModeDuration, "soon");
    EXPECT_EQ(failureCode(), 182);
    EXPECT_EQ(heard->attempts.back().results.at("Time"), Value(2.0));

    desk.setPreference(SFAutoUnlockManagerAutoUnlockTestModePassword, "wrong");
    EXPECT_EQ(failureCode(), 103);
    EXPECT_EQ(authorize().error.code, 185);

    desk.setPreference(SFAutoUnlockManagerAutoUnlockTestModePassword, passcode);
    expectUnlockAndLock();
    unlock(desk);
    EXPECT_EQ(authorize().device.hintToken.size(), 16u);
    lock(desk);
    desk.setPreference(SFAutoUnlockManagerAutoUnlockTestModeShouldFail, true);
    EXPECT_EQ(failureCode(), 103);
    EXPECT_EQ(heard->attempts.back().results.at("ErrorCode"), Value(182));
}

}  // namespace
