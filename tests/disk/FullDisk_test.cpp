/*
 * Checks what devices, their stores and the neighbourhood do while the disk beneath them fails,
 * and whether they catch up afterwards. A testDisk::Trouble strikes one folder for as long as the
 * object lives, so the braces around it, or the reset of an optional, decide when the disk
 * recovers. Between these steps the tests advance the simulated world, which gives programs the
 * time to fail, restart and try again. They then compare what was received, reported or kept with
 * what a sound disk would have given.
 */
#include <gtest/gtest.h>

#include "platform/contacts/ContactStore.h"
#include "platform/database/Database.h"
#include "platform/ether/Client.h"
#include "platform/ether/DirectoryMessages.h"
#include "platform/keychain/KeychainItem.h"
#include "platform/keystore/DeviceLock.h"
#include "platform/launch/NotifyName.h"
#include "platform/push/PXSConnection.h"
#include "platform/settings/LockFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/settings/SettingsFile.h"
#include "platform/testing/TestDisk.h"
#include "tests/neighbourhood/TestCorrespondent.h"
#include "tests/neighbourhood/TestNeighbourhood.h"

namespace {

using Texts = std::vector<std::string>;
using Kind = TestCorrespondent::Event::Kind;

// Until the coarse clock has passed whatever a file may be dated by now.
void awaitTick() {
    const auto read = [](clockid_t clock) {
        timespec time;
        clock_gettime(clock, &time);
        return std::pair(time.tv_sec, time.tv_nsec);
    };
    // Starts from the fine clock, which is never behind the coarse one, and spins until the coarse
    // one is strictly later. Pairs compare seconds first, then nanoseconds. A file written after
    // this cannot bear the date of one written before.
    for (const auto start = read(CLOCK_REALTIME); read(CLOCK_REALTIME_COARSE) <= start;) continue;
}

// At `air`.
struct Person {
    // From the latest answer; empty means that the request was done.
    std::string refusal;
    // Declared before the client, which is initialised with it.
    const std::shared_ptr<ether::ProgramLine> line = ether::onlookerLine();
    // The handler captures this, so a Person must stay where it was made; the test holds it by
    // shared pointer.
    ether::Client directory{
        ether::ServiceID::directory,
        Program::current().mainQueue,
        {.received = [this](const auto& frame) { refusal = frame.template as<ether::directory::Answer>()->refusal; }},
        line};
};

// Both devices belong to one account, and each test gets a fresh pair.
struct FullDisk : testing::Test, TestNeighbourhood {
    static Path courierOf(const TestDevice& device) { return device.device.libraryFolder() / "Courier"; }

    TestDevice& phone = addDevice("Phone", {.account = "ann@example.com"});
    TestDevice& desk = addDevice("Desk", {.account = "ann@example.com"});
};

TEST_F(FullDisk, MessagesArriveAndAreReportedOnceThereIsRoomAgain) {
    TestCorrespondent sender(phone), receiver(desk);
    // The disk fills in turn at the sender, at the receiver and at the neighbourhood between them.
    for (const Path& folder : {courierOf(phone), courierOf(desk), ether.stateFolder}) {
        SCOPED_TRACE(folder);
        // Without Wi-Fi the desk leaves the messages waiting, so that their delivery falls into
        // the time when the disk is full.
        desk.setFact(facts::wifi, false);
        for (const char* text : {"1", "2"})
            ASSERT_TRUE(sender.send(text, {sender.destinationOf(desk)}, {{QDNSendMessageOptionTimeoutKey, 60.0}}));
        world.advance(1s);
        {
            const testDisk::Trouble full(folder);
            desk.setFact(facts::wifi, true);
            world.advance(15s);
        }
        world.advance(2min);
        // take() is compared with this round's messages alone, so one that came twice would show
        // here or in the next round.
        EXPECT_EQ(receiver.take(Kind::message), (Texts{"1", "2"}));
        EXPECT_EQ(sender.take(Kind::report), (Texts{"sent", "sent"}));
    }
}

TEST_F(FullDisk, NoMessageOvertakesOneThatTheDiskHasHeldUp) {
    // The room left grows by a page each round, from 0 to 11 * 4096 = 45056 bytes, so that the
    // disk runs out at a different write of the delivery each time.
    constexpr int pageSize = 4096, pagesMax = 12;
    TestCorrespondent sender(phone), receiver(desk);
    const auto send = [&](const char* text) { ASSERT_TRUE(sender.send(text, {sender.destinationOf(desk)})); };
    for (int pages = 0; pages < pagesMax; ++pages) {
        SCOPED_TRACE(pages);
        {
            const testDisk::Trouble full(courierOf(desk), testDisk::Trouble::full, pageSize * pages);
            send("1");
            world.advance(1s);
        }
        // Sent when there is room again but "1" may still be waiting for its next attempt; sending
        // "2" straight through would turn the order around.
        send("2");
        world.advance(2min);
        EXPECT_EQ(receiver.take(Kind::message), (Texts{"1", "2"}));
    }
}

TEST_F(FullDisk, TheNeighbourhoodHearsEachChangeOfTheDevice) {
    // Asks the neighbourhood's layout, not the desk's own facts, which may be out of date on a
    // full disk.
    const auto hasWiFi = [&] { return layout().find(idOf(desk))->info.wifi; };
    {
        const testDisk::Trouble full(desk.folder);
        desk.setFact(facts::wifi, false);
        // No time is advanced in between: the change must be known as soon as setFact returns,
        // even if the desk could not store it.
        EXPECT_FALSE(hasWiFi());
    }
    desk.setFact(facts::wifi, true);
    EXPECT_TRUE(hasWiFi());
}

TEST_F(FullDisk, TheNeighbourhoodMakesNoChangeThatItCannotStore) {
    using namespace ether::directory;
    // Is there to be forgotten by the last request.
    TestDevice& sofa = addDevice("Sofa");
    sofa.stop();
    TestProgram& air = phone.client();
    std::shared_ptr<Person> person;
    // Made inside the program, because a Person takes its queue from Program::current().
    air.run([&] { person = air.keep(std::make_shared<Person>()); });
    world.settle();
    const auto isDone = [&](const auto& request) {
        // Set before each request, so that silence counts as a refusal and an earlier empty answer
        // is not mistaken for this one.
        person->refusal = "no answer";
        air.run([&] { person->directory.send(request); });
        world.settle();
        return person->refusal.empty();
    };
    int refusals = 0;
    // Tries a request on a full disk, where it must be either done or refused without a trace, and
    // then again with room if it was refused. The request has to alter the layout, or the last
    // check fails.
    const auto change = [&](const auto& request) {
        SCOPED_TRACE(int(request.number));
        const Dictionary before = recordFields::encode(layout());
        const auto hasChanged = [&] { return recordFields::encode(layout()) != before; };
        // Optional, so that the disk can recover before the second attempt.
        std::optional<testDisk::Trouble> full(std::in_place, ether.stateFolder);
        const bool wasDone = isDone(request);
        refusals += !wasDone;
        EXPECT_EQ(hasChanged(), wasDone);
        full.reset();
        // Repeats only what was refused; a request already done is not sent twice.
        EXPECT_TRUE((wasDone || isDone(request)) && hasChanged());
    };
    change(SetDistance{{idOf(phone), idOf(desk), 7}});
    change(AddCut{{idOf(phone), idOf(desk)}});
    change(Join{});
    change(Forget{idOf(sofa)});
    // Had the full disk refused nothing, the checks above would not have tried the case that
    // matters.
    EXPECT_GT(refusals, 0);
}

TEST_F(FullDisk, ANeighbourhoodThatStartsThenKnowsAllDevicesOnceThereIsRoomAgain) {
    setDistance(phone, desk, 7);
    addDevice("Sofa", {}).stop();
    const auto metres = [&] { return layout().metresBetween(idOf(phone), idOf(desk)); };
    {
        // Begins before the kill, so that the neighbourhood's next start already finds no
        // descriptor for its files.
        const testDisk::Trouble full(ether.stateFolder, testDisk::Trouble::noDescriptor);
        ether.kill();
        world.advance(10s);
        // The phone and the desk are running and can make themselves known. Sofa is stopped, so
        // only the stored directory can tell of it, and the count rises to three once that can be
        // read.
        EXPECT_EQ(layout().residents.size(), 2);
    }
    world.advance(1min);
    EXPECT_EQ(layout().residents.size(), 3);
    EXPECT_EQ(metres(), 7);
}

TEST_F(FullDisk, ANeighbourhoodThatStartsThenCanReadAllThatItKeeps) {
    setDistance(phone, desk, 7);
    // The distance is set first, while it can still be stored. The disk then stays full to the end
    // of the test, so the new start must manage to read without writing.
    const testDisk::Trouble full(ether.stateFolder);
    ether.kill();
    world.advance(10s);
    EXPECT_EQ(layout().metresBetween(idOf(phone), idOf(desk)), 7);
}

TEST_F(FullDisk, ADeviceIsLockedAndUnlockedAllTheSame) {
    const auto isUnlocked = [&] { return phone.client().run([] { return Facts().isUnlocked(); }); };
    // Gives the error's code, 0 when the passcode was right.
    const auto unlock = [&](const char* passcode) {
        return phone.run([&] { return DeviceLock().unlock(asBytes(passcode)).error().code; });
    };
    const auto lock = [] { return DeviceLock().lock().error(); };
    // The passcode and the room for the lock both have to be on the disk before it fills; the
    // locking below draws on that room.
    ASSERT_TRUE(phone.run([] { return DeviceLock().setPasscode(asBytes("1234"), 1); }));
    *Facts(phone.device).makeRoomForLock();
    {
        const testDisk::Trouble full(phone.folder);
        EXPECT_EQ(phone.run(lock), Error());
        EXPECT_FALSE(isUnlocked());
        // A lock does not undo the first unlocking since the boot; only the reboot below does, as
        // the later check shows.
        EXPECT_TRUE(Facts(phone.device).wasUnlockedSinceBoot());
        // The full disk must neither let a wrong passcode in nor keep the right one out.
        EXPECT_EQ(unlock("1235"), posix::accessDenied);
        EXPECT_EQ(unlock("1234"), 0);
        EXPECT_TRUE(isUnlocked());
        EXPECT_EQ(phone.run(lock), Error());
        // Reboots while the disk is still full, so the lock made just before must have been stored
        // for the checks that follow.
        phone.reboot();
    }
    EXPECT_FALSE(isUnlocked());
    EXPECT_TRUE(Facts(phone.device).get(facts::uiLocked));
    EXPECT_FALSE(Facts(phone.device).wasUnlockedSinceBoot());
    EXPECT_EQ(unlock("1234"), 0);
    EXPECT_TRUE(isUnlocked());
}

TEST_F(FullDisk, ALockOutlastsAReadThatFails) {
    *Facts(phone.device).makeRoomForLock();
    {
        const testDisk::Trouble full(phone.folder);
        ASSERT_TRUE(phone.run([] { return DeviceLock().lockAtOnce(); }));
    }
    // Exactly one read fails, the first.
    const testDisk::Trouble once(phone.folder, testDisk::Trouble::unreadable, 0, 1);
    (void)Facts(phone.device).set(facts::uiLocked, false);
    // Whether the set above succeeded does not matter. It must not take the failed read for empty
    // facts and write them back without the lock state.
    EXPECT_EQ(Facts(phone.device).get(facts::lockState), facts::bagLocked);
}

TEST(UnreadableDisk, AReadThatFailsChangesNothingAndIsMadeAgain) {
    const TemporaryFolder folder;
    const SettingsFile file(folder.path() / "a.plist");
    const auto number = [&] {
        const auto settings = file.loadKept();
        // -1 stands for settings that could not be loaded, 0 for settings without the number.
        return settings ? (*settings)->get("number", 0) : -1;
    };
    for (const int latest : {1, 2}) {
        ASSERT_TRUE(file.set("number", latest));
        // Keeps the second write from bearing the same date as the first, by which the newer file
        // could pass for the one already read.
        awaitTick();
        {
            const testDisk::Trouble trouble(folder.path(), testDisk::Trouble::unreadable);
            // In the first round nothing has been read before, so the load fails and gives -1. In
            // the second the file holds 2, but the 1 kept from the first round is still given.
            EXPECT_EQ(number(), latest == 1 ? -1 : 1);
        }
        // The failure itself must not be kept: the next load reads the file again.
        EXPECT_EQ(number(), latest);
    }
}

// The files of earlier versions have a log.
TEST_F(FullDisk, KeychainAndContactsCanBeRead) {
    const Dictionary password{{kKeychainClass, kKeychainClassGenericPassword}};
    Device& device = desk.device;
    // The desk's programs are stopped, and the stores are then used directly through its Device.
    desk.stop();
    const auto canRead = [&] {
        // A failed read of the contacts becomes an empty list, so it counts as unreadable just as
        // a missing contact does.
        return KeychainItems(device).copyMatching(password) == kKeychainSuccess &&
               ContactStore(device).blockedContacts({}).valueOr({}).size() == 1;
    };
    ASSERT_EQ(KeychainItems(device).add(password), kKeychainSuccess);
    ASSERT_TRUE(ContactStore(device).save(Contact{.identifier = "kim"}, ContactStore::Blocked::yes));
    // The second round first opens both files through sql::Database, which gives them their log,
    // and then makes the same demands.
    for (const bool isEarlier : {false, true}) {
        if (isEarlier) {
            for (const char* file : {"KeychainItems/items.db", "Contacts/Contacts.sqlite"})
                ASSERT_TRUE(sql::Database::open(device.libraryFolder() / file, {}));
            ASSERT_TRUE(canRead());
        }
        const testDisk::Trouble full(desk.folder);
        EXPECT_TRUE(canRead()) << isEarlier;
        // Removing needs a write and must fail with the disk's error. The item therefore survives
        // the first round, and the second can read it.
        EXPECT_EQ(KeychainItems(device).remove(password), kKeychainDiskFailure);
    }
}

TEST_F(FullDisk, ADeviceThatCannotReadItsFactsIsLocked) {
    EXPECT_TRUE(Facts(desk.device).isUnlocked());
    const TemporaryFolder folder;
    // A device in a folder of its own, so that the trouble does not touch the desk.
    const Device other(world.engine, folder.path());
    // Stored as unlocked, so that the locked answer below can come only from the failed read.
    ASSERT_TRUE(Facts(other).set(facts::uiLocked, false));
    const testDisk::Trouble trouble(folder.path(), testDisk::Trouble::unreadable);
    EXPECT_FALSE(Facts(other).isUnlocked());
}

// The first push finds the disk full just after it was heard.
struct Hearer final : PXSConnectionDelegate {
    // Keeps references, so both arguments must outlive the program. The second has to be a Task
    // already: a bare lambda would be converted to a temporary that is gone after the call.
    Hearer(Texts& heard, const Task& heardFirst) : heard(heard), heardFirst(heardFirst) {
        // The delegate comes before the topics, so that no push can arrive without a hearer.
        connection.setDelegate(this);
        connection.setEnabledTopics({"albums"});
    }
    void didReceivePublicToken(PXSConnection&, const std::string&) override {}
    void didReceiveIncomingMessage(PXSConnection&, const PXSIncomingMessage& message) override {
        heard.push_back(message.userInfo.get("r", ""));
        // Counts in the test's own list, so a restarted program does not begin anew unless the
        // test has emptied it.
        if (heard.size() == 1) heardFirst();
    }

    Texts& heard;
    const Task& heardFirst;
    PXSConnection connection{PXSEnvironmentProduction, "port", Program::current().mainQueue};
};

TEST_F(FullDisk, APortGetsItsNextPushOnceThereIsRoomAgain) {
    Texts heard;
    std::optional<testDisk::Trouble> full;
    // Runs inside the phone's program on the first push and fills the courier's folder right after
    // that push was heard.
    const Task fill = [&] { full.emplace(courierOf(phone)); };
    // Full before the program starts, so that enabling the topic already meets the trouble.
    full.emplace(phone.device.libraryFolder());  // when the program enables its topic
    phone
        .install({.identifier = "lumend", .notifyNames = {"port"}},
                 [&] { Program::current().publish<Hearer>(std::make_shared<Hearer>(heard, fill)); })
        .start();
    const auto push = [&](const char* text) { ether.pushToAccount("ann@example.com", "albums", {{"r", text}}); };
    world.advance(1s);
    full.reset();
    world.advance(10s);
    push("1");
    world.advance(15s);
    // Holds a value again only if "1" was heard and ran the fill; otherwise "2" would meet a disk
    // with room.
    ASSERT_TRUE(full);
    push("2");
    world.advance(15s);
    full.reset();
    world.advance(15s);
    // Gets a single second, so the port must be working normally again by now and not waiting for
    // another attempt.
    push("3");
    world.advance(1s);
    EXPECT_EQ(heard, (Texts{"1", "2", "3"}));
}

TEST_F(FullDisk, APushComesOnceWhateverFailsOnItsWay) {
    Texts heard;
    const Task nothing = [] {};
    phone
        .install({.identifier = "lumend", .notifyNames = {"port"}},
                 [&] { Program::current().publish<Hearer>(std::make_shared<Hearer>(heard, nothing)); })
        .start();
    world.advance(1s);
    const auto push = [&](const char* text) { ether.pushToAccount("ann@example.com", "albums", {{"r", text}}); };
    {
        // One read fails as "1" comes in; the push must be neither lost nor given twice.
        const testDisk::Trouble once(phone.device.libraryFolder() / "Push", testDisk::Trouble::unreadable, 0, 1);
        push("1");
        world.advance(10s);
    }
    {
        push("2");  // is stored, and cannot be removed
        const testDisk::Trouble full(ether.stateFolder);
        world.advance(10s);
    }
    // Time for the neighbourhood to offer "2" again, as it could not remove it. The phone must not
    // hand it to the program a second time.
    world.advance(1min);
    EXPECT_EQ(heard, (Texts{"1", "2"}));
}

TEST_F(FullDisk, APasswordReachesTheOtherDevicesThoughItsKeyCouldNotBeReadAtFirst) {
    const Dictionary item{{kKeychainClass, kKeychainClassGenericPassword},
                          {kKeychainAttrAccount, "kim"},
                          {kKeychainAttrSynchronizable, true}};
    // The openings of the key that storing the item takes. These two succeed and the next one
    // fails, so that the add returns 0 and the trouble strikes when the password is passed on.
    constexpr int filesToStoreIt = 2;
    const testDisk::Trouble once(phone.device.libraryFolder() / "KeychainKey", testDisk::Trouble::noDescriptor,
                                 filesToStoreIt, 1);
    Dictionary added = item;
    added[kKeychainValueData] = toBytes("secret");
    ASSERT_EQ(phone.run([&] { return KeychainItemAdd(added); }), 0);
    world.advance(1min);
    // The status alone tells that the item has arrived; its data is not asked for.
    EXPECT_EQ(desk.run([&] { return KeychainItemCopyMatching(item, nullptr); }), 0);
}

TEST_F(FullDisk, WhoeverIsAwayIsKnownAlsoToANeighbourhoodThatCannotReadItsFilesAtFirst) {
    Texts heard;
    const Task nothing = [] {};
    TestDevice& bob = addDevice("Bob", {.account = "bob@example.com"});
    TestCorrespondent sender(phone), receiver(bob);
    bob.install({.identifier = "lumend", .notifyNames = {"port"}},
                [&] { Program::current().publish<Hearer>(std::make_shared<Hearer>(heard, nothing)); })
        .start();
    // Each round fails one more opening after the start, so that the failures reach further into
    // what the neighbourhood reads.
    for (int failures = 1; failures <= 6; ++failures) {
        SCOPED_TRACE(failures);
        world.advance(1s);
        bob.stop();
        // Pushed before the kill, so only the neighbourhood's files can carry it over to the next
        // start.
        ether.pushToAccount("bob@example.com", "albums", {{"r", "push"}});
        const testDisk::Trouble lack(ether.stateFolder, testDisk::Trouble::noDescriptor, 0, failures);
        ether.kill();
        // Sent after the kill to Bob's address while he is away: the neighbourhood must know of
        // him from its files to hold the message for him.
        ASSERT_TRUE(sender.send("text", {"bob@example.com"}, {}, TestCorrespondent::openTopic));
        world.advance(2min);
        bob.reboot();
        world.advance(1s);
        EXPECT_EQ(sender.take(Kind::report), Texts{"sent"});
        EXPECT_EQ(receiver.take(Kind::message), Texts{"text"});
        // Empties the list as well, so that each round sees only its own push and a repeated one
        // would show.
        EXPECT_EQ(std::exchange(heard, {}), Texts{"push"});
    }
}

TEST_F(FullDisk, APhoneNumberStaysWithItsHolderWhileTheNeighbourhoodCannotReadItsDirectory) {
    // Both devices claim the same number, and the phone, which came first, holds it.
    for (TestDevice* device : {&phone, &desk}) device->setFact(facts::phoneNumber, "+14155550101");
    const auto holder = [&] { return layout().holderOf("+14155550101")->info.name; };
    ASSERT_EQ(holder(), "Phone");
    // The phone can no longer claim the number, while the desk still runs and has it too. A
    // neighbourhood that took its unreadable directory for an empty one could give the number to
    // the desk.
    phone.stop();
    for (int failures = 0; failures <= 6; ++failures) {
        const testDisk::Trouble lack(ether.stateFolder, testDisk::Trouble::noDescriptor, 0, failures);
        ether.kill();
        world.advance(2min);
        EXPECT_EQ(holder(), "Phone") << failures;
    }
}

TEST(DamagedDisk, MessagesGoWithoutTheNeighbourhoodsDirectory) {
    TestNeighbourhood hood;
    TestDevice &phone = hood.addDevice("Phone", {.account = "ann@example.com"}),
               &desk = hood.addDevice("Desk", {.account = "ann@example.com"});
    TestCorrespondent sender(phone), receiver(desk);
    // Killed before the file is replaced, so that the next start meets 4096 bytes that are no
    // SQLite database.
    hood.ether.kill();
    *replaceFile(hood.ether.stateFolder / "directory.sqlite", Bytes(4096, 'x'));
    hood.world.advance(1s);
    ASSERT_TRUE(sender.send("text", {sender.destinationOf(desk)}));
    hood.world.advance(1s);
    // Both devices are still running, so the message has to find its way without anything from the
    // old directory.
    EXPECT_EQ(receiver.take(Kind::message), Texts{"text"});
}

}  // namespace
