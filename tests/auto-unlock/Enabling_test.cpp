#include <gmock/gmock.h>

#include "Daemon/auto-unlock-keys/SDAutoUnlockEnvelope.h"
#include "Daemon/auto-unlock-keys/UnlockKeychain.h"
#include "Daemon/metrics/AutoUnlockRecords.h"
#include "Daemon/metrics/MetricIdentifiers.h"
#include "platform/keystore/DeviceLock.h"
#include "platform/queues/Semaphore.h"
#include "platform/sensors/WearerFacts.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/ComputerFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/DynamicStore.h"
#include "platform/testing/RecordedMetrics.h"
#include "platform/testing/TestDisk.h"
#include "tests/auto-unlock/UnlockHome.h"
#include "vuvidir/Localized.h"
#include "vuvidir/SFAutoUnlockDynamicStore.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct Enabling : testing::Test, UnlockHome {
    std::vector<Dictionary> setupRecords() const {
        return RecordedMetrics(desk.folder).records<QMTSharingAutoUnlockSetup>(metricID::autoUnlockSetup);
    }

    // From now on the computer lacks the watch's key, and gets it only once the keychain syncs again.
    TestDevice& addWatchWithUnknownKey() {
        cut(desk, ether::ServiceID::keychain);
        return addPairedWatch("Second", phone);
    }
};

const Array bothViews{facts::kinvaleUnlockView, facts::autoUnlockView};

TEST_F(Enabling, TakesFourMessagesOfOneSession) {
    EXPECT_FALSE(saysOn(watch));
    takeMessages();

    const End end = enable(watch);

    ASSERT_EQ(end.error, Error());
    EXPECT_TRUE(end.device.unlockEnabled);
    const auto messages = takeMessages();
    EXPECT_THAT(typesOf(messages), ElementsAre(101, 102, 103, 104));
    for (const Carried& message : messages)
        if (message.type < 200) {
            EXPECT_EQ(message.wrapper.sessionID.get(), messages.front().wrapper.sessionID.get());
        }
    EXPECT_TRUE(saysOn(watch));
    EXPECT_TRUE(holdsSecrets(watch));
    EXPECT_EQ(withKeys(desk, [&](auto& keys) { return keys.pairings.companionIDForWatchID(idOf(watch)); }),
              idOf(phone));
    ASSERT_EQ(setupRecords().size(), 1u);
    EXPECT_EQ(setupRecords()[0].at("setupSucceeded"), Value(true));
    EXPECT_EQ(setupRecords()[0].at("receivedSetupACK"), Value(true));
    EXPECT_THAT(leftovers(), IsEmpty());
}

TEST_F(Enabling, CanBeRepeatedAtOnceAlsoWhenTheWatchsClockIsWrong) {
    for (const double ahead : {3600, -3600}) {
        SCOPED_TRACE(ahead);
        watch.clock.setAhead(ahead);
        for (int time = 0; time < 2; ++time) EXPECT_EQ(enable(watch).error, Error());
    }
}

TEST_F(Enabling, WaitsForTheKeyOfAWatchToSync) {
    TestDevice& second = addWatchWithUnknownKey();
    EXPECT_EQ(enable(second).error.code, autoUnlockCode::keyNeverSynced);

    beginEnabling(second);
    world.advance(20s);
    joinAll();
    EXPECT_EQ(endOfEnabling().error, Error());
    lock(desk);
    EXPECT_EQ(attempt().device.name, "Second");
}

TEST_F(Enabling, CanBeginAnewAtOnceAfterTheComputerHasLostItsPower) {
    TestDevice& second = addWatchWithUnknownKey();
    beginEnabling(second);
    restartConveyd(desk);
    hearDeskAgain();
    joinAll();
    const Instant begin = world.engine.now();
    EXPECT_EQ(enable(second).error, Error());
    EXPECT_LT(world.engine.now() - begin, 10s);
}

TEST_F(Enabling, WorksFromAComputerThatHasOnlyJustSignedIn) {
    TestDevice& laptop = add("Laptop", "computer", "");
    withManager(laptop, [&](auto& manager) { manager.addObserver(heard); });
    laptop.setFact(facts::accountName, kim);
    withManager(laptop, [&](auto& manager) {
        manager.enableAutoUnlockWithDevice({.uniqueID = idOf(watch)}, secureCopy(asBytes(passcode)));
    });
    EXPECT_EQ(endOfEnabling().error, Error());
}

TEST_F(Enabling, WorksFromSeveralComputersAtOnceWhoseKeysTheWatchLacks) {
    std::vector<TestDevice*> computers;
    cut(phone, ether::ServiceID::keychain);
    for (const char* name : {"Attic", "Barn", "Cellar"}) {
        computers.push_back(&add(name, "computer"));
        withManager(*computers.back(), [&](auto& manager) { manager.addObserver(heard); });
    }
    joinAll();
    for (const TestDevice* computer : computers)
        withManager(*computer, [&](auto& manager) {
            manager.enableAutoUnlockWithDevice({.uniqueID = idOf(watch)}, secureCopy(asBytes(passcode)));
        });
    world.advance(1min);
    ASSERT_EQ(heard->enablings.size(), computers.size());
    for (const End& end : heard->enablings) EXPECT_EQ(end.error, Error());
}

TEST_F(Enabling, IsRefusedByTheComputerWithoutAskingTheWatch) {
    const auto expectRefusal = [&](std::int64_t code, std::string_view typed = passcode) {
        EXPECT_EQ(enable(watch, typed).error.code, code);
        EXPECT_THAT(typesOf(takeMessages()), testing::Not(testing::Contains(101))) << code;
    };
    expectRefusal(112, "");
    expectRefusal(174, "password");
    desk.setFact(facts::internetSharing, true);
    expectRefusal(146);
    desk.setFact(facts::keychainViewsOff, bothViews);
    expectRefusal(121);
    desk.setPreference("AUGenerateNoPasscode", true);
    expectRefusal(119);

    desk.setManagedPreference(kAutoUnlockRestrictionsDomain, "allowAutoUnlock", false);
    EXPECT_THAT(eligibleDevices("com.velmar.unlock"), IsEmpty());
    EXPECT_EQ(enable(watch).error.code, 111);
}

TEST_F(Enabling, CanBeUndoneForAWatchThatIsNotListed) {
    const auto disableNamed = [&](const std::string& name) {
        Error error;
        withManager(desk, [&](auto& manager) {
            manager.disableAutoUnlockForDevice({.name = name}, [&](bool, const Error& answer) { error = answer; });
        });
        world.settle();
        return error.code;
    };
    for (const std::string& name : {std::string("Watch"), idOf(watch), std::string()}) {
        ASSERT_EQ(enable(watch).error, Error());
        desk.setManagedPreference(kAutoUnlockRestrictionsDomain, "allowAutoUnlock", false);
        EXPECT_EQ(disableNamed("Another"), autoUnlockCode::noEnabledWatch);
        EXPECT_TRUE(holdsSecrets(watch));
        EXPECT_EQ(disableNamed(name), 0);
        EXPECT_FALSE(holdsSecrets(watch));
        desk.setManagedPreference(kAutoUnlockRestrictionsDomain, "allowAutoUnlock", true);
        EXPECT_FALSE(saysOn(watch));
    }
}

TEST_F(Enabling, EndsWithEitherPasscodeAlsoWhileTheDaemonIsAway) {
    for (const auto& [device, isRunning] : {std::pair(&desk, true), {&desk, false}, {&watch, true}, {&watch, false}}) {
        SCOPED_TRACE(device->name + (isRunning ? "" : ", conveyd away"));
        ASSERT_EQ(enable(watch).error, Error());
        if (!isRunning) conveydOf(*device).kill();
        device->run([] { *DeviceLock().setPasscode({}, 1); });
        if (!isRunning) restartConveyd(*device);
        world.advance(30s);
        device->run([] { *DeviceLock().setPasscode(asBytes(passcode), 1); });
        EXPECT_FALSE(saysOn(watch));
        EXPECT_FALSE(holdsSecrets(watch));
    }
}

TEST_F(Enabling, IsRefusedByAWatchThatMayNot) {
    watch.setManagedPreference(kAutoUnlockRestrictionsDomain, "allowAutoUnlock", false);
    EXPECT_EQ(enable(watch).error.code, 119);
    watch.setManagedPreference(kAutoUnlockRestrictionsDomain, "allowAutoUnlock", true);
    watch.setFact(facts::lostMode, true);
    EXPECT_EQ(enable(watch).error.code, 119);
    EXPECT_FALSE(holdsSecrets(watch));
}

TEST_F(Enabling, IsRefusedByAWatchThatIsNotReady) {
    const auto expectRefusal = [&](std::int64_t code, const std::string& title, std::uint32_t answer = 102) {
        takeMessages();
        const Error error = enable(watch).error;
        EXPECT_EQ(error.code, code) << title;
        EXPECT_EQ(error.userInfo.get(SFAutoUnlockManagerErrorTitleKey, ""),
                  SFLocalizedStringForKey("UNLOCK_" + title + "_TITLE"));
        EXPECT_THAT(typesOf(takeMessages()), ElementsAre(101, answer, 2)) << title;
        EXPECT_FALSE(holdsSecrets(watch));
    };
    watch.setPreference("AUUseOldProtocolVersion", true);
    expectRefusal(126, "FAILED_COMMUNICATION");
    lock(watch);
    expectRefusal(119, "CUFFIN_LOCKED", 105);
    watch.setFact(facts::wrist, "undetected");
    expectRefusal(119, "WRIST_DETECTION_REQUIRED");
    watch.run([] { *DeviceLock().setPasscode({}, 1); });
    expectRefusal(119, "PASSCODE_AND_WRIST_DETECTION_REQUIRED");
    watch.setFact(facts::wrist, "on");
    expectRefusal(119, "PASSCODE_REQUIRED");
    EXPECT_THAT(leftovers(), IsEmpty());
}

TEST_F(Enabling, TellsWhyThePhoneCannotBringTheKeys) {
    TestDevice& second = addWatchWithUnknownKey();
    lock(phone);
    EXPECT_EQ(enable(second).error.code, autoUnlockCode::companionLocked);
    unlock(phone);
    phone.setFact(facts::keychainViewsOff, bothViews);
    EXPECT_EQ(enable(second).error.text, SFLocalizedStringForKey("UNLOCK_PELLIX_SIGN_IN_TITLE"));
    cut(phone);
    EXPECT_EQ(enable(second).error.code, autoUnlockCode::noKeysFromCompanion);
}

TEST_F(Enabling, FailsWithAnotherDevicesKeyInPlaceOfTheWatchs) {
    TestDevice& second = addWatchWithUnknownKey();
    const Bytes otherKey = *withKeys(phone, [](auto& keys) { return keys.ltks.localLTK(); });
    withKeys(desk, [&](auto&) {
        ASSERT_TRUE(unlockKeychain::storeLongTermKey(unlockKeychain::newLTKInfo(otherKey, {}), idOf(second), "Second"));
    });
    EXPECT_EQ(enable(second).error.code, autoUnlockCode::remoteKeyDiffers);
    EXPECT_FALSE(saysOn(second));
    EXPECT_FALSE(holdsSecrets(second));
}

TEST_F(Enabling, FailsWhenThePairingCannotBeStored) {
    const Path records = desk.device.libraryFolder() / "Vuvidir" / "AutoUnlock" / "pairing-records.plist";
    remove(records);
    create_directories(records / "obstacle");
    EXPECT_EQ(enable(watch).error.code, autoUnlockCode::keyStoreFailed);
    EXPECT_FALSE(saysOn(watch));
    EXPECT_FALSE(holdsSecrets(watch));
    remove_all(records);
    EXPECT_EQ(enable(watch).error, Error());
    restartConveyd(desk);
    EXPECT_TRUE(saysOn(watch));
}

TEST_F(Enabling, OutlastsStartsThatCannotReadThePairings) {
    ASSERT_EQ(enable(watch).error, Error());
    const Path records = desk.device.libraryFolder() / "Vuvidir" / "AutoUnlock" / "pairing-records.plist";
    const Path aside = records.native() + ".aside";
    rename(records, aside);
    create_directories(records / "obstacle");
    conveydOf(desk).restart();
    world.settle();
    EXPECT_FALSE(conveydOf(desk).running());

    remove_all(records);
    rename(aside, records);
    world.advance(1min);
    EXPECT_TRUE(saysOn(watch));
}

TEST_F(Enabling, EndsOnceWhenCancelledOrUnanswered) {
    cut(watch);
    beginEnabling(watch);
    withManager(desk, [](auto& manager) { manager.cancelEnablingAllDevices(); });
    EXPECT_EQ(endOfEnabling().error, autoUnlockError(118, "Pairing canceled"));
    joinAll();
    EXPECT_THAT(leftovers(), IsEmpty());
    EXPECT_FALSE(holdsSecrets(watch));

    cut(watch);
    EXPECT_EQ(enable(watch).error.code, autoUnlockCode::setupRequestNotSent);
    joinAll();
    withoutSessionManager = {"Watch"};
    restartConveyd(watch);
    EXPECT_EQ(enable(watch).error.code, autoUnlockCode::noSetupResponse);
    EXPECT_EQ(setupRecords().size(), 3u);
}

TEST_F(Enabling, TellsWhoeverBeginsAnewNothingOfAnEarlierEnd) {
    cut(watch);
    beginEnabling(watch);
    // The end is there, but has to wait its turn.
    const auto holdUp = [](Parts&) { Semaphore().wait(1s); };
    withManager(desk, [&](auto& manager) {
        manager.cancelEnablingAllDevices();
        manager.onQueue([&](Parts&) { manager.onQueue(holdUp); });
    });
    world.settle();
    const auto second = std::make_shared<HeardByObserver>();
    withManager(desk, [&](auto& manager) {
        manager.addObserver(second);
        manager.enableAutoUnlockWithDevice({.uniqueID = idOf(watch)}, secureCopy(asBytes(passcode)));
    });
    joinAll();
    world.advance(1min);
    ASSERT_EQ(second->enablings.size(), 1u);
    EXPECT_EQ(second->enablings.front().error, Error());
    EXPECT_TRUE(saysOn(watch));
}

TEST_F(Enabling, TakesOneAnswerOfEachKindAndOnlyFromItsPeer) {
    // The watch's answer is there, and the computer waits for its key.
    TestDevice& second = addWatchWithUnknownKey();
    takeMessages();
    beginEnabling(second);
    const Uuid session = *envelope::uuidIn(takeMessages().front().wrapper.sessionID);
    const auto inject = [&](TestDevice& from, const TestDevice& to, std::uint16_t type, const proto::Record& message) {
        withTransport(from, [&](auto& transport) {
            transport.sendPayload({message.data(), idOf(to), SDAutoUnlockMessageType(type), session}, {});
        });
        world.settle();
    };
    SDUnlockSetupSessionCreated refusal;
    refusal.errorCode = 125;
    inject(second, desk, 102, refusal);
    inject(second, desk, 104, SDUnlockSetupCreateRecord());
    inject(phone, desk, 105, SDAutoUnlockKeyDeviceLocked());
    inject(phone, second, 103, SDUnlockSetupCreateSecret());
    ASSERT_THAT(typesOf(takeMessages()), ElementsAre(102, 104, 105, 103));

    joinAll();
    EXPECT_EQ(endOfEnabling().error, Error());
}

TEST_F(Enabling, WaitsUntilTheWatchIsCloudPaired) {
    watch.setFact(facts::cloudPaired, false);
    EXPECT_EQ(enable(watch).error.code, autoUnlockCode::notCloudPaired);
    beginEnabling(watch);
    world.advance(400s);
    watch.setFact(facts::cloudPaired, true);
    EXPECT_EQ(endOfEnabling().error, Error());
}

TEST_F(Enabling, IsBackOnceTheComputerHasSignedInAndIsUnlocked) {
    ASSERT_FALSE(enable(watch).error);
    for (const bool isLocked : {false, true}) {
        SCOPED_TRACE(isLocked);
        desk.setFact(facts::accountName, "");
        world.advance(1s);
        if (isLocked) lock(desk);
        desk.setFact(facts::accountName, kim);
        world.advance(10s);
        if (isLocked) unlock(desk);
        world.advance(10s);
        EXPECT_TRUE(saysOn(watch));
    }
}

TEST_F(Enabling, OutlastsAMomentInWhichThePhoneOrTheWatchIsSignedOut) {
    enableAndLock();
    for (TestDevice* device : {&phone, &watch}) {
        SCOPED_TRACE(device->name);
        device->setFact(facts::accountName, "");
        world.advance(1s);
        device->setFact(facts::accountName, kim);
        world.advance(10s);
        EXPECT_EQ(attempt().error, Error());
        lock(desk);
    }
}

TEST_F(Enabling, WorksAgainOnceAllDevicesHaveAnotherAccount) {
    enableAndLock();
    for (const char* account : {"new@example.com", kim}) {
        SCOPED_TRACE(account);
        desk.setFact(facts::accountName, account);
        world.advance(10s);
        EXPECT_TRUE(attempt().error) << "the watch is in another account";
        for (TestDevice* device : {&phone, &watch}) device->setFact(facts::accountName, account);
        world.advance(10s);
        EXPECT_EQ(enable(watch).error, Error());
        lock(desk);
        EXPECT_EQ(attempt().error, Error());
        lock(desk);
    }
}

TEST_F(Enabling, DisablingReachesAWatchThatWasAway) {
    enableAndLock();
    cut(watch);
    lock(watch);
    EXPECT_TRUE(disable(watch));
    const End end = attempt();
    EXPECT_EQ(end.error, autoUnlockError(117));
    EXPECT_EQ(end.results.at("SDAutoUnlockBypassMetricLog"), Value(true));
    EXPECT_TRUE(holdsSecrets(watch));

    joinAll();
    EXPECT_THAT(takeFrames(), IsEmpty());
    EXPECT_FALSE(holdsSecrets(watch));
}

TEST_F(Enabling, AWatchThatWasTurnedOffOnAFullDiskStaysOff) {
    for (const bool restartsMeanwhile : {false, true}) {
        SCOPED_TRACE(restartsMeanwhile);
        enableAndLock();
        cut(watch);
        {
            const testDisk::Trouble full(desk.device.libraryFolder());
            EXPECT_FALSE(disable(watch));
            if (restartsMeanwhile) restartConveyd(desk);
            EXPECT_FALSE(saysOn(watch));
        }
        world.advance(1min);
        restartConveyd(desk);
        EXPECT_FALSE(saysOn(watch));
        joinAll();
        unlock(desk);
        EXPECT_EQ(enable(watch).error, Error());
    }
}

TEST_F(Enabling, AWatchThatCannotDeleteItsSecretsAtOnceForgetsThemSoon) {
    for (const bool isEnabledAgain : {false, true}) {
        SCOPED_TRACE(isEnabledAgain);
        enableAndLock();
        {
            const testDisk::Trouble full(watch.device.libraryFolder() / "KeychainItems");
            EXPECT_TRUE(disable(watch));
        }
        EXPECT_TRUE(holdsSecrets(watch));
        unlock(desk);
        if (isEnabledAgain) {
            EXPECT_EQ(enable(watch).error, Error());
        }
        world.advance(1min);
        EXPECT_EQ(holdsSecrets(watch), isEnabledAgain);
    }
}

TEST_F(Enabling, TheLoginScreenHearsOfItsEndOnceTheDiskHasRoom) {
    const auto isOffered = [&] {
        const auto flags = DynamicStore(desk.device).copy(SFAutoUnlockDynamicStoreSharingDomainKey).to<Dictionary>();
        return flags && flags->get(SFAutoUnlockDynamicStoreEnabledKey, false);
    };
    enableAndLock();
    EXPECT_TRUE(isOffered());
    {
        const testDisk::Trouble full(desk.device.runFolder());
        disable(watch);
        EXPECT_TRUE(isOffered());
    }
    world.advance(5s);
    EXPECT_FALSE(isOffered());
}

TEST_F(Enabling, DisableMessagesCountOnlyForTheirOwnPairing) {
    ASSERT_FALSE(enable(watch).error);
    const auto pairingID = withKeys(desk, [&](auto& keys) { return keys.pairings.pairingIDForWatchID(idOf(watch)); });
    const auto send = [&](TestDevice& from, TestDevice& to, const std::optional<std::string>& named) {
        withManager(from, [&](auto& manager) { manager.sendDisableMessageToDeviceID(idOf(to), named); });
        world.settle();
    };
    send(desk, watch, "another");
    send(watch, desk, "another");
    send(phone, watch, pairingID);
    EXPECT_TRUE(holdsSecrets(watch));
    EXPECT_TRUE(saysOn(watch));

    send(watch, desk, pairingID);
    EXPECT_FALSE(saysOn(watch));
}

TEST_F(Enabling, ListsWatchesOfOneNameApartForTheSettingsOnly) {
    TestDevice& second = addPairedWatch("Second", phone);
    const auto names = [&](const std::string& bundleID) {
        std::vector<std::string> listed;
        for (const auto& device : eligibleDevices(bundleID)) listed.push_back(device.name);
        return listed;
    };
    EXPECT_THAT(names("com.velmar.unlock"), testing::UnorderedElementsAre("Watch", "Second"));
    second.setFact(facts::deviceName, "Watch");
    second.setFact(facts::enclosureColour, "#7");
    EXPECT_THAT(names("com.velmar.unlock"), testing::UnorderedElementsAre("Watch (Aluminium)", "Watch (Ceramic)"));
    EXPECT_THAT(names("com.example.app"), ElementsAre("Watch", "Watch"));

    for (TestDevice* each : {&watch, &second}) each->setFact(facts::accountName, "");
    const auto placeholders = eligibleDevices("com.velmar.unlock");
    ASSERT_THAT(placeholders, ElementsAre(testing::Field(&SFAutoUnlockDevice::placeholder, true)));
    withManager(desk, [&](auto& manager) { manager.enableAutoUnlockWithDevice(placeholders[0], {}); });
    EXPECT_EQ(endOfEnabling().error.code, autoUnlockCode::watchNotSignedIn);
}

}  // namespace
