#include <sys/xattr.h>

#include "Daemon/paired-unlock/LongTermKeyFile.h"
#include "notewaved/Notewaved.h"
#include "platform/keychain/KeychainItem.h"
#include "platform/notices/DistributedCenter.h"
#include "platform/settings/Defaults.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/LockFacts.h"
#include "platform/settings/SettingsFile.h"
#include "platform/testing/TestDisk.h"
#include "tests/unlock/PairedDevices.h"

namespace {

using Enabling = PairedDevices;

void flipBitOf(const Path& file, std::string_view key) {
    *SettingsFile(file).update([&](Dictionary& stored) { stored[key].as<Bytes>()->at(30) ^= 1; });
}

// What is there becomes unreadable, and nothing can be written in its place.
Subscription obstruct(const Path& file) {
    const Path aside = file.native() + ".aside";
    rename(file, aside);
    create_directories(file / "obstacle");
    return Subscription([=] {
        remove_all(file);
        rename(aside, file);
    });
}

TEST_F(Enabling, TheMainRoad) {
    int announced = 0;
    phone.device.install(builtManifest("com.velmar.notewaved"), notewavedMain);
    phone.client.run([&] {
        phone.client.keep(DistributedCenter::current()->observe(SFPairedUnlockStateChangedNotification,
                                                                [&](const auto&) { ++announced; }));
    });
    world.advance(1min);
    EXPECT_EQ(typesOfPairing, (Types{108, 1008, 107}));
    expectBothOff();

    EXPECT_TRUE(watch.enable()->flag);
    const auto messages = takeMessages();
    ASSERT_EQ(messages.size(), 4u);
    EXPECT_FALSE(proto::decodeOrEmpty<SDUnlockSetupRequest>(payloadOf(messages, 1002)).longTermKey.has());
    EXPECT_TRUE(phone.saysOn() && watch.saysOn());
    EXPECT_EQ(announced, 1);
    const Dictionary stored = SettingsFile(watch.keyFile()).read();
    EXPECT_EQ(stored.size(), 5u);
    EXPECT_TRUE(getxattr(watch.keyFile().c_str(), excludedFromBackupAttribute, nullptr, 0) > 0 || errno == ENOTSUP);

    EXPECT_TRUE(watch.disable()->flag);
    expectBothOff();
    EXPECT_EQ(announced, 2);
    EXPECT_EQ(SettingsFile(watch.keyFile()).read(), stored);
    phone.client.kill();
}

TEST_F(Enabling, AFailureTurnsAWorkingUnlockOff) {
    struct Case {
        const char* name;
        std::function<UnlockAnswerRef()> attempt;
        int code;
        Types types;
    };
    const auto withPhone = [&](Task before, Task after) {
        return [=, this] {
            before();
            const auto answer = watch.enable();
            after();
            return answer;
        };
    };
    const Case cases[] = {
        {"wrong passcode", [&] { return watch.enable("wrong"); }, 101, {1002, 101, 1003, 102, 2}},
        {"phone locked", withPhone([&] { phone.lock(); }, [&] { phone.unlock(); }), 102, {1002, 101}},
        {"phone without passcode",
         withPhone([&] { phone.setPasscode(""); }, [&] { phone.setPasscode("new"); }),
         108,
         {2, 1002, 101}},
        {"phone that never had one",
         withPhone([&] { phone.becomeNew(); }, [&] { phone.setPasscode("new"); }),
         108,
         {2, 1002, 101}},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(each.name);
        enable();
        const auto answer = each.attempt();
        EXPECT_EQ(answer->error.code, each.code);
        EXPECT_FALSE(answer->flag);
        EXPECT_EQ(takeTypes(), each.types);
        expectBothOff();
        EXPECT_FALSE(cycle());
        watch.unlock();
    }
}

TEST_F(Enabling, ARefusedRequestSendsNothingAndChangesNothing) {
    enable();
    EXPECT_EQ(watch.enable("")->error.code, 112);
    EXPECT_EQ(takeTypes(), Types{});
    EXPECT_TRUE(cycle());
    EXPECT_EQ(add("Single", {"watch"}).enable()->error.code, 104);
}

TEST_F(Enabling, ASilentPhoneEndsTheRequestAndItsLateAnswersEndOff) {
    for (const bool hasKeys : {true, false}) {
        SCOPED_TRACE(hasKeys);
        enable();
        if (!hasKeys) remove(watch.keyFile());
        phone.stopHearing();
        const auto answer = watch.enable();
        world.advance(hasKeys ? 44s : 94s);
        EXPECT_EQ(answer->count, 0);
        world.advance(2s);
        EXPECT_EQ(answer->error.code, 107);
        phone.hearAgain();
        EXPECT_FALSE(watch.saysOn());
        EXPECT_FALSE(cycle());
        expectBothOff();
        watch.unlock();
    }
}

TEST_F(Enabling, ANewRequestEndsTheOldOneAndIgnoresItsAnswers) {
    for (const bool hasKeys : {true, false}) {
        SCOPED_TRACE(hasKeys);
        if (!hasKeys) remove(watch.keyFile());
        phone.stopHearing();
        const auto first = watch.enable("wrong"), second = watch.enable();
        EXPECT_EQ(first->error.code, 101);
        phone.hearAgain();
        EXPECT_TRUE(second->flag);
        EXPECT_TRUE(cycle());
    }
}

TEST_F(Enabling, TheLateFailureOfAnEarlierSendLeavesTheNewRequestAlone) {
    cut(phone.device, watch.device);
    watch.enable();
    world.advance(30s);
    const auto second = watch.enable();
    world.advance(20s);
    EXPECT_EQ(second->count, 0);
    joinAll();
    EXPECT_TRUE(second->flag);
}

TEST_F(Enabling, LostOrDamagedKeysAreReplacedOnce) {
    struct Case {
        const char* name;
        Task damage;
        Types before;  // the new keys
    };
    const auto restarted = [](UnlockingDevice& side, Task damage) {
        return [&side, damage] {
            damage();
            side.daemon.restart();
        };
    };
    const Case cases[] = {
        {"the watch's are gone", [&] { remove(watch.keyFile()); }, {}},
        {"the phone's are gone", [&] { remove(phone.keyFile()); }, {1002, 101}},
        {"the phone's are damaged", [&] { flipBitOf(phone.keyFile(), "SDUnlockLocalLTK"); }, {1002, 101}},
        {"the phone has others",
         [&] {
             SDUnlockClassALongTermKeyRequest request;
             request.longTermKey = SettingsFile(phone.keyFile()).read().get("SDUnlockLocalLTK", Bytes());
             inject(watch, phone, 1009, request.data());
         },
         {1002, 101, 1003, 102}},
        {"the watch's are damaged",
         restarted(watch, [&] { flipBitOf(watch.keyFile(), "SDUnlockRemoteLTK"); }),
         {1002, 101}},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(each.name);
        enable();
        EXPECT_EQ(watch.escrowRecords(), 1);
        each.damage();
        world.settle();
        takeMessages();
        EXPECT_TRUE(watch.enable()->flag);
        Types wanted = each.before;
        wanted.insert(wanted.end(), {1009, 109, 1002, 101, 1003, 102});
        EXPECT_EQ(takeTypes(), wanted);
        EXPECT_TRUE(cycle());
    }
}

TEST_F(Enabling, TheRetryBringsANewKeyAlsoAfterOneWasSentAndComesOnce) {
    remove(watch.keyFile());
    phone.stopHearing();
    const auto answer = watch.enable();
    for (const bool isRetried : {true, false}) {
        SDUnlockSetupSessionCreated refusal;
        refusal.sessionID =
            proto::decodeOrEmpty<SDUnlockClassALongTermKeyRequest>(payloadOf(takeMessages(), 1009)).sessionID;
        refusal.errorCode = 188;
        inject(phone, watch, 101, refusal.data());
        EXPECT_EQ(answer->error.code, isRetried ? 0 : 188);
    }
}

TEST_F(Enabling, KeysThatCannotBeSavedFailTheExchange) {
    remove(watch.keyFile());
    const Dictionary before = SettingsFile(phone.keyFile()).read();
    {
        const Subscription obstacle = obstruct(phone.keyFile());
        EXPECT_EQ(watch.enable()->error.code, 101);
    }
    EXPECT_EQ(SettingsFile(phone.keyFile()).read(), before);
    enable();
    EXPECT_TRUE(cycle());
}

TEST_F(Enabling, AnUnreadableFileOnOneSideCostsTheOtherNothing) {
    const Path bag = watch.device.device.libraryFolder() / "KeyStore" / "bag.plist";
    const std::pair<UnlockingDevice*, Path> files[] = {
        {&phone, phone.keyFile()}, {&watch, watch.keyFile()}, {&watch, bag}};
    enable();
    for (const auto& [side, file] : files) {
        SCOPED_TRACE(file);
        watch.lock();
        phone.lock();
        {
            const Subscription obstacle = obstruct(file);
            side->daemon.restart();
            takeMessages();
            phone.unlock();
            EXPECT_TRUE(watch.isLocked());
            EXPECT_FALSE(phone.askState()->flag);
            EXPECT_THAT(takeTypes(), testing::Not(testing::Contains(2)));
        }
        EXPECT_TRUE(cycle());
    }
}

TEST_F(Enabling, WhatAFullDiskKeepsFromGoingUnlocksNothing) {
    const Path record = watch.device.device.libraryFolder() / "KeyStore",
               secret = phone.device.device.libraryFolder() / "KeychainItems";
    {
        const testDisk::Trouble full(record);
        const Error error = watch.enable()->error;
        EXPECT_EQ(error.code, 101);
        EXPECT_NE(error.text, kSFUnlockPasscodeRefusedText) << "it was right";
    }
    EXPECT_EQ(watch.enable("wrong")->error.text, kSFUnlockPasscodeRefusedText);
    takeMessages();

    struct Case {
        const char* name;
        Path full;
        std::function<UnlockAnswerRef()> turnOff;
        bool succeeds;
        Types types;
    };
    const Case cases[] = {
        {"another enabling", record, [&] { return watch.enable(); }, false, {1002, 101, 2}},
        {"off on the watch", record, [&] { return watch.disable(); }, true, {2}},
        {"off on the phone", record, [&] { return phone.disable(); }, true, {2}},
        {"off on the phone, which is full", secret, [&] { return phone.disable(); }, true, {2}},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(each.name);
        enable();
        {
            const testDisk::Trouble full(each.full);
            EXPECT_EQ(each.turnOff()->flag, each.succeeds);
            EXPECT_EQ(takeTypes(), each.types);
        }
        expectBothOff();
        watch.daemon.restart();
        phone.daemon.restart();
        EXPECT_FALSE(cycle());
        expectBothOff();
        watch.unlock();
    }
    enable();
    EXPECT_TRUE(cycle());
}

TEST_F(Enabling, WorksOnALockedWatchWhoseLockThePhoneHasNotHeardOf) {
    enable();
    ASSERT_TRUE(cycle());
    phone.disable();
    watch.lock();
    enable();
    EXPECT_TRUE(cycle());
}

TEST_F(Enabling, BothDyingInTheMiddleLeavesNoRecordWithoutItsSecret) {
    enable();
    watch.stopHearing();
    watch.enable();
    phone.stopHearing();
    watch.hearAgain();
    cut(phone.device, watch.device);
    phone.hearAgain();  // stores the new secret
    phone.daemon.restart();
    watch.daemon.restart();
    world.advance(2min);
    joinAll();
    EXPECT_FALSE(cycle());
    expectBothOff();
}

TEST_F(Enabling, ARenamedWatchKeepsOneSecret) {
    enable();
    watch.device.setFact(facts::deviceName, "Kim's");
    world.advance(5s);
    enable();
    EXPECT_EQ(phone.escrowSecrets(), 1);
    EXPECT_EQ(KeychainItems(phone.device.device).copyMatching({{kKeychainAttrLabel, "Kim's"}}), kKeychainSuccess);
    EXPECT_TRUE(cycle());
}

TEST_F(Enabling, EndsWithTheWatchsPasscodeAlsoWhileItsDaemonIsAway) {
    for (const bool isRunning : {true, false}) {
        SCOPED_TRACE(isRunning);
        enable();
        if (!isRunning) watch.daemon.kill();
        watch.setPasscode("");
        world.advance(30s);
        EXPECT_EQ(takeTypes(), Types{2});
        EXPECT_EQ(phone.askState()->state, (SFUnlockState{false, false}));
        watch.setPasscode("another");
        expectBothOff();
    }
}

TEST_F(Enabling, ANewWatchHasNoPasscodeAndAcceptsNone) {
    watch.becomeNew();
    EXPECT_EQ(watch.enable("1234")->error.code, 101);
    EXPECT_EQ(phone.askState()->state, (SFUnlockState{false, false}));
}

TEST_F(Enabling, ADisableWaitsForAWatchThatIsAway) {
    enable();
    cut(watch.device);
    EXPECT_TRUE(phone.disable()->flag);
    world.advance(1h);
    EXPECT_TRUE(watch.saysOn());
    joinAll();
    expectBothOff();
}

TEST_F(Enabling, DisablingEndsTheRequestToo) {
    phone.stopHearing();
    const auto answer = watch.enable();
    EXPECT_TRUE(watch.disable()->flag);
    EXPECT_EQ(answer->error.code, 101);
    phone.hearAgain();
    world.advance(1min);
    expectBothOff();
}

TEST_F(Enabling, UnpairingLeavesNoRecordAndNoSecretAlsoWhenTheDaemonsMissIt) {
    for (const bool areRunning : {true, false}) {
        SCOPED_TRACE(areRunning);
        enable();
        const Path keys = watch.keyFile();
        for (UnlockingDevice* side : {&phone, &watch})
            if (!areRunning) side->daemon.kill();
        ASSERT_FALSE(changePairing(phone.device, watch.device, &pairing::Control::remove));
        world.advance(30s);
        EXPECT_EQ(watch.escrowRecords(), 0);
        EXPECT_EQ(phone.escrowSecrets(), 0);
        EXPECT_FALSE(exists(keys));
        ASSERT_FALSE(pair(phone.device, watch.device));
    }
}

TEST_F(Enabling, UnpairingEndsTheRequestAtOnce) {
    phone.stopHearing();
    const auto answer = watch.enable();
    ASSERT_FALSE(changePairing(watch.device, phone.device, &pairing::Control::remove));
    EXPECT_EQ(answer->error.code, 104);
    world.advance(2min);
    EXPECT_EQ(answer->count, 1);
}

TEST_F(Enabling, ANewPairingMakesNewKeysAlsoAfterOneThatEndedWhileItDid) {
    const auto unpair = [&] {
        ASSERT_FALSE(changePairing(phone.device, watch.device, &pairing::Control::remove));
        world.advance(5s);
    };
    unpair();
    phone.stopHearing();
    ASSERT_FALSE(pair(phone.device, watch.device));
    unpair();
    phone.hearAgain();
    takeMessages();
    ASSERT_FALSE(pair(phone.device, watch.device));
    EXPECT_EQ(takeTypes(), typesOfPairing);
}

TEST_F(Enabling, EachWatchHasItsOwnSecretAndOnlyTheActiveOneOpens) {
    enable();
    UnlockingDevice& second = add("Second", {"watch"});
    ASSERT_FALSE(pair(phone.device, second.device));
    EXPECT_FALSE(phone.saysOn());
    ASSERT_TRUE(second.enable()->flag);
    second.lock();
    EXPECT_FALSE(cycle());
    EXPECT_FALSE(second.isLocked());

    ASSERT_FALSE(changePairing(phone.device, watch.device, &pairing::Control::activate));
    ASSERT_FALSE(changePairing(phone.device, second.device, &pairing::Control::remove));
    EXPECT_EQ(phone.escrowSecrets(), 1);
    EXPECT_TRUE(cycle());
}

TEST_F(Enabling, TheLateFailureOfASendToAFormerWatchLeavesTheActiveOneOn) {
    UnlockingDevice& second = add("Second", {"watch"});
    ASSERT_FALSE(pair(phone.device, second.device));
    ASSERT_TRUE(second.enable()->flag);
    ASSERT_FALSE(changePairing(phone.device, watch.device, &pairing::Control::activate));
    watch.stopHearing();
    watch.enable();
    phone.stopHearing();
    watch.hearAgain();
    cut(phone.device, watch.device);
    phone.hearAgain();  // and its answer stays on the way
    ASSERT_FALSE(changePairing(phone.device, second.device, &pairing::Control::activate));
    world.advance(1min);
    EXPECT_TRUE(phone.saysOn());
}

// What earlier versions kept for the whole phone.
struct Migration : PairedDevices {
    Migration() {
        enable();
        phone.lock();
        phone.daemon.kill();
        const Dictionary keys = SettingsFile(phone.keyFile()).read();
        *defaults.set("UnlockSecurityLocalLongTermKey", keys.at("SDUnlockLocalLTK"));
        *defaults.set("UnlockSecurityRemoteLongTermKey", keys.at("SDUnlockRemoteLTK"));
        remove(phone.keyFile());

        phone.device.setFact(facts::lockState, facts::bagUnlocked);
        Value secret;
        const Dictionary item{{kKeychainAttrAccount, "com.velmar.conveyd.unlock"}, {kKeychainReturnData, true}};
        EXPECT_EQ(keychain.copyMatching(item, &secret), kKeychainSuccess);
        keychain.remove({{kKeychainAttrAccount, "com.velmar.conveyd.unlock"}});
        EXPECT_EQ(keychain.add({{kKeychainClass, kKeychainClassGenericPassword},
                                {kKeychainAttrService, "UnlockServiceName"},
                                {kKeychainAttrLabel, "com.velmar.Vuvidir.lock-escrow"},
                                {kKeychainAttrAccessGroup, "com.velmar.conveyd"},
                                {kKeychainValueData, secret}}),
                  kKeychainSuccess);
        phone.lock();
        world.advance(30s);
    }
    bool hasLegacyItem() { return !keychain.copyMatching({{kKeychainAttrService, "UnlockServiceName"}}); }

    const Defaults defaults{"com.velmar.conveyd", phone.device.device};
    KeychainItems keychain{phone.device.device};
};

TEST_F(Migration, KeysMoveAtTheStartAndTheSecretAtTheNextUnlock) {
    EXPECT_TRUE(exists(phone.keyFile()));
    EXPECT_FALSE(defaults.bytes("UnlockSecurityLocalLongTermKey"));
    EXPECT_TRUE(phone.saysOn() && hasLegacyItem());
    EXPECT_TRUE(cycle());
    EXPECT_FALSE(hasLegacyItem());
}

TEST_F(Migration, DisablingBeforeItEndsTheLegacySecretToo) {
    EXPECT_TRUE(phone.disable()->flag);
    EXPECT_FALSE(hasLegacyItem());
    expectBothOff();
}

TEST_F(PairedDevices, AnOlderKeyFileIsCompletedWhenItIsRead) {
    const SettingsFile file(watch.keyFile());
    const Dictionary whole = file.read();
    for (const char* key : {"SDUnlockBackupExclusion", "SDUnlockKeybagUUID", "SDUnlockRemoteLTK"}) {
        *file.set(key, {});
        watch.daemon.restart();
        watch.saysOn();
        EXPECT_EQ(file.read() == whole, key != std::string_view("SDUnlockRemoteLTK")) << key;
    }
}

// The keys that are exchanged while a watch is being paired.
struct Pairing : testing::Test, TestUnlocking {
    using Types = std::vector<int>;
    UnlockingDevice &phone = add("Phone", {"phone"}), &watch = add("Watch", {"watch"});
};

TEST_F(Pairing, ALockedPhoneStartsAtItsUnlockAndThenHoldsItsBagOpenUntilTheAnswer) {
    phone.lock();
    watch.stopHearing();
    beginPairing(phone.device, watch.device, 60s);
    world.advance(10s);
    EXPECT_EQ(takeTypes(), Types{});
    phone.unlock();
    phone.lock();
    EXPECT_FALSE(phone.isLocked());
    watch.hearAgain();
    EXPECT_EQ(takeTypes(), (Types{108, 1008, 107}));
    EXPECT_TRUE(phone.isLocked());
}

TEST_F(Pairing, APhoneThatWasLockedThroughoutStartsNothingLaterAndEnablingMakesTheKeys) {
    phone.lock();
    ASSERT_FALSE(pair(phone.device, watch.device));
    phone.unlock();
    EXPECT_TRUE(watch.enable()->flag);
    EXPECT_EQ(takeTypes(), (Types{1009, 109, 1002, 101, 1003, 102}));
}

TEST_F(Pairing, EnablingMeanwhileCarriesTheKeysItself) {
    beginPairing(phone.device, watch.device, 60s);
    world.advance(10s);
    remove(watch.keyFile());
    takeMessages();
    EXPECT_TRUE(watch.enable()->flag);
    EXPECT_EQ(takeTypes(), (Types{1002, 101, 1003, 102}));
    phone.stopHearing();
    const auto next = watch.enable();
    world.advance(10s);
    const auto exitIsAllowed = [&] {
        return watch.device.log->contains("Removed reason to prevent locale change exit (reason SDUnlockSetup");
    };
    EXPECT_FALSE(exitIsAllowed());
    phone.hearAgain();
    EXPECT_TRUE(next->flag);
    EXPECT_FALSE(exitIsAllowed());
    world.advance(2s);
    EXPECT_TRUE(exitIsAllowed());
}

TEST(PairingWithoutAnswer, IsAbortedOnlyForAnOldWatch) {
    struct Case {
        const char* version;
        bool bypass, aborted;
    };
    for (const Case each : {Case{"3.255.255", false, true}, {"3.0.0", true, false}, {"4.0.0", false, false}}) {
        SCOPED_TRACE(each.version);
        TestUnlocking hood;
        UnlockingDevice &phone = hood.add("Phone", {"phone"}), &watch = hood.add("Watch", {"watch"});
        watch.device.setFact(facts::systemVersion, each.version);
        phone.device.setFact(facts::internalBuild, true);
        phone.device.setPreference("BypassLTKeyAbort", each.bypass);
        watch.stopHearing();
        EXPECT_EQ(static_cast<bool>(hood.pair(phone.device, watch.device, 140s)), each.aborted);
        phone.lock();
        EXPECT_TRUE(phone.isLocked());
    }
}

}  // namespace
