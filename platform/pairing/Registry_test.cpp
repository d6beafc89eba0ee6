/*
 * Drives pairings between simulated devices and compares what each side's programs hear, what the
 * registry returns and what the neighbourhood's layout holds. A test starts or changes a pairing,
 * lets the simulated time pass, and then takes the notifications, which an Observer has turned
 * into short words in their order of arrival. Most scenes share one world with a phone and a
 * watch; the tests that go through a table of cases build a new world for each case, so that
 * nothing is left over from the last.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <list>

#include "platform/ether/PeerList.h"
#include "platform/kondu/Connection.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/pairing/PairedRegistryMigrator.h"
#include "platform/pairing/PairingFile.h"
#include "platform/pairing/ZUDudiveDodoziDazazere.h"
#include "platform/settings/DeviceFacts.h"
#include "tests/neighbourhood/TestCorrespondent.h"
#include "tests/neighbourhood/TestNeighbourhood.h"

namespace {

using Events = std::vector<std::string>;
using Registry = ZUDudiveDodoziDazazere;
using pairing::Control;

// Gives "?" for a property that is absent or is no string, so a comparison fails with a visible
// text.
std::string textOf(const PairedRegistryDevice& device, std::string_view property) {
    return device.valueForProperty(property).to<std::string>().value_or("?");
}

// A program that has taken the registry, and what it was told.
struct Observer {
    // Takes the registry inside the program, because sharedInstance() depends on the current
    // program. The handlers capture `this`, so an Observer must stay at its address for as long as
    // the program can post.
    explicit Observer(TestDevice& device) : program(device.client()) {
        // The words for the expected lists. The name of the device follows most of them, as in
        // "paired Watch"; "state" is followed by its number, as in "state 3", and "status" stands
        // alone.
        const std::pair<std::string_view, const char*> words[] = {
            {ZUDudiveDodoziDazazereDeviceDidBeginPairingNotification, "begin"},
            {ZUDudiveDodoziDazazereDeviceDidEnterCompatibilityStateNotification, "state"},
            {ZUDudiveDodoziDazazereDeviceDidPairNotification, "paired"},
            {ZUDudiveDodoziDazazereDeviceDidFailToPairNotification, "failed"},
            {ZUDudiveDodoziDazazereDeviceDidUnpairNotification, "unpaired"},
            {ZUDudiveDodoziDazazereDeviceDidBecomeActive, "active"},
            {ZUDudiveDodoziDazazereStatusDidChange, "status"},
        };
        program.run([&] {
            registry = Registry::sharedInstance().get();
            for (const auto& entry : words)
                program.keep(NotificationCenter::current()->observe(
                    entry.first, [this, word = std::string(entry.second)](const Notification& note) {
                        // Kept also after the pairing has ended, so that a test can still ask the
                        // object for its properties.
                        last = note.userInfo.at(ZUDudiveDodoziDazazereDevice).object<PairedRegistryDevice>();
                        // A notification without the number would show up as "state -1".
                        const int state = note.userInfo.get(ZUDudiveDodoziDazazereCompatibilityState, -1);
                        events.push_back(word == "status" ? word
                                         : word == "state"
                                             ? "state " + std::to_string(state)
                                             : word + " " + textOf(*last, PairedRegistryDevicePropertyName));
                    }));
        });
    }
    // Empties the list, so each call returns what came since the one before. A test that isn't
    // interested in its preparations calls it once and drops the result.
    Events take() { return std::exchange(events, {}); }
    std::string active() {
        const auto device = registry->getActivePairedDevice();
        return device ? textOf(*device, PairedRegistryDevicePropertyName) : "none";
    }

    TestProgram& program;
    Registry* registry;
    Registry::DevicePointer last;
    Events events;
};

// A list and not a vector: emplace_back leaves the earlier observers where they are, and their
// handlers and the references onPhone and onWatch point to them.
struct Observers {
    std::list<Observer> observers;  // outlive the world
};

// The order of the bases matters. Observers is built first and destroyed last, so the programs of
// the neighbourhood are gone before the objects to which their handlers point.
struct PairingWorld : Observers, TestNeighbourhood {
    explicit PairingWorld(std::uint64_t seed = 0) : TestNeighbourhood(seed) {}

    TestDevice& addWatch(const std::string& name) { return addDevice(name, {.deviceClass = "watch"}); }
    // Asks the layout of the neighbourhood, not the registry of either device, so it shows whether
    // the pairing has also become known there.
    bool arePaired(const TestDevice& a, const TestDevice& b) { return layout().arePaired(idOf(a), idOf(b)); }

    // The devices come before the observers, since members are initialised in this order and each
    // observer needs its device.
    TestDevice &phone = addDevice("Phone", {.deviceClass = "phone"}), &watch = addWatch("Watch");
    Observer &onPhone = observers.emplace_back(phone), &onWatch = observers.emplace_back(watch);
};

struct Pairings : testing::Test, PairingWorld {};

// The configure state is set to last 5 s. The first look is after 4 s, the second after 6 s, so
// they fall on either side of its end.
TEST_F(Pairings, BothSidesGoThroughTheStagesAndKeepOnePairingID) {
    EXPECT_EQ(onPhone.registry->compatibilityState(), 0);
    beginPairing(phone, watch, 5s);
    world.advance(4s);
    EXPECT_TRUE(arePaired(phone, watch));
    for (Observer* side : {&onPhone, &onWatch}) {
        const std::string peer = side == &onPhone ? "Watch" : "Phone";
        EXPECT_EQ(side->take(), (Events{"begin " + peer, "status", "state 3"}));
        EXPECT_EQ(side->registry->compatibilityState(), 3);
        // Compares pointers: the registry must return the very object that came with the
        // notification, not an equal one.
        EXPECT_EQ(side->registry->getAllDevicesWithArchivedDevices(), Registry::Devices{side->last});
        EXPECT_EQ(side->last->valueForProperty(PairedRegistryDevicePropertyIsActive), Value(true));
        // The pairing is active already, but getActivePairedDevice() wants it paired as well, so
        // it finds nothing yet.
        EXPECT_EQ(side->active(), "none");
        EXPECT_TRUE(ether::PeerList::read(side->program.device.device).peers.at(0).active);
    }

    // None is merged, also for a program that is busy meanwhile.
    onWatch.program.program().mainQueue->suspend();
    // The pairing is completed while the program on the watch can't run. Its main queue then finds
    // several events in the file at once and has to post them singly and in order.
    world.advance(2s);
    onWatch.program.program().mainQueue->resume();
    world.settle();
    EXPECT_EQ(onPhone.take(), (Events{"paired Watch", "status", "state 4", "active Watch"}));
    EXPECT_EQ(onWatch.take(), (Events{"paired Phone", "status", "state 4", "active Phone"}));

    // Taken from the phone and compared below on both devices, which shows that the two sides
    // store the same ID.
    const Value pairingID = onPhone.last->valueForProperty(PairedRegistryDevicePropertyPairingID);
    for (TestDevice* device : {&phone, &watch}) {
        device->reboot();
        // The observers from before belong to programs that the reboot has ended, so a new one
        // reads the registry from the stored file.
        Observer& fresh = observers.emplace_back(*device);
        const auto peer = fresh.registry->getActivePairedDevice();
        ASSERT_TRUE(peer);
        world.settle();
        EXPECT_EQ(fresh.registry->compatibilityState(), 4);
        EXPECT_EQ(peer->valueForProperty(PairedRegistryDevicePropertyPairingID), pairingID);
        EXPECT_EQ(peer->valueForProperty(PairedRegistryDevicePropertyBluetoothIdentifier),
                  Value(bluetoothIDOf(device == &phone ? watch : phone)));
        const std::string folder = textOf(*peer, PairedRegistryDevicePropertyLocalPairingDataStorePath);
        EXPECT_TRUE(folder.starts_with(device->folder.native()) && is_directory(Path(folder)));
        // The events of the pairing are still in the file, but a new program starts counting after
        // the last of them and must not announce them again.
        EXPECT_EQ(fresh.take(), Events{});
    }
}

// The messages are addressed to the default paired device and not to a named one, so the test
// shows which watch that stands for at each moment.
TEST_F(Pairings, MessagesReachTheActiveWatchFromTheConfigureStateOn) {
    using Kind = TestCorrespondent::Event::Kind;
    const std::vector<std::string> topics{"com.velmar.private.ferrix.kinvale.auth"};
    const QDNService::Destinations active{std::string(QDNDefaultPairedDevice)};
    TestDevice& second = addWatch("Second");
    TestCorrespondent atPhone(phone, topics), atWatch(watch, topics), atSecond(second, topics);
    // With no pairing there is no such destination, and the sending itself fails.
    EXPECT_FALSE(atPhone.send("nobody", active));

    beginPairing(phone, watch, 5s);
    // One second into the five of the configure state: not paired yet, but messages must pass both
    // ways.
    world.advance(1s);
    ASSERT_TRUE(atPhone.send("key?", active));
    ASSERT_TRUE(atWatch.send("key!", active));
    EXPECT_EQ(atWatch.take(Kind::message), Events{"key?"});
    EXPECT_EQ(atPhone.take(Kind::message), Events{"key!"});

    // Now 6 s have gone by and the first pairing is complete. Pairing the second watch then makes
    // that one active, so the same destination leads to it.
    world.advance(5s);
    ASSERT_FALSE(pair(phone, second));
    ASSERT_TRUE(atPhone.send("next", active));
    EXPECT_EQ(atSecond.take(Kind::message), Events{"next"});
    EXPECT_EQ(atWatch.take(Kind::message), Events{});
}

// The watch "Old" is paired first and thus active. The new attempt pushes it aside, and whatever
// ends that attempt, the phone must make it active again.
TEST(PairingFailure, UndoesBothSidesAndBringsBackTheWatchThatWasActive) {
    using World = PairingWorld;
    // The attempt ends by a word from either side, by distance, or by the death of a courierd or
    // of the ether. The reason is the text that at least one side has to report.
    const struct {
        std::function<void(World&)> act;
        std::string reason;
    } cases[] = {
        {[](World& w) { w.onPhone.program.run([&] { w.onPhone.registry->abortPairingWithReason("no key"); }); },
         "no key"},
        {[](World& w) { w.onWatch.program.run([&] { w.onWatch.registry->abortPairingWithReason("no way"); }); },
         "no way"},
        {[](World& w) { w.setDistance(w.phone, w.watch, 40); }, "the devices are out of each other's reach"},
        {[](World& w) { w.courierOf(w.watch).kill(); }, "the other device has gone"},
        {[](World& w) { w.courierOf(w.phone).kill(); }, "the other device has gone"},
        {[](World& w) { w.ether.kill(); }, "the neighbourhood is out of reach"},
    };
    for (const auto& each : cases) {
        // The trace shows the index of the case, since the functions have no name to print.
        SCOPED_TRACE(&each - cases);
        World w;
        ASSERT_FALSE(w.pair(w.phone, w.addWatch("Old")));
        const auto answers = w.beginPairing(w.phone, w.watch);
        w.world.advance(1s);
        // Drops what the start of the attempt caused, so the lists below hold the consequences of
        // the act alone.
        w.onPhone.take(), w.onWatch.take();
        each.act(w);
        w.world.advance(5min);

        ASSERT_EQ(answers->size(), 2u);
        EXPECT_TRUE(answers->at(0) && answers->at(1));
        // One side is enough, because the other may learn of the end in another way and put it in
        // different words.
        EXPECT_GE(std::ranges::count(*answers, each.reason, &Error::text), 1);
        // The phone also hears that "Old" is active again. The watch had no earlier pairing, so
        // its list ends with the status.
        EXPECT_EQ(w.onPhone.take(), (Events{"failed Watch", "status", "active Old"}));
        EXPECT_EQ(w.onWatch.take(), (Events{"failed Phone", "status"}));
        EXPECT_EQ(w.onWatch.registry->compatibilityState(), 0);
        EXPECT_EQ(w.onPhone.registry->getAllDevicesWithArchivedDevices().size(), 1u);
        // With no pairing left, courierd on the watch has nothing to wait for and must have quit.
        EXPECT_FALSE(w.courierOf(w.watch).running());
    }
}

// The attempt ends while the phone can't write its registry, so the file that comes back later
// still tells of a pairing under way.
TEST_F(Pairings, AnEndThatCouldNotBeStoredIsNotInTheWayOfTheNextPairing) {
    const auto answers = beginPairing(phone, watch);
    world.advance(1s);
    const Path registry = phone.device.libraryFolder() / "Pairing/registry", aside = phone.device.folder / "aside";
    std::filesystem::rename(registry, aside);
    // A folder that isn't empty now lies at the path of the file, so the file can't be replaced.
    std::filesystem::create_directories(registry / "in the way");
    ASSERT_TRUE(world.advanceUntil([&] { return answers->size() == 2; }, 1min));
    EXPECT_TRUE(answers->at(0) && answers->at(1));

    std::filesystem::remove_all(registry);
    // Brings back the state from before the end. The next attempt has to cope with that leftover
    // and succeed.
    std::filesystem::rename(aside, registry);
    EXPECT_EQ(pair(phone, watch), Error());
}

// Goes through the refusals one by one. The phone's observer is never emptied on the way, so its
// empty list at the end covers the whole test.
TEST_F(Pairings, WhatCannotBePairedIsRefusedWithoutANotification) {
    TestDevice& other = addDevice("Other", {.deviceClass = "phone"});
    EXPECT_EQ(pair(phone, other).text, "Other is no watch");
    // At 31 the watch is too far away for pairing, and at 1 it is near again, so the later
    // refusals have other reasons than the distance.
    setDistance(phone, watch, 31);
    EXPECT_EQ(pair(phone, watch).text, "the devices are out of each other's reach");
    setDistance(phone, watch, 1);
    ASSERT_FALSE(pair(other, watch));
    // The successful pairing with "Other" has notified the watch; without this the last check
    // would find those events.
    onWatch.take();
    EXPECT_EQ(pair(other, watch).text, "they are paired already");
    EXPECT_EQ(pair(phone, watch).text, "the watch is paired with Other");
    // Archiving is for the phone's side; the watch is refused although the pairing exists.
    EXPECT_EQ(changePairing(watch, other, &Control::archive).text, "Watch is no phone");

    Error refusal;
    onWatch.program.run([&] {
        // Calls the service straight from an ordinary program, which lacks the entitlement, while
        // the changes above are made through the helper. The pairing ID is a real one, so the
        // refusal can't come from an unknown pairing.
        const auto courier = kondu::Connection::toService(pairing::serviceName, Program::current().mainQueue);
        courier->synchronousRemote<Control>(1min)->remove(pairing::readPairings(watch.device).at(0).pairingID,
                                                          [&](Error error) { refusal = error; });
    });
    world.settle();
    EXPECT_EQ(refusal.code, posix::notPermitted);
    EXPECT_EQ(onPhone.take(), Events{});
    EXPECT_EQ(onWatch.take(), Events{});
}

// The phone keeps several watches but has one active at a time, and each watch learns whether it
// is the one.
TEST_F(Pairings, OneWatchIsActiveAndTheWatchesFollow) {
    TestDevice& second = addWatch("Second");
    ASSERT_FALSE(pair(phone, watch));
    onWatch.take();
    ASSERT_FALSE(pair(phone, second));
    EXPECT_EQ(onPhone.active(), "Second");
    // The first watch stays paired, but it doesn't regard the phone as active while another watch
    // has its place.
    EXPECT_EQ(onWatch.active(), "none");
    onPhone.take();

    EXPECT_FALSE(changePairing(phone, watch, &Control::activate));
    // The compatibility state of the phone is the same before and after the change, so it hears no
    // "status". The watch goes from no active pairing to one and does hear it.
    EXPECT_EQ(onPhone.take(), Events{"active Watch"});
    EXPECT_EQ(onWatch.take(), (Events{"status", "active Phone"}));

    // The active watch is archived, so the phone has to make the remaining one active by itself.
    EXPECT_FALSE(changePairing(phone, watch, &Control::archive));
    EXPECT_EQ(onPhone.take(), (Events{"status", "active Second"}));
    // getPairedDevices() leaves the archived watch out, while getDevicesMatching() below still
    // finds it.
    EXPECT_EQ(onPhone.registry->getPairedDevices().size(), 1u);
    const auto archived = onPhone.registry->getDevicesMatching([](const PairedRegistryDevice& device) {
        return device.valueForProperty(PairedRegistryDevicePropertyIsArchived) == Value(true) &&
               device.valueForProperty(PairedRegistryDevicePropertyMigrationConfirmed) == Value(true);
    });
    ASSERT_EQ(archived.size(), 1u);

    std::optional<Error> migrated;
    std::size_t listed = 0;
    onPhone.program.run([&] {
        PairedRegistryMigrator::sharedMigrator()->beginMigrationWithDevice(*archived[0], [&](const Error& error) {
            migrated = error;
            // Asks for the list from within the completion: the registry must already show the
            // watch as no longer archived when the answer arrives, hence 2 devices and not 1.
            onPhone.registry->getDevicesWithBlock([&](const Registry::Devices& devices) { listed = devices.size(); });
        });
    });
    world.settle();
    EXPECT_EQ(migrated, Error());
    EXPECT_EQ(listed, 2u);
    // Migration brings the watch back into the list without making it active.
    EXPECT_EQ(onPhone.active(), "Second");
}

// The phone unpairs while the watch is cut off. The watch must hear of it later, though everything
// that could remember it, apart from the phone's files, is lost in between.
TEST_F(Pairings, UnpairingWorksWhileApartAndTheFolderStaysUntilTheNextStart) {
    ASSERT_FALSE(pair(phone, watch));
    onPhone.take(), onWatch.take();
    cut(watch);
    EXPECT_FALSE(changePairing(phone, watch, &Control::remove));
    // A killed courierd and an ether without its state leave just the stored registry to tell the
    // watch that the pairing is over.
    courierOf(phone).kill();
    ether.loseState();
    ether.setFailure(posixError(posix::connectionRefused));
    world.advance(5min);
    EXPECT_EQ(onPhone.take(), (Events{"unpaired Watch", "status"}));
    EXPECT_EQ(onPhone.registry->compatibilityState(), 0);
    // The watch can't know yet and goes on as before.
    EXPECT_EQ(onWatch.active(), "Phone");

    ether.setFailure({});  // and it has forgotten the cut
    world.advance(5min);
    EXPECT_EQ(onWatch.take(), (Events{"unpaired Phone", "status"}));
    // Once the watch has been told, neither side has a reason to keep its courierd running.
    EXPECT_FALSE(courierOf(phone).running() || courierOf(watch).running());

    const Path folder = textOf(*onPhone.last, PairedRegistryDevicePropertyLocalPairingDataStorePath);
    // A fresh start of courierd alone must keep the folder, since programs may still be using it;
    // the reboot below ends them, and then it goes.
    courierOf(phone).start();
    EXPECT_TRUE(exists(folder));
    phone.reboot();
    world.settle();
    EXPECT_FALSE(exists(folder));
}

// A distance of 40 is too far for pairing, as the failure cases show, but messages between paired
// devices still get through.
TEST_F(Pairings, AWatchHearsFromAfarThatItWasUnpaired) {
    ASSERT_FALSE(pair(phone, watch));
    setDistance(phone, watch, 40);
    EXPECT_FALSE(changePairing(phone, watch, &Control::remove));
    world.settle();
    EXPECT_EQ(onWatch.active(), "none");
}

// The bytes can't be decoded into a registry, which must count as an error and not as an empty
// list. Otherwise courierd would tell the watch that the pairing no longer exists.
TEST_F(Pairings, ADamagedFileUnpairsNobody) {
    ASSERT_FALSE(pair(phone, watch));
    *replaceFile(phone.device.libraryFolder() / "Pairing/registry", asBytes("rubbish"));
    courierOf(phone).restart();
    world.advance(1min);
    EXPECT_EQ(onWatch.active(), "Phone");
    // The program answers from the registry it read before the damage.
    EXPECT_EQ(onPhone.active(), "Watch");
}

// Holds on to one device object throughout: changed facts of the watch must appear in it without
// fetching it again.
TEST_F(Pairings, PropertiesFollowThePeersFacts) {
    ASSERT_FALSE(pair(phone, watch));
    const auto device = onPhone.registry->getActivePairedDevice();
    EXPECT_EQ(textOf(*device, PairedRegistryDevicePropertyProductType), "Watch30,1");
    EXPECT_EQ(PairedRegistryWrivosVersionForRemoteDevice(*device), 0x50000u);

    // The registration is for the name alone, so the changed versions below add nothing to the
    // list.
    Events names;
    Subscription registration = device->registerForPropertyChanges(
        {PairedRegistryDevicePropertyName},
        [&](PairedRegistryDevice&, std::string_view, const Value& name) { names.push_back(*name.as<std::string>()); });
    watch.setFact(facts::deviceName, "Wrist");
    // Each part of the version takes one byte below the first: 3, 255 and 2 give 0x3FF02. Missing
    // parts count as 0, so "4" gives 0x40000, and a text without a number gives 0.
    const std::pair<const char*, std::uint32_t> versions[] = {{"3.255.2", 0x3FF02}, {"4", 0x40000}, {"new", 0}};
    for (const auto& [text, packed] : versions) {
        watch.setFact(facts::systemVersion, text);
        EXPECT_EQ(PairedRegistryWrivosVersionForRemoteDevice(*device), packed);
    }
    // After this the property still changes, as the last line shows, but the handler isn't called
    // for "Arm".
    registration.cancel();
    watch.setFact(facts::deviceName, "Arm");
    EXPECT_EQ(names, Events{"Wrist"});
    EXPECT_EQ(onPhone.active(), "Arm");
}

// A courierd dies between the phone's word that they are paired and the watch's answer. Whatever
// each side has stored by then, both must arrive at the same result.
TEST(PairingCommit, ADeathAmongTheLastMessagesLeavesBothPairedOrNeither) {
    const struct {
        bool watchHasCommitted, phoneDies;
        // Before its commitment the watch reports "failed". After it, the watch already counts as
        // paired, so a pairing that the phone gives up ends with "unpaired".
        std::string end;  // of the watch
    } cases[] = {
        {false, false, "failed Phone"},
        {true, false, "active Phone"},
        {true, true, "unpaired Phone"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.end);
        PairingWorld w;
        w.beginPairing(w.phone, w.watch, 1s);
        w.world.settle();
        TestProgram &phone = w.courierOf(w.phone), &watch = w.courierOf(w.watch);
        const auto phoneQueue = phone.program().mainQueue, watchQueue = watch.program().mainQueue;
        // Holds the phone's message back at the watch: in the next 2 s the configure time of 1 s
        // runs out and the phone sends it.
        watchQueue->suspend();
        w.world.advance(2s);
        // Now the phone is held too, so an answer from the watch waits unread.
        phoneQueue->suspend();
        // Halted before its queue goes on, courierd on the watch never acts on the message. In the
        // other cases it commits and answers.
        if (!each.watchHasCommitted) watch.program().halt();
        watchQueue->resume();
        w.world.settle();
        (each.phoneDies ? phone : watch).program().halt();
        phoneQueue->resume();
        (each.phoneDies ? phone : watch).kill();
        w.world.advance(5min);

        // Just the middle case ends paired: the watch has committed, and the phone survives to
        // learn of it.
        const bool paired = each.end == "active Phone";
        // The number of status changes differs between the cases, and the last other event is what
        // counts.
        std::erase(w.onWatch.events, "status");
        EXPECT_EQ(w.onWatch.events.back(), each.end);
        EXPECT_EQ(w.onPhone.active(), paired ? "Watch" : "none");
        EXPECT_EQ(w.arePaired(w.phone, w.watch), paired);
        EXPECT_EQ(phone.running(), paired);
    }
}

}  // namespace
