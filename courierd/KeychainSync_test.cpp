/*
 * Tests the keychain sync between whole simulated devices and a test neighbourhood. SyncWorld
 * brings a phone and a desk of one account, with helpers that change items through the keychain
 * calls, let time pass and read back what a device holds. The tests cut devices off, lock, stop or
 * sign them in and out, or set back the neighbourhood's state, and then compare contents. Two
 * tests speak the protocol through a client of their own, and the last one takes random steps from
 * a seed.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "platform/ether/Client.h"
#include "platform/ether/KeychainMessages.h"
#include "platform/keychain/KeychainItem.h"
#include "platform/keychain/Loopkeep.h"
#include "platform/keychain/Replica.h"
#include "platform/keychain/SyncRecords.h"
#include "platform/launch/NotifyName.h"
#include "platform/queues/FreeSpace.h"
#include "platform/queues/Semaphore.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/LockFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/testing/Seeds.h"
#include "platform/testing/TestDisk.h"
#include "platform/values/Text.h"
#include "tests/neighbourhood/TestNeighbourhood.h"

namespace {

constexpr const char *kim = "kim@example.com", *sam = "sam@example.com";

Dictionary syncedItem(const std::string& name, const Dictionary& more = {}) {
    Dictionary item{{kKeychainClass, kKeychainClassGenericPassword},
                    {kKeychainAttrAccount, name},
                    {kKeychainAttrSynchronizable, true}};
    item.merge(more);
    return item;
}

struct SyncWorld : TestNeighbourhood {
    using TestNeighbourhood::TestNeighbourhood;

    // Updates the item, or adds it if the update fails, and returns the keychain's status. It must
    // run inside a device, and it lets no time pass, so a caller can make changes with the same
    // date or leave them under way.
    static KeychainStatus putUnsettled(const std::string& name, const std::string& data, Dictionary more = {}) {
        if (KeychainItemUpdate(syncedItem(name, more), {{kKeychainValueData, toBytes(data)}}) == 0) return 0;
        // Added after the update has failed, so the data is not among the attributes that the
        // update searches by.
        more[kKeychainValueData] = toBytes(data);
        return KeychainItemAdd(syncedItem(name, more));
    }
    void put(TestDevice& device, const std::string& name, const std::string& data, const Dictionary& more = {}) {
        EXPECT_EQ(device.run([&] { return putUnsettled(name, data, more); }), 0);
        // The second lets the change travel, and gives the next change a later date.
        world.advance(1s);
    }
    void remove(TestDevice& device, const std::string& name, const Dictionary& more = {}) {
        EXPECT_EQ(device.run([&] { return KeychainItemDelete(syncedItem(name, more)); }), 0);
        world.advance(1s);
    }
    // Reads all items with attributes and data, synced or not, and sorts them by name, so that two
    // devices can be compared with a plain ==.
    static Array itemsOf(TestDevice& device) {
        Value found = Array();
        KeychainItems(device.device)
            .copyMatching({{kKeychainAttrSynchronizable, kKeychainAttrSynchronizableAny},
                           {kKeychainReturnAttributes, true},
                           {kKeychainReturnData, true},
                           {kKeychainMatchLimit, kKeychainMatchLimitAll}},
                          &found);
        Array items = *found.as<Array>();
        std::ranges::sort(items, {},
                          [](const Value& item) { return item.as<Dictionary>()->get(kKeychainAttrAccount, ""); });
        return items;
    }
    // Gives the items as one line in the order of their names, such as "a=1 b=2"; a device without
    // items gives an empty one.
    static std::string contentsOf(TestDevice& device) {
        std::vector<std::string> texts;
        for (const Value& value : itemsOf(device)) {
            const Dictionary& item = *value.as<Dictionary>();
            texts.push_back(item.get(kKeychainAttrAccount, "") + "=" +
                            std::string(asText(item.get(kKeychainValueData, Bytes()))));
        }
        return join(texts, " ");
    }

    // As the `device` tool, which also serves a device that is off.
    void signIn(TestDevice& device, const std::string& name, const std::string& identifier = "") {
        *Facts(device.device).change({{&facts::accountName, name}, {&facts::accountIdentifier, identifier}});
        keychain::followAccount(device.device);
        // Running programs learn of the change by these names, and the second lets them act on it
        // before the test goes on.
        for (const char* change : {factsChangedName, facts::accountChangedName}) device.post(change);
        world.advance(1s);
    }
    // An empty name is no account; the identifier is emptied with it.
    void signOut(TestDevice& device) { signIn(device, ""); }

    int appliedPosts = 0;
    TestDevice& phone = addDevice("Phone", {.account = kim});
    TestDevice& desk = addDevice("Desk", {.account = kim});
};

// SyncWorld stands apart from the fixture so that a test can also make a fresh one for each case
// or seed.
struct KeychainSyncing : testing::Test, SyncWorld {};

TEST_F(KeychainSyncing, itemsReachTheOwnDevicesViewByViewWithTheirDates) {
    TestDevice& watch = addDevice("Watch", {.deviceClass = "watch", .account = kim});
    TestDevice& stranger = addDevice("Stranger", {.account = "sam@example.com"});
    TestProgram& app = desk.client();
    // The observation is kept with the program, or it would end with this statement.
    app.keep(app.run([&] {
        return NotifyName(kKeychainSyncedChangesName).observe(Program::current().mainQueue, [&] { ++appliedPosts; });
    }));

    put(phone, "all", "1");
    put(phone, "unlock", "2", {{kKeychainAttrSyncViewHint, kLoopkeepViewKinvaleUnlock}});
    // Compares whole items, so the dates must have travelled too, not just the data.
    EXPECT_EQ(itemsOf(desk), itemsOf(phone));
    put(phone, "here", "3", {{kKeychainAttrAccessible, kKeychainAttrAccessibleAfterFirstUnlockThisDeviceOnly}});
    put(phone, "local", "4", {{kKeychainAttrSynchronizable, false}});
    // One post for "all" and one for "unlock". The item bound to its device and the one that is
    // not synced cause none on the desk.
    EXPECT_EQ(appliedPosts, 2);
    put(watch, "wrist", "5", {{kKeychainAttrSyncViewHint, facts::autoUnlockView}});
    // A view that is off on the watch stops both ways: "unlock" does not reach the watch, nor
    // "wrist" the desk.
    EXPECT_EQ(contentsOf(desk), "all=1 unlock=2");
    EXPECT_EQ(contentsOf(watch), "all=1 wrist=5");
    EXPECT_EQ(contentsOf(stranger), "");

    // With no view off, both devices catch up on what was kept from them.
    watch.setFact(facts::keychainViewsOff, {});
    EXPECT_EQ(contentsOf(watch), "all=1 unlock=2 wrist=5");
    EXPECT_EQ(contentsOf(desk), "all=1 unlock=2 wrist=5");
}

TEST_F(KeychainSyncing, theLaterChangeWinsThenTheGreaterDevice) {
    // "later" is written by the desk and then the phone, "sooner" the other way round, each a
    // second apart, while the two cannot hear each other.
    cut(desk);
    put(desk, "later", "desk");
    put(phone, "later", "phone");
    put(phone, "sooner", "phone");
    put(desk, "sooner", "desk");
    // No time passes between these two changes, so their dates are equal and the identifiers of
    // the devices decide.
    for (TestDevice* device : {&phone, &desk}) device->run([&] { putUnsettled("tie", device->name); });
    joinAll();
    const std::string greater = idOf(phone) > idOf(desk) ? "Phone" : "Desk";
    EXPECT_EQ(contentsOf(phone), "later=phone sooner=desk tie=" + greater);
    EXPECT_EQ(itemsOf(desk), itemsOf(phone));
}

TEST_F(KeychainSyncing, aDeletionTravelsUnlessItLeavesNoTombstone) {
    put(phone, "a", "1");
    put(phone, "b", "2");
    remove(desk, "a");
    // Without a tombstone the item vanishes from the desk alone, and the phone keeps it.
    remove(desk, "b", {{kKeychainUseTombstones, false}});
    // The neighbourhood forgets everything, so the deletion of "a" must now come from what the
    // devices themselves remember.
    ether.loseState();
    world.advance(1min);
    EXPECT_EQ(contentsOf(phone), "b=2");
    EXPECT_EQ(contentsOf(desk), "");
    // A device that joins later must not get the deleted item either.
    TestDevice& tablet = addDevice("Tablet", {.account = kim});
    EXPECT_EQ(contentsOf(tablet), "b=2");

    // A change later than the deletion brings "a" back, and a change of "b" returns it to the
    // desk, which had dropped it.
    put(phone, "a", "3");
    put(tablet, "b", "4");
    EXPECT_EQ(contentsOf(desk), "a=3 b=4");
}

TEST_F(KeychainSyncing, aSignOutTakesAllItemsWhichComeBackWithTheNextSignIn) {
    TestDevice& samsPhone = addDevice("Sam's phone", {.account = sam});
    put(phone, "phone", "1");
    put(desk, "desk", "2");
    // An item whose service is the device's own identifier. It is the one that stays on the desk
    // after the sign-out.
    put(desk, "key", "of the desk", {{kKeychainAttrService, idOf(desk)}});
    cut(desk);
    // These two changes are made out of reach, and the desk stops before they can be sent. They
    // have to outlast the sign-out.
    put(desk, "offline", "3");
    remove(desk, "phone");
    desk.stop();
    joinAll();
    // Set while the desk is off, so it has to notice the sign-out when it starts.
    ASSERT_TRUE(Facts(desk.device).set(facts::accountName, {}));
    desk.reboot();
    world.advance(1s);
    EXPECT_EQ(contentsOf(desk), "key=of the desk");
    // The phone still has "phone", because the desk's deletion has not reached it.
    EXPECT_EQ(contentsOf(phone), "desk=2 key=of the desk phone=1");
    EXPECT_FALSE(desk.run(LoopkeepCCIsKinvaleUnlockSyncing));
    EXPECT_TRUE(phone.run(LoopkeepCCCopyPeerPeerInfo)->empty());

    // Made without an account, so it goes to the next one that signs in, here Sam's.
    put(desk, "of nobody yet", "4");
    signIn(desk, sam);
    // Has the same name as Kim's unsent item and must not replace it.
    put(desk, "offline", "Sam's");
    for (TestDevice* device : {&desk, &samsPhone})
        EXPECT_EQ(contentsOf(*device), "key=of the desk of nobody yet=4 offline=Sam's") << device->name;
    signOut(desk);
    signIn(desk, kim);
    // Back with Kim, the desk sends what it had kept: "offline" with its old data 3, and the
    // deletion of "phone".
    for (TestDevice* device : {&desk, &phone})
        EXPECT_EQ(contentsOf(*device), "desk=2 key=of the desk offline=3") << device->name;
    EXPECT_EQ(contentsOf(samsPhone), "key=of the desk of nobody yet=4 offline=Sam's");
}

TEST_F(KeychainSyncing, anotherPersonsSignInIsSeenAlsoWhileTheDeviceIsOffOrNobodySignsOut) {
    TestDevice& samsPhone = addDevice("Sam's phone");
    signIn(samsPhone, sam, "2");
    // Three ways to Sam's account: straight over while the desk runs, straight over while it is
    // off, and with a sign-out between while it is off.
    const std::function<void()> roads[] = {
        [&] { signIn(desk, sam, "2"); },
        [&] {
            desk.stop();
            signIn(desk, sam, "2");
        },
        [&] {
            desk.stop();
            signOut(desk);
            signIn(desk, sam);
        },
    };
    for (const auto& takeRoad : roads) {
        SCOPED_TRACE(&takeRoad - roads);
        // The last road signs in without identifiers, so there the name alone must tell the two
        // accounts apart.
        const bool hasServer = &takeRoad != &roads[2];
        for (TestDevice* device : {&phone, &desk}) signIn(*device, kim, hasServer ? "1" : "");
        signIn(samsPhone, sam, hasServer ? "2" : "");
        put(phone, "phone", "1");
        cut(desk);
        // Still unsent when the account changes, so it could reach Sam by mistake.
        put(desk, "desk", "2");
        takeRoad();
        desk.reboot();
        joinAll();
        world.advance(1s);
        // Nothing of Kim's may show on the desk or reach Sam's other device.
        for (TestDevice* device : {&desk, &samsPhone}) EXPECT_EQ(contentsOf(*device), "") << device->name;
        signOut(desk);
        // The same name and identifier as before must bring back both items, also the one that was
        // never sent under Kim's account before the change.
        signIn(desk, kim, hasServer ? "1" : "");
        for (TestDevice* device : {&desk, &phone}) EXPECT_EQ(contentsOf(*device), "desk=2 phone=1") << device->name;
    }
}

TEST_F(KeychainSyncing, aNewAccountServerFindsTheItemsOfTheOneBefore) {
    for (TestDevice* device : {&phone, &desk}) signIn(*device, kim, "1");
    put(phone, "phone", "1");
    put(desk, "desk", "2");
    // All devices sign out before the identifier goes from "1" to "2". The name stays, and the
    // items must be found by it.
    for (TestDevice* device : {&phone, &desk}) signOut(*device);
    for (TestDevice* device : {&phone, &desk}) signIn(*device, kim, "2");
    for (TestDevice* device : {&phone, &desk}) EXPECT_EQ(contentsOf(*device), "desk=2 phone=1") << device->name;
}

TEST_F(KeychainSyncing, aCorrectedAddressOrAnotherServerTakesAllItemsAlong) {
    put(phone, "own", "1");
    put(desk, "retired", "2");
    // With the desk off, the phone alone has to carry the item "retired" along.
    desk.stop();
    const std::pair<const FactInfo*, Value> changes[] = {{&facts::accountIdentifier, "from a server"},
                                                         {&facts::accountName, "kim@example.org"},
                                                         {&facts::accountIdentifier, "from the next server"}};
    // No sign-out comes between these changes, so each one must count as the same account under a
    // new identifier or name, and leave the phone's items as they are.
    for (const auto& [fact, value] : changes) {
        phone.setFact(*fact, value);
        EXPECT_EQ(contentsOf(phone), "own=1 retired=2") << value.description();
    }
    // Without an identifier the new device has nothing but the corrected name to find the account
    // by.
    phone.setFact(facts::accountIdentifier, {});
    EXPECT_EQ(contentsOf(addDevice("New", {.account = "kim@example.org"})), "own=1 retired=2");
}

TEST_F(KeychainSyncing, itemsOfADeviceThatHadNoAccountGoToItsFirst) {
    TestDevice& copied = addDevice("Copied");
    put(copied, "copied", "2");
    put(copied, "deleted", "3");
    remove(copied, "deleted");
    copied.stop();
    // The device gets another identifier before its first account. What was made under the old one
    // must still count as its own.
    ASSERT_TRUE(Facts(copied.device).set(facts::deviceID, "drawn anew"));
    copied.reboot();
    copied.setFact(facts::accountName, kim);
    // The deleted item must not return with the first sign-in.
    EXPECT_EQ(contentsOf(copied), "copied=2");
}

TEST(KeychainSyncPending, aLockedOrOfflineDeviceNeitherSendsNorApplies) {
    const std::pair<const FactInfo*, Value> obstacles[] = {{&facts::lockState, facts::bagLocked},
                                                           {&facts::wifi, false}};
    for (const auto& [fact, value] : obstacles) {
        SCOPED_TRACE(fact->name);
        // A fresh world for each obstacle, so that items and pending changes of the first do not
        // show in the second.
        SyncWorld w;
        TestDevice& watch = w.addDevice("Watch", {.deviceClass = "watch", .account = kim});
        EXPECT_FALSE(watch.run(LoopkeepCCIsKinvaleUnlockSyncing));
        EXPECT_TRUE(w.phone.run(LoopkeepCCIsKinvaleUnlockSyncing));
        // Tells whether something is pending to the peer, then whether something is pending from
        // it. Each device has to list one peer, so the watch, which takes no part in this view,
        // must be missing.
        const auto pending = [](TestDevice& device) {
            return device.run([] {
                const auto peers = *LoopkeepCCCopyPeerPeerInfo();
                EXPECT_EQ(peers.size(), 1u);
                return std::pair(*LoopkeepCCSendToPeerIsPending(peers.at(0)),
                                 *LoopkeepCCMessageFromPeerIsPending(peers.at(0)));
            });
        };
        EXPECT_EQ(pending(w.phone), std::pair(false, false));

        w.phone.setFact(*fact, value);
        w.put(w.phone, "phone", "1");
        // The phone's own change waits, and the desk has made none yet.
        EXPECT_EQ(pending(w.phone), std::pair(true, false));
        w.put(w.desk, "desk", "2");
        // Neither item has crossed over.
        EXPECT_EQ(w.contentsOf(w.phone) + " " + w.contentsOf(w.desk), "phone=1 desk=2");
        // Locked gives (true, true), since the phone still exchanges and learns what is pending;
        // without a network it gives (true, false).
        EXPECT_EQ(pending(w.phone), std::pair(true, fact == &facts::lockState));  // offline, it hears nothing
        EXPECT_EQ(pending(w.desk), std::pair(true, false));

        // Taking the obstacle away must be enough to start the sync in both directions, without
        // another change of an item.
        w.phone.setFact(*fact, {});
        EXPECT_EQ(w.contentsOf(w.phone), "desk=2 phone=1");
        EXPECT_EQ(w.contentsOf(w.desk), "desk=2 phone=1");
        EXPECT_EQ(pending(w.phone), std::pair(false, false));
        EXPECT_EQ(pending(w.desk), std::pair(false, false));
    }
}

TEST_F(KeychainSyncing, anItemThatFindsTheAccountFullWaitsForRoom) {
    cut(desk);
    // Made out of reach, so the phone can fill the account first.
    put(desk, "late", "1");
    const KeychainStatus filled = phone.run([] {
        KeychainItems items;
        return items.transaction([&] {
            for (std::size_t number = 0; number < keychain::syncedItemsMax; ++number) {
                // The first forty hold 63 << 10 = 64512 bytes each, 2580480 in all; the others
                // hold one byte.
                const Bytes data(number < 40 ? 63 << 10 : 1, 'x');  // more than one frame holds
                if (const auto status = items.add(syncedItem(std::to_string(number), {{kKeychainValueData, data}})))
                    return status;
            }
            // The device's own keychain refuses one more than the limit.
            EXPECT_EQ(items.add(syncedItem("surplus")), kKeychainFull);
            return kKeychainSuccess;
        });
    });
    ASSERT_EQ(filled, 0);
    world.settle();
    joinAll();
    // The desk takes over the full account and keeps its own "late" besides, so it has one more
    // than can be added on a device.
    EXPECT_EQ(itemsOf(desk).size(), keychain::syncedItemsMax + 1);
    const auto hasLate = [] { return KeychainItemCopyMatching(syncedItem("late")) == 0; };
    EXPECT_FALSE(phone.run(hasLate));
    // The deletion makes room for one item, and "late" must then arrive without being changed
    // again.
    remove(desk, "7");
    EXPECT_TRUE(phone.run(hasLate));
}

// As a device's courierd, but with positions and changes of the test's own.
TEST_F(KeychainSyncing, whoeverIsBehindOrAheadOfTheNeighbourhoodLearnsIt) {
    using namespace ether::keychainSync;
    // Makes one exchange over a client of its own and returns the answer. The semaphore is used
    // twice, first for the connection and then for the answer. The client is declared after
    // `answer`, so it is gone before what its handler writes to.
    const auto exchange = [&](const Exchange& ours) {
        return phone.run([&] {
            Answer answer;
            const Semaphore answered;
            ether::Client client(ether::ServiceID::keychain, Program::current().makeQueue("asker"),
                                 {.connected = [answered] { answered.signal(); },
                                  .received =
                                      [&answer, answered](const ether::Frame& frame) {
                                          const auto heard = frame.as<Answer>();
                                          // Other frames may come in between, such as a nudge, and
                                          // must not end the wait.
                                          if (!heard) return;
                                          answer = *heard;
                                          answered.signal();
                                      }});
            answered.wait();
            client.send(ours);
            answered.wait();
            return answer;
        });
    };
    const auto deletion = [](int number, double time) {
        Bytes key(32);
        // Spreads the number over two bytes, so that keys differ beyond 255: 300 gives 1 and 44.
        key[0] = number >> 8, key[1] = number;
        return keychain::Change{.key = key, .modified = Date{time}, .deleted = true};
    };
    Exchange ours{{.account = kim, .accountID = Facts(phone.device).get(facts::accountIdentifier)}, true};
    // The first exchange names no epoch, and its answer tells the one to use from here on.
    ours.position.epoch = exchange(ours).epoch;
    for (int number = 0; number < int{keychain::syncedItemsMax}; ++number) {
        ours.changes.push_back(deletion(number, 2));
        // A batch is sent when it is full, so all deletions go out if syncedItemsMax is a multiple
        // of countMax.
        if (ours.changes.size() < keychain::Batch::countMax) continue;
        ASSERT_EQ(exchange(ours).outcome, Answer::Outcome::served);
        ours.changes.clear();
    }
    // The last deletion that there is room for takes the place of the first, of which the device has an older version.
    ours.position.applied = keychain::syncedItemsMax;
    ours.changes = {deletion(0, 1), deletion(keychain::syncedItemsMax, 2)};
    const Answer answer = exchange(ours);
    ASSERT_FALSE(answer.changes.empty());
    // The device offered key 0 with time 1, but the neighbourhood had taken time 2. It must be
    // told so, although its position claims that it has seen as many changes as were sent.
    EXPECT_EQ(answer.changes[0].version(), deletion(0, 2).version());

    // A position far beyond what the neighbourhood has counted shows that the two do not share a
    // history, so it must answer with a new epoch.
    ours.position.applied = 1'000'000;
    const Answer anew = exchange(ours);
    EXPECT_EQ(anew.outcome, Answer::Outcome::otherEpoch);
    EXPECT_NE(anew.epoch, ours.position.epoch);
}

TEST_F(KeychainSyncing, aNeighbourhoodThatWasPutBackFromAnOlderCopyHearsOfAllItemsAnew) {
    TestDevice& tablet = addDevice("Tablet", {.account = kim});
    put(phone, "old", "1");
    // The tablet stays off while the others go on, so it knows nothing newer than the backup.
    tablet.stop();
    // Set before the kill, so that no device gets through while the state is being copied.
    ether.setFailure(posixError(posix::connectionRefused));
    ether.kill();
    const TemporaryFolder backup;
    const auto copy = [](const Path& from, const Path& to) {
        const testDisk::Spared spared;
        remove_all(to);
        std::filesystem::copy(from, to, std::filesystem::copy_options::recursive);
    };
    copy(ether.stateFolder, backup.path() / "state");
    ether.setFailure({});
    world.advance(1min);
    // These two changes come after the backup. The restored neighbourhood will not know them,
    // though both devices have had them confirmed.
    put(phone, "phone", "2");
    put(desk, "desk", "3");

    ether.setFailure(posixError(posix::connectionRefused));
    ether.kill();
    copy(backup.path() / "state", ether.stateFolder);
    phone.stop();
    desk.stop();
    tablet.reboot();
    // If each change counts one, the backup stands at 1 and these three bring it to 4, past the 3
    // that the phone and the desk have reached. A comparison of counts alone would then not show
    // them that the state was set back.
    for (const char* name : {"t1", "t2", "t3"}) put(tablet, name, "4");
    ether.setFailure({});
    world.advance(1min);
    // They start after the tablet has sent its items, so they meet a neighbourhood that has moved
    // on.
    phone.reboot();
    desk.reboot();
    world.advance(1min);
    for (TestDevice* device : {&phone, &desk, &tablet})
        EXPECT_EQ(contentsOf(*device), "desk=3 old=1 phone=2 t1=4 t2=4 t3=4") << device->name;
}

TEST_F(KeychainSyncing, leavesOthersTheLastRoomOnTheDisk) {
    const std::string large(5000, 'x');
    const auto cloud = std::make_shared<DiskTrouble>(), own = std::make_shared<DiskTrouble>();
    // The shortage of space is published twice, for the neighbourhood and for the desk, so that
    // each can be lifted by itself.
    ether.inside([&](etherd::Neighbourhood&) { Program::current().publish<DiskTrouble>(cloud); });
    desk.publishInEachProgram<DiskTrouble>(own);
    desk.reboot();
    put(phone, "large", large);
    put(phone, "small", "1");
    // The large item must not hold up the small one that comes after it.
    EXPECT_EQ(contentsOf(desk), "small=1");
    // From here on just the desk's own disk is short, and it must go on without the large item.
    cloud->space = INT64_MAX;
    put(phone, "more", "2");
    EXPECT_EQ(contentsOf(desk), "more=2 small=1");
    own->space = INT64_MAX;
    // As long as the sync waits after a failure; the large item must come with that retry, without
    // a further change.
    world.advance(30s);
    EXPECT_EQ(contentsOf(desk), "large=" + large + " more=2 small=1");
}

TEST_F(KeychainSyncing, onlyAChangeOfWhoTakesPartAsksForAnExchange) {
    using namespace ether::keychainSync;
    const auto nudges = std::make_shared<int>(0);
    TestProgram& asker = phone.client();
    // Kept with the program, so that it goes on counting nudges after this call. The counter is
    // shared with the handler.
    ether::Client& client = *asker.keep(asker.run([&] {
        return std::make_unique<ether::Client>(ether::ServiceID::keychain, Program::current().mainQueue,
                                               ether::Client::Handlers{.received = [nudges](const ether::Frame& frame) {
                                                   *nudges += bool(frame.as<Nudge>());
                                               }});
    }));
    world.settle();
    asker.run([&] { client.send(Exchange()); });
    // The desk moves but stays within reach, so nobody joins or leaves and no nudge may come; the
    // cut then causes exactly one.
    setDistance(phone, desk, 40);
    EXPECT_EQ(*nudges, 0);
    cut(desk);
    EXPECT_EQ(*nudges, 1);
}

TEST(KeychainSyncAnyOrder, inTheEndEveryDeviceHasTheLastWordOnEachItem) {
    const Seeds seeds(8);
    for (std::uint64_t seed = seeds.first; seed <= seeds.last; ++seed) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        // The seed drives both the world and the dice, and the trace names it, so a failed run can
        // be repeated.
        SyncWorld w(seed);
        TestDevice* const devices[] = {&w.phone, &w.desk, &w.addDevice("Tablet", {.account = kim})};
        std::mt19937_64 dice(seed);
        std::map<std::string, std::string> lastWord;
        for (int step = 0; step < 40; ++step) {
            TestDevice& device = *devices[dice() % 3];
            // Four names for three devices make conflicts frequent, and the step number as data
            // shows whose change has won.
            const std::string name(1, static_cast<char>('a' + dice() % 4)), data = std::to_string(step);
            // At least 10 ms pass before each change, so that the order of the steps is also the
            // order of the dates.
            w.world.advance(dice() % 4 ? 10ms : 2s);
            // What it posts is still under way when the next thing happens.
            if (dice() % 4) {
                // Counts just what the keychain has accepted: a change that is refused, as may
                // happen on a locked device, is not a last word.
                if (device.run([&] { return w.putUnsettled(name, data); }) == 0) lastWord[name] = data;
            } else if (device.run([&] { return KeychainItemDelete(syncedItem(name)); }) == 0) {
                lastWord.erase(name);
            }
            // Drawn apart from the device that made the change, so trouble strikes the author as
            // well as the others.
            TestDevice& victim = *devices[dice() % 3];
            const auto set = [&](const FactInfo& fact, Value value) {
                *victim.run([&] { return Facts().set(fact, value); });
            };
            // Eight of the twelve numbers cause trouble, and the remaining four leave the step in
            // peace.
            switch (dice() % 12) {
                case 0:
                    if (w.layout().find(w.idOf(victim))) w.cut(victim);
                    break;
                case 1: w.joinAll(); break;
                case 2: set(facts::lockState, facts::bagLocked); break;
                case 3: set(facts::lockState, facts::bagUnlocked); break;
                case 4: set(facts::wifi, dice() % 2 == 0); break;
                case 5:
                    if (w.courierOf(victim).running()) w.courierOf(victim).kill();
                    break;
                case 6: w.ether.kill(); break;
                // Two times in three the victim reboots; otherwise the neighbourhood loses its
                // state, whichever device was drawn.
                case 7: dice() % 3 ? victim.reboot() : w.ether.loseState(); break;
                default: break;
            }
        }
        // Takes all obstacles away before the comparison: distance, locks and radios. The five
        // minutes leave room for several retries of 30 seconds.
        w.joinAll();
        for (TestDevice* device : devices)
            for (const FactInfo* fact : std::initializer_list<const FactInfo*>{&facts::lockState, &facts::wifi})
                device->setFact(*fact, {});
        w.world.advance(5min);

        std::vector<std::string> wanted;
        // The map is sorted by name, as contentsOf() is, so the two lines can be compared
        // directly.
        for (const auto& [name, data] : lastWord) wanted.push_back(name + "=" + data);
        EXPECT_EQ(w.contentsOf(w.phone), join(wanted, " "));
        // The phone was checked against the last words; the others must match it in whole items,
        // dates included.
        for (TestDevice* device : devices) EXPECT_EQ(w.itemsOf(*device), w.itemsOf(w.phone)) << device->name;
    }
}

}  // namespace
