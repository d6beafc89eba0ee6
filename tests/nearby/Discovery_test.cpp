/*
 * Tests discovery as an app sees it, through SFDeviceDiscovery, SFBLEScanner and SFClient.
 * discover starts a discovery in a program, and its handlers write a line into events for each
 * call. after lets time pass and hands those lines over, so an expectation covers just what came
 * since the one before. In between, the tests move or silence devices, or change what these say
 * and how the phone is set.
 */
#include <gmock/gmock.h>

#include "Daemon/nearby/OwnAdvertisements.h"
#include "Daemon/status/Hashing.h"
#include "platform/contacts/ContactStore.h"
#include "platform/crypto/Digest.h"
#include "platform/ether/ProgramLine.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "tests/nearby/NearbyWorld.h"
#include "vuvidir/SFBLEScanner.h"
#include "vuvidir/SFClient.h"
#include "vuvidir/SFDeviceDiscovery.h"

namespace {

using bluetooth::Kind;
using Events = std::vector<std::string>;
using SetUpScan = std::function<void(SFDeviceDiscovery&)>;

struct Recorded {
    Events events;
    // The device of the latest found, lost or changed event. It stays when the events are taken.
    SFDevice last;
    // Runs inside the found handler, after the event is noted; empty for none.
    Task onFound;
};

// Recorded must come before NearbyWorld: bases are destroyed in reverse, so the events outlive the
// world whose programs hold handlers that write to them.
struct Discovery : testing::Test, Recorded, NearbyWorld {
    SFDeviceDiscovery& discover(std::uint32_t flags, const SetUpScan& setUp = {}) {
        return discover(app, flags, setUp);
    }
    SFDeviceDiscovery& discover(TestProgram& program, std::uint32_t flags, const SetUpScan& setUp = {}) {
        // The program keeps the discovery, so the reference holds until that program ends, even
        // after an invalidation.
        auto& discovery = *program.keep(program.run([] { return std::make_unique<SFDeviceDiscovery>(); }));
        program.run([&] {
            discovery.discoveryFlags = flags;
            discovery.deviceFoundHandler = [this](SFDevice device) {
                note("found", device);
                if (onFound) onFound();
            };
            discovery.deviceLostHandler = [this](SFDevice device) { note("lost", device); };
            discovery.deviceChangedHandler = [this](SFDevice device, std::uint32_t changes) {
                note(formatText("changed %d", changes), device);
            };
            discovery.timeoutHandler = [this] { events.push_back("time-out"); };
            discovery.invalidationHandler = [this] { events.push_back("invalidated"); };
            // Runs after the handlers are set and before activation, so a test can replace
            // anything above.
            if (setUp) setUp(discovery);
            discovery.activateWithCompletion(
                [this](Error error) { events.push_back(formatText("active %d", error.code)); });
            // No handler may run inside the activating call itself. This also means that a test
            // must have taken all earlier events before it calls discover.
            EXPECT_EQ(events, Events());
        });
        world.settle();
        return discovery;
    }
    void note(const std::string& event, const SFDevice& device) {
        events.push_back(event + " " + device.name);
        last = device;
    }
    // Settles first, so that work already due is done before time moves. Without a time, only what
    // is due now shows.
    Events after(Duration time = {}) {
        world.settle();
        world.advance(time);
        return std::exchange(events, {});
    }

    TestDevice& phone = addConveyd("Phone", {.account = kim});
    TestProgram& app = appOn(phone);
};

TEST_F(Discovery, TheFlagsChooseWhoIsFound) {
    addConveyd("Desk", {.account = kim});
    addConveyd("Stranger", {.account = "sam@example.com"});
    addThing("Buds", Kind::accessory).say({{"name", "Buds"}});
    addThing("Speaker", Kind::action).say({{"name", "Speaker"}, {"action", 11}});
    addThing("Guest", Kind::action).say({{"name", "Guest"}, {"action", 8}});
    addThing("Fill", Kind::action).say({{"name", "Fill"}, {"action", 19}});
    addThing("Keys", Kind::action).say({{"name", "Keys"}, {"keyboard", true}});
    // Bits add up: 0x43 is 0x40, 2 and 1, and finds Keys, Buds and Desk. Both 0x80 and 0x2000 find
    // the speaker, yet 0x1FF80, which holds both, reports it once. Fill answers to 0x10 but not to
    // 0x80. No flag here finds the stranger.
    const struct {
        std::uint32_t flags;
        Events found;
    } cases[] = {
        {0, {}},
        {1, {"Desk"}},
        {2, {"Buds"}},
        {0x10, {"Guest", "Fill"}},
        {0x40, {"Keys"}},
        {0x80, {"Speaker", "Guest"}},
        {0x1FF80, {"Speaker", "Guest"}},
        {0x2010, {"Speaker", "Guest", "Fill"}},
        {0x43, {"Desk", "Buds", "Keys"}},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.flags);
        SFDeviceDiscovery& discovery = discover(each.flags);
        Events wanted{"active 0"};
        for (const std::string& name : each.found) wanted.push_back("found " + name);
        // Activation has to be reported before the first find. The finds may then come in any
        // order.
        ASSERT_EQ(events.at(0), "active 0");
        EXPECT_THAT(after(3s), testing::UnorderedElementsAreArray(wanted));
        // Ends this case's discovery, or its events would mix with those of the next.
        app.run([&] { discovery.invalidate(); });
        EXPECT_EQ(after(), Events{"invalidated"});
        EXPECT_EQ(ether.scannerCount(), 0u);
    }
}

TEST_F(Discovery, FoundAndLostAlternateForEachCause) {
    TestThing buds = addThing("Buds", Kind::accessory);
    buds.say({{"name", "Buds"}});
    SFDeviceDiscovery& discovery = discover(2, [](auto& scan) { scan.setRssiThreshold(-60), scan.timeout = 4s; });
    // The time-out is due at 4 s, so it is missing after 3900 ms and there 100 ms later. It does
    // not end the scan, as the steps below rely on it.
    EXPECT_EQ(after(3900ms), (Events{"active 0", "found Buds"}));
    EXPECT_EQ(after(100ms), Events{"time-out"});

    // Calls a setter of the running discovery in the program that owns it.
    const auto set = [&](auto setter, auto value) { app.run([&] { (discovery.*setter)(value); }); };
    using Filter = std::set<Uuid>;
    const Events nothing, found{"found Buds"}, lost{"lost Buds"};
    // Each row starts from the state that the row above left. A weak signal costs the device only
    // after 10 s, here 9500 ms and 500 ms. An empty filter lets nobody through, while nullopt lets
    // everybody. With the screen off the default rate goes on, but rate 1 stops finding until it
    // is overridden. A restarted conveyd reports the loss and finds the device anew; a restarted
    // ether goes unnoticed.
    const struct {
        const char* name;
        Task act;
        Duration wait;
        Events events;
    } steps[] = {
        {"too weak, not yet for long", [&] { setDistance(phone, buds.device, 5); }, 9500ms, nothing},
        {"for 10 s", [] {}, 500ms, lost},
        {"a lower threshold", [&] { set(&SFScanClient::setRssiThreshold, -70); }, 300ms, found},
        {"Bluetooth off", [&] { phone.setFact(facts::bluetooth, false); }, {}, lost},
        {"and on", [&] { phone.setFact(facts::bluetooth, true); }, {}, found},
        {"another in the filter", [&] { set(&SFScanClient::setDeviceFilter, Filter{Uuid{{1}}}); }, {}, lost},
        {"itself", [&] { set(&SFScanClient::setDeviceFilter, Filter{buds.identifier}); }, {}, found},
        {"nobody", [&] { set(&SFScanClient::setDeviceFilter, Filter()); }, {}, lost},
        {"everybody", [&] { set(&SFScanClient::setDeviceFilter, std::nullopt); }, {}, found},
        {"the screen off", [&] { phone.setFact(facts::screenOn, false); }, 20s, nothing},
        {"rate 1 rests", [&] { set(&SFScanClient::setScanRate, 1); }, 10s, lost},
        {"unless overridden", [&] { set(&SFScanClient::setOverrideScreenOff, true); }, {}, found},
        {"a new conveyd", [&] { conveydOf(phone).restart(); }, 1s, {"lost Buds", "found Buds"}},
        {"a new neighbourhood", [&] { ether.kill(); }, 20s, nothing},
        {"silence", [&] { buds.fallSilent(); }, 10s, lost},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(step.name);
        step.act();
        EXPECT_EQ(after(step.wait), step.events);
    }
    // With nothing on the air the scan must cost no wake-ups at all, not even from a timer left by
    // the lost device. The next check shows that the count does rise when there is something to
    // hear.
    EXPECT_EQ(wakeUpsWithin(1h), 0);
    buds.say({});
    EXPECT_GT(wakeUpsWithin(1s), 0);
    EXPECT_EQ(ether.scannerCount(), 1u);
    // The app dies without invalidating, and its scanner has to go all the same.
    app.kill();
    EXPECT_EQ(ether.scannerCount(), 0u);
}

TEST_F(Discovery, ADeviceThatLeavesTheAccountIsLost) {
    TestDevice& desk = addConveyd("Desk", {.account = kim});
    discover(1);
    EXPECT_EQ(after(2s), (Events{"active 0", "found Desk"}));
    // The desk stays in its place and only its account changes. That alone must lose it, and
    // signing in again must bring it back.
    desk.setFact(facts::accountName, "sam@example.com");
    EXPECT_EQ(after(20s), Events{"lost Desk"});
    desk.setFact(facts::accountName, kim);
    EXPECT_EQ(after(2s), Events{"found Desk"});
}

TEST_F(Discovery, ChangesComeForTheAskedBitsAndShowTheEndOfANeed) {
    TestThing speaker = addThing("Speaker", Kind::action);
    speaker.say({{"name", "S"}, {"action", 11}, {"setup", true}});
    // 0x1B is 0x10, 8, 2 and 1. Bit 4, the change of signal, is left out, since it would add an
    // event for mere repeats.
    discover(0x80, [](auto& scan) { scan.changeFlags = 0x1B; });
    EXPECT_EQ(after(2s), (Events{"active 0", "found S"}));
    const SFDevice first = last;
    EXPECT_TRUE(first.needsSetup && !first.bleDevice.triggered && !first.paired);
    EXPECT_EQ(first.systemPairState, 10u);

    setDistance(phone, speaker.device, 0.3);
    EXPECT_EQ(after(600ms), Events());  // the mean is not there yet
    // 18 is 0x10 and 2: both flags checked below turn in the same event.
    EXPECT_EQ(after(300ms), Events{"changed 18 S"});
    EXPECT_TRUE(last.bleDevice.triggered && last.bleDevice.insideBubble);
    EXPECT_EQ(last.bleDevice.rssiEstimate, -45);
    // A change must keep the time of the find, or the device would look newly found.
    EXPECT_EQ(last.bleDevice.foundTicks, first.bleDevice.foundTicks);

    // The weaker signal does not end the trigger at once: it survives -49 and is gone when the
    // mean has reached -51.
    setDistance(phone, speaker.device, 0.5);  // -49
    EXPECT_EQ(after(3s), Events());
    setDistance(phone, speaker.device, 1);
    EXPECT_EQ(after(300ms), Events{"changed 18 S"});
    EXPECT_FALSE(last.bleDevice.triggered);
    EXPECT_EQ(std::pair(last.bleDevice.smoothedRSSI, last.bleDevice.rssiFloor), std::pair(-51, -55));

    speaker.say({{"name", "S"}, {"action", 11}, {"setup", true}, {"cc", 3}});
    EXPECT_EQ(after(), Events{"changed 1 S"});
    phone.run([&] { *bluetooth::PairedThings().add({speaker.identifier, "Kitchen"}); });
    // Pairing shows as bit 8, and the pair state goes from 10 to 20.
    EXPECT_EQ(after(300ms), Events{"changed 8 S"});
    EXPECT_EQ(last.systemPairState, 20u);
    speaker.say({});
    // 9 is 8 and 1. The speaker still advertises but no longer asks for setup, so this is a change
    // and not a loss. It also gives no name now, and the one from the pairing takes its place.
    EXPECT_EQ(after(30s), Events{"changed 9 Kitchen"});
    EXPECT_FALSE(last.needsSetup);
}

TEST_F(Discovery, EveryRepeatIsAChangeOfSignalButSlowRatesGetOneInASecond) {
    addThing("Buds", Kind::accessory, 100ms).say({{"name", "Buds"}});
    SFDeviceDiscovery& discovery = discover(2, [](auto& scan) { scan.changeFlags = 4; });
    after();
    // The thing repeats every 100 ms, which makes 30 repeats in 3 s. The default rate passes on
    // one a second, so 3; rate 3 passes on all 30.
    EXPECT_EQ(after(3s), Events(3, "changed 4 Buds"));
    app.run([&] { discovery.setScanRate(3); });
    EXPECT_EQ(after(3s), Events(30, "changed 4 Buds"));
}

TEST_F(Discovery, AnotherActionOfTheSameDeviceDoesNotEndANeed) {
    TestDevice& box = addConveyd("Box", {.deviceClass = "tv-box"});
    // Kept empty in conveyd and filled below, so that each advertisement lasts until its own
    // subscription is cancelled or the daemon ends.
    Subscription &keyboard = conveydOf(box).keep(Subscription()), &fill = conveydOf(box).keep(Subscription());
    withAgent(box, [&](SDNearbyAgent& agent) {
        keyboard = *agent.advertisements().advertiseAction({{"keyboard", true}});
        fill = *agent.advertisements().advertiseAction({{"action", 19}});
        // One more than the 32 bytes a Wi-Fi network name can have, so the action must be refused.
        EXPECT_FALSE(agent.advertisements().advertiseAction({{"ssid", std::string(33, 'x')}}));
    });
    discover(0x40, [](auto& scan) { scan.changeFlags = 8; });
    // For 5 s both actions are on the air. The one without the keyboard must not pass for the end
    // of the keyboard's need, so no change may show.
    EXPECT_EQ(after(5s), (Events{"active 0", "found Box"}));
    EXPECT_TRUE(last.needsKeyboardOnly);
    EXPECT_EQ(last.deviceClassCode, 6u);
    EXPECT_EQ(last.bleDevice.bluetoothAddress().size(), 6u);

    withAgent(box, [&](SDNearbyAgent&) { keyboard.cancel(); });
    // The other action is still advertised, so the box is not lost. Only the need has ended, which
    // is bit 8.
    EXPECT_EQ(after(), Events{"changed 8 Box"});
    EXPECT_FALSE(last.needsKeyboardOnly);
}

TEST_F(Discovery, AutoFillInPlaceOfAnActionShowsOnlyAsTheEndOfThatNeed) {
    TestThing box = addThing("Box", Kind::action);
    box.say({{"name", "Box"}, {"action", 6}, {"setup", true}});
    discover(0x1FF80, [](auto& scan) { scan.changeFlags = 1; });
    // These flags do not cover action 19, so the new advertisement counts only as the end of
    // action 6. It still says setup, yet needsSetup must be false, and the change comes once in 30
    // s.
    box.say({{"name", "Box"}, {"action", 19}, {"setup", true}});
    EXPECT_EQ(after(30s), (Events{"active 0", "found Box", "changed 1 Box"}));
    EXPECT_EQ(last.deviceActionType, SFDeviceActionNone);
    EXPECT_FALSE(last.needsSetup);
}

TEST_F(Discovery, NothingButTheInvalidationHandlerRunsAfterInvalidate) {
    // Three devices, so that two more finds are on their way when the handler for the first
    // invalidates the scan.
    for (const char* name : {"A", "B", "C"}) addThing(name, Kind::accessory).say({{"name", "Buds"}});
    // Once in an app, which goes through the daemon, and once inside the daemon itself; both have
    // to give the same events.
    for (TestProgram* program : {&app, &conveydOf(phone)}) {
        discover(*program, 2, [&](SFDeviceDiscovery& scan) {
            scan.changeFlags = 4;
            scan.timeout = 1s;
            // Invalidates from within a handler, and twice: the second call must not bring a
            // second "invalidated". The changes and the time-out asked for above must not come
            // either.
            onFound = [&] { scan.invalidate(), scan.invalidate(); };
        });
        EXPECT_EQ(after(20s), (Events{"active 0", "found Buds", "invalidated"}));
        EXPECT_EQ(ether.scannerCount(), 0u);
    }
    discover(phone.client(), 2, [](auto& scan) { scan.timeout = 1s; });
    // A failed activation leaves nothing running: in 20 s neither a find nor the 1 s time-out
    // follows the error.
    EXPECT_EQ(after(20s), Events{"active -6768"});
}

TEST_F(Discovery, AScannerKeepsTheEstimatorThatItsOwnerHasSet) {
    TestThing watch = addThing("Watch", Kind::watchSetup);
    watch.say({{"name", "Watch"}, {"model", "W1,1"}});
    std::vector<SFBLEDevice> sightings;
    auto& scanner = *app.keep(app.run([] { return std::make_unique<SFBLEScanner>(Kind::watchSetup); }));
    const auto estimator = std::make_shared<SFProximityEstimator>(SFProximityInfo{-45});
    app.run([&] {
        scanner.changeFlags = 4;
        scanner.deviceFoundHandler = [&](SFBLEDevice found) {
            // A find starts without an estimator. The handler sets one on its own copy of the
            // device, and the later sightings show that the scanner has kept it.
            EXPECT_FALSE(found.setupProximityEstimator());
            found.setSetupProximityEstimator(estimator);
        };
        scanner.deviceChangedHandler = [&](SFBLEDevice changed, auto) { sightings.push_back(changed); };
        scanner.activateWithCompletion();
    });
    world.advance(2s);
    // At this distance the estimate is -45, just what the estimator asks for.
    setDistance(phone, watch.device, 0.3);
    world.advance(3s);
    // At least two, so that front and back are different sightings: the first from before the
    // trigger, the last from after it.
    ASSERT_GE(sightings.size(), 2u);
    EXPECT_FALSE(sightings.front().triggered);
    EXPECT_TRUE(sightings.back().triggered);
    EXPECT_EQ(sightings.back().setupProximityEstimator(), estimator);

    // After 10 s of silence the device is forgotten. The check for this is the one in the found
    // handler, which runs again for the new find.
    watch.fallSilent();
    world.advance(10s);
    watch.say({});  // found anew, without it
}

TEST_F(Discovery, OfTooManyDevicesTheWeakestGivesWay) {
    TestThing far = addThing("Far", Kind::accessory);
    // Farther away than the crowd, so that it has the weakest signal of all.
    setDistance(phone, far.device, 10);
    far.say({{"name", "Far"}});
    discover(2);
    after();

    // The neighbourhood holds fewer at a time, so each leaves when it has been heard.
    TestProgram& crowd = world.addDevice("crowd").client();
    crowd.run([&] { Program::current().publish<Ether>(ether.entrance()); });
    auto& advertiser = *crowd.keep(std::make_unique<bluetooth::Advertiser>(crowd.program().mainQueue, Kind::accessory));
    // The number is spread over two bytes, so that 256 becomes 1, 0 and no identifier repeats.
    for (std::uint16_t number = 0; number < 260; ++number) {
        const std::string identifier = Uuid{{1, std::uint8_t(number >> 8), std::uint8_t(number)}}.text();
        crowd.run([&] {
            // The same advertiser takes on a new identity in each round, so that it is heard as
            // 260 different things.
            Program::current().publish<ether::ProgramLine>(
                ether::thingLine({.id = identifier, .bluetoothID = identifier}));
            advertiser.stop();
            *advertiser.start({});
        });
        world.settle();
    }
    const Events seen = after(1s);
    // The crowd gives no names, so its events end after the space. 256 devices fit: Far and the
    // first 255 fill the list, the next pushes Far out, and the last four are not reported. With
    // the one loss that makes 257 events.
    EXPECT_EQ(std::ranges::count(seen, "found "), 256);
    EXPECT_EQ(std::ranges::count(seen, "lost Far"), 1);
    EXPECT_EQ(seen.size(), 257u);
}

TEST_F(Discovery, ADeviceIsReportedWithItsContactAndCanBeNamed) {
    const Contact sam{.identifier = "sam", .givenName = "Sam", .emailAddresses = {"sam@example.com"}};
    phone.run([&] { *ContactStore().save(sam); });
    world.advance(1min);
    Bytes hashes = sha256("sam@example.com");
    // Cuts the digest to its first three bytes; the next line then pads with zeros. Resizing to
    // nine at once would leave nine bytes of the digest.
    hashes.resize(3);
    hashes.resize(9);
    TestThing guest = addThing("Guest", Kind::action);
    guest.say({{"name", "Guest"}, {"action", 8}, {"hashes", hashes}});
    discover(0x10);
    EXPECT_EQ(after(2s), (Events{"active 0", "found Guest"}));
    EXPECT_EQ(last.contactIdentifier, "sam");

    auto& client = *app.keep(app.run([] { return std::make_unique<SFClient>(); }));
    app.run([&] {
        const auto named = [&](std::string name, bool isDevice, Error error) {
            events.push_back(formatText("%s %s %d", name, isDevice, error.code));
        };
        // The contact's name comes first. For an unknown contact the name that the device
        // advertises steps in, marked as a device's. With neither there is an error and an empty
        // name.
        client.contacts().displayStringForContactIdentifier("sam", guest.identifier, named);
        client.contacts().displayStringForContactIdentifier("nobody", guest.identifier, named);
        client.contacts().displayStringForContactIdentifier("", Uuid(), named);
        const auto identified = [&](std::string identifier, Error error) {
            events.push_back(formatText("%s %d", identifier, error.code));
        };
        // The hash of a saved address leads to its contact. An address that no contact has gives
        // an empty identifier and the same error as an unknown name.
        client.contacts().contactIdentifierForEmailHash(combinedHashOf({"sam@example.com"}), "", identified);
        client.contacts().contactIdentifierForEmailHash(combinedHashOf({"other@example.com"}), "", identified);
    });
    EXPECT_EQ(after(), (Events{"Sam no 0", "Guest yes 0", " no -6727", "sam 0", " -6727"}));
}

}  // namespace
