#include "Daemon/paired-unlock/key/SDUnlockKeyManager.h"
#include "platform/sensors/WearerFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/LockFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/settings/SettingsFile.h"
#include "platform/testing/TestDisk.h"
#include "tests/unlock/PairedDevices.h"

namespace {

struct Unlocking : PairedDevices {
    Unlocking() { enable(); }

    // The `usingRecord` of each request since the messages were last taken.
    std::vector<bool> takeRequests() {
        std::vector<bool> usingRecord;
        for (const Message& message : takeMessages())
            if (message.type == 103)
                usingRecord.push_back(
                    proto::decodeOrEmpty<SDUnlockSessionKeyExchangeRequest>(message.payload).usingRecord);
        return usingRecord;
    }

    // Leaves the token with the watch, which has not heard it yet.
    void cycleUpToTheToken() {
        watch.lock();
        phone.stopHearing();
        cycle();
        watch.stopHearing();
        phone.hearAgain();
    }
};

TEST_F(Unlocking, TheSecretOpensBagAndScreenAndThenEachToken) {
    for (const bool usesRecord : {true, false, false}) {
        ASSERT_TRUE(cycle());
        EXPECT_FALSE(Facts(watch.device.device).get(facts::uiLocked));
        const auto messages = takeMessages();
        Types types;
        for (const Message& message : messages) types.push_back(message.type);
        EXPECT_EQ(types, (Types{103, 1004, 104, 1005, 1001}));
        EXPECT_EQ(proto::decodeOrEmpty<SDUnlockSessionKeyExchangeRequest>(payloadOf(messages, 103)).usingRecord,
                  usesRecord);
    }
    phone.lock();
    phone.unlock();
    EXPECT_EQ(takeTypes(), Types{}) << "the watch is known to be open";

    EXPECT_THAT(phone.daemon.run([] { return SDUnlockKeyManager::sharedKeyManager()->generateDebugInfo(); }),
                testing::IsSupersetOf({"Unlock Enabled:YES", "Unlock VKX Session ID:-1", "Remote Device Locked:NO"}));
    EXPECT_EQ(phone.openKeyStoreSessions() + watch.openKeyStoreSessions(), 0);
}

TEST_F(Unlocking, AWatchReportsItsLockOnceItsFullDiskHasRoomAgain) {
    ASSERT_TRUE(cycle());
    phone.lock();
    {
        const testDisk::Trouble full(watch.device.folder);
        watch.lock();
        world.advance(5s);
    }
    world.advance(15s);
    phone.unlock();
    EXPECT_FALSE(watch.isLocked());
}

TEST_F(Unlocking, ALostTokenFallsBackToTheSecret) {
    ASSERT_TRUE(cycle());
    watch.daemon.restart();
    EXPECT_TRUE(cycle());
    EXPECT_EQ(takeRequests(), (std::vector{false, true}));

    // The lock report passes the confirmation, so the phone keeps a token that is used up.
    cycleUpToTheToken();
    inject(watch, phone, 1001, {0x10, 0x01});
    watch.hearAgain();
    EXPECT_TRUE(cycle());
    EXPECT_EQ(takeRequests(), (std::vector{false, true}));
}

TEST_F(Unlocking, AWatchThatIsNotWornOrIsLostSaysWhy) {
    struct Case {
        const char* wrist;
        bool moved, lost;
        std::uint32_t reason;
    };
    for (const Case each : {Case{"off", true, false, 5},
                            {"undetected", true, false, 5},
                            {"on", false, false, 6},
                            {"off", false, false, 7},
                            {"on", true, true, 4}}) {
        SCOPED_TRACE(each.reason);
        watch.device.setFact(facts::wrist, each.wrist);
        watch.device.setFact(facts::wristMoved, each.moved);
        watch.device.setFact(facts::lostMode, each.lost);
        EXPECT_FALSE(cycle());
        EXPECT_EQ(takeResetReason(), each.reason);
    }
    watch.device.setFact(facts::lostMode, false);

    // Also when that comes after the request.
    for (const char* wrist : {"off", "undetected"}) {
        cycleUpToTheToken();
        watch.device.setFact(facts::wrist, wrist);
        watch.device.setFact(facts::wrist, "on");
        watch.hearAgain();
        EXPECT_EQ(takeResetReason(), 13u);
        EXPECT_TRUE(watch.isLocked()) << "it may be somebody else who wears it now";
    }
    cycleUpToTheToken();
    watch.device.setFact(facts::lostMode, true);
    watch.hearAgain();
    EXPECT_EQ(takeResetReason(), 4u);
    EXPECT_TRUE(watch.isLocked());
    watch.device.setFact(facts::lostMode, false);
    EXPECT_TRUE(cycle());
}

TEST_F(Unlocking, AWatchLockedSinceItsStartWaitsForItsOwnPasscodeAndStaysOn) {
    watch.lock();
    watch.device.reboot();
    world.advance(10s);
    EXPECT_FALSE(cycle());
    watch.unlock();
    EXPECT_TRUE(cycle());
}

TEST_F(Unlocking, APhoneThatIsLockedAgainMakesNoToken) {
    watch.stopHearing();
    cycle();
    phone.lock();
    watch.hearAgain();
    EXPECT_EQ(takeResetReason(), 3u);
    EXPECT_TRUE(watch.isLocked());
    EXPECT_TRUE(cycle());
}

TEST_F(Unlocking, AReplayOpensNothingAndStartsNothing) {
    ASSERT_TRUE(cycle());
    const auto recorded = takeMessages();
    watch.lock();
    takeMessages();

    SDUnlockSessionKeyExchangeResponse keyFailed;
    keyFailed.keyFailed = true;
    inject(watch, phone, 1005, payloadOf(recorded, 1005));
    inject(watch, phone, 1004, keyFailed.data());
    EXPECT_EQ(takeTypes(), Types{});
    inject(watch, phone, 1004, payloadOf(recorded, 1004));
    EXPECT_EQ(takeResetReason(), 9u);

    UnlockingDevice& stranger = add("Stranger", {"phone"});
    for (const Message& message : recorded)
        inject(stranger, message.from == "Phone" ? watch : phone, message.type, message.payload);
    EXPECT_EQ(takeTypes(), Types{});

    phone.stopHearing();
    inject(phone, watch, 104, payloadOf(recorded, 104));
    EXPECT_EQ(takeResetReason(), 13u);
    inject(phone, watch, 103, payloadOf(recorded, 103));
    inject(phone, watch, 104, payloadOf(recorded, 104));
    EXPECT_FALSE(proto::decodeOrEmpty<SDUnlockSessionConfirmation>(payloadOf(takeMessages(), 1005)).success);
    EXPECT_TRUE(watch.isLocked());
}

TEST_F(Unlocking, AForgedAnswerEndsThePairingsKeys) {
    ASSERT_TRUE(cycle());
    auto forged = proto::decodeOrEmpty<SDUnlockSessionKeyExchangeResponse>(payloadOf(takeMessages(), 1004));
    watch.stopHearing();
    cycle();
    const auto request = proto::decodeOrEmpty<SDUnlockSessionKeyExchangeRequest>(payloadOf(takeMessages(), 103));
    inject(watch, phone, 1004, forged.data());
    EXPECT_EQ(takeTypes(), Types{}) << "of another session";
    forged.sessionID = request.sessionID;
    inject(watch, phone, 1004, forged.data());
    EXPECT_EQ(takeTypes(), Types{2});
    EXPECT_FALSE(exists(phone.keyFile()));
    watch.hearAgain();
    EXPECT_TRUE(watch.isLocked());
    expectBothOff();
}

TEST_F(Unlocking, AChangedKeyOnEitherSideTurnsItOffUntilTheNextEnabling) {
    for (UnlockingDevice* side : {&watch, &phone}) {
        SCOPED_TRACE(side->device.name);
        *SettingsFile(side->keyFile()).update([](auto& stored) {
            stored["SDUnlockRemoteLTK"].template as<Bytes>()->at(30) ^= 1;
        });
        side->daemon.restart();
        EXPECT_FALSE(cycle());
        expectBothOff();
        enable();
        EXPECT_TRUE(cycle());
    }
}

TEST_F(Unlocking, ASecondUnlockSendsTheSameRequestWhichOutlivesTheFailureOfTheFirst) {
    watch.lock();
    cut(phone.device, watch.device);
    cycle();
    world.advance(30s);
    cycle();
    world.advance(40s);  // the first send has failed, and the first 65 s are over
    joinAll();
    EXPECT_FALSE(watch.isLocked());
    EXPECT_EQ(takeRequests().size(), 1u);
}

TEST_F(Unlocking, AStartThatFailsAtOnceLeavesTheScreensUnlockItsTry) {
    watch.lock();
    phone.lock();
    const Path bag = phone.device.device.libraryFolder() / "KeyStore", aside = bag.native() + ".aside";
    rename(bag, aside);
    *replaceFile(bag, {});
    phone.device.setFact(facts::lockState, facts::bagUnlocked);
    ASSERT_TRUE(watch.isLocked());
    remove(bag);
    rename(aside, bag);
    phone.device.setFact(facts::uiLocked, false);
    EXPECT_FALSE(watch.isLocked());
}

TEST_F(Unlocking, AWatchLocksWhenItIsTakenOff) {
    const struct {
        const char *before, *after;
        bool locks;
    } cases[] = {{"on", "undetected", false}, {"undetected", "off", false}, {"off", "on", false}, {"on", "off", true}};
    for (const auto& each : cases) {
        SCOPED_TRACE(std::string(each.before) + " " + each.after);
        watch.device.setFact(facts::wrist, each.before);
        watch.unlock();
        watch.device.setFact(facts::wrist, each.after);
        EXPECT_EQ(watch.isLocked(), each.locks);
    }
    watch.device.setFact(facts::wrist, "on");
    EXPECT_TRUE(watch.isLocked());

    watch.unlock();
    watch.daemon.kill();
    watch.device.setFact(facts::wrist, "off");
    watch.daemon.start();
    world.settle();
    EXPECT_TRUE(watch.isLocked()) << "also when conveyd was away";
    watch.unlock();
    watch.daemon.restart();
    world.settle();
    EXPECT_FALSE(watch.isLocked());

    watch.becomeNew();
    watch.device.setFact(facts::wrist, "off");
    EXPECT_FALSE(watch.isLocked()) << "nobody could open it again";
}

TEST_F(Unlocking, AWatchThatIsTakenOffLocksWhateverItsDiskIsLike) {
    using testDisk::Trouble;
    watch.device.setFact(facts::wrist, "off");
    watch.unlock();
    {
        const Trouble full(watch.device.folder);
        watch.device.setFact(facts::wrist, "on");
    }
    watch.daemon.kill();
    watch.device.setFact(facts::wrist, "off");
    watch.daemon.start();
    world.settle();
    EXPECT_TRUE(watch.isLocked());

    watch.device.setFact(facts::wrist, "on");
    watch.unlock();
    *Facts(watch.device.device).makeRoomForLock();
    {
        const Trouble full(watch.device.folder);
        EXPECT_TRUE(watch.device.run([] { return Facts().set(facts::wrist, "off"); }));
        world.settle();
        EXPECT_TRUE(watch.isLocked());
    }

    watch.device.setFact(facts::wrist, "on");
    watch.unlock();
    const Trouble unreadable(watch.device.device.libraryFolder() / "KeyStore", Trouble::unreadable);
    watch.device.setFact(facts::wrist, "off");
    EXPECT_TRUE(watch.isLocked()) << "it may have a passcode";
}

TEST_F(Unlocking, APhoneWithoutAPasscodeIsNoKey) {
    for (const char* next : {"", "its finder's"}) {
        phone.setPasscode("");
        phone.setPasscode(next);
        EXPECT_FALSE(cycle());
        expectBothOff();
        phone.setPasscode("mine");
        enable();
    }
}

TEST_F(Unlocking, TheWatchReportsEachLockingOnce) {
    const std::pair<std::int64_t, Types> steps[] = {
        {facts::bagLocking, {1001}}, {facts::bagLocked, {}}, {facts::bagUnlocked, {1001}}, {facts::bagLocked, {1001}}};
    for (const auto& [state, types] : steps) {
        watch.device.setFact(facts::lockState, state);
        EXPECT_EQ(takeTypes(), types) << state;
    }
    watch.daemon.restart();
    world.settle();
    EXPECT_EQ(takeTypes(), Types{1001});
}

TEST_F(Unlocking, RequestsThatLackSomethingAreReset) {
    watch.lock();
    phone.stopHearing();
    SDUnlockSessionKeyExchangeRequest request;
    inject(phone, watch, 103, request.data());
    EXPECT_EQ(takeResetReason(), 8u);
    request.sessionID = 0xFFFFFFFF;
    inject(phone, watch, 103, request.data());
    EXPECT_EQ(takeResetReason(), 1u);

    request.sessionID = 0;
    request.usingRecord = true;
    request.key = Bytes(32, 9);
    inject(phone, watch, 103, request.data());
    inject(phone, watch, 103, request.data());
    EXPECT_EQ(takeTypes(), Types{1004});
    inject(phone, watch, 104, {});
    EXPECT_EQ(takeResetReason(), 11u);
}

TEST_F(Unlocking, NoTruncationOfAnyMessageOpensTheWatch) {
    std::map<int, Message> samples;
    const auto keepSamples = [&] {
        for (const Message& message : takeMessages()) samples.emplace(message.type, message);
    };
    inject(phone, watch, 108, {});
    remove(watch.keyFile());
    for (const Task& step : std::initializer_list<Task>{[&] { watch.enable(); }, [&] { phone.stash(); },
                                                        [&] { phone.askState(); }, [&] { cycle(); }}) {
        step();
        keepSamples();
    }
    samples.insert({{1, {"Phone", 1, {8, 1, 16, 7, 24, 5}}}, {2, {"Phone", 2, {8, 1}}}, {108, {"Phone", 108, {8, 1}}}});
    ASSERT_EQ(samples.size(), 22u);

    watch.lock();
    for (const auto& [type, sample] : samples) {
        if (!watch.saysOn() || !phone.saysOn()) enable();
        const bool isFromPhone = sample.from == "Phone";
        for (auto end = sample.payload.begin(); end != sample.payload.end(); ++end)
            inject(isFromPhone ? phone : watch, isFromPhone ? watch : phone, type, Bytes(sample.payload.begin(), end));
        ASSERT_TRUE(watch.isLocked()) << type;
    }
    enable();
    EXPECT_TRUE(cycle());
}

TEST_F(Unlocking, StashRequestsShareOneExchange) {
    watch.stopHearing();
    const auto first = phone.stash(), second = phone.stash();
    watch.hearAgain();
    EXPECT_TRUE(first->flag && second->flag);
    EXPECT_EQ(takeTypes(), (Types{105, 1006, 106, 1007}));

    watch.stopHearing();
    const auto unanswered = phone.stash();
    world.advance(19s);
    EXPECT_EQ(unanswered->count, 0);
    world.advance(1s);
    EXPECT_EQ(unanswered->error.code, 107);
    watch.hearAgain();
    world.advance(2min);
    EXPECT_EQ(phone.openKeyStoreSessions() + watch.openKeyStoreSessions(), 0);

    phone.lock();
    EXPECT_EQ(phone.stash()->error.text, "Could not initiate stash creation");
    phone.unlock();
    watch.device.setFact(facts::lockState, facts::bagLocking);
    EXPECT_EQ(phone.stash()->error.text, "Error getting repsonse key");
    EXPECT_EQ(watch.stash()->error.code, 109);
    phone.disable();
    EXPECT_EQ(phone.stash()->error.code, 109);
}

TEST_F(Unlocking, StateRequestsShareOneAnswerAndBringTheSidesIntoLine) {
    watch.stopHearing();
    const auto first = phone.askState(), second = phone.askState();
    phone.request([](SFUnlockProtocol& manager) { manager.unlockStateForDevice("", nullptr); });
    watch.hearAgain();
    EXPECT_EQ(first->state, (SFUnlockState{true, true}));
    EXPECT_EQ(second->state, first->state);
    EXPECT_EQ(takeTypes(), (Types{3, 4}));
    EXPECT_EQ(watch.askState()->error.code, 109);

    watch.stopHearing();
    const auto unanswered = phone.askState();
    world.advance(25s);
    EXPECT_EQ(unanswered->error.code, 113);
    const auto incomplete = phone.askState();
    inject(watch, phone, 4, {0x10, 0x01});
    EXPECT_EQ(incomplete->error.text, "Response is missing information");
    watch.hearAgain();
    cut(phone.device, watch.device);
    const auto unsent = phone.askState();
    world.advance(11s);
    EXPECT_EQ(unsent->error.text, "State request failed to send");
    joinAll();

    for (const auto& [from, to] : {std::pair{&phone, &watch}, {&watch, &phone}}) {
        enable();
        inject(*from, *to, 2, {});
        EXPECT_TRUE(from->saysOn());
        EXPECT_EQ(phone.askState()->state, (SFUnlockState{false, true}));
        expectBothOff();
    }
}

}  // namespace
