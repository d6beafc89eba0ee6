/*
 * Runs simulated devices through unlock links and the pipe between paired devices, and checks
 * order, limits, encryption and time-outs by what both ends record. LinkWorld subscribes a log to
 * the notifications of each daemon it adds; start, stop and send act through that daemon's agent,
 * and completions made by note() put their error codes into the sender's log. take() and
 * takeResults() empty what they return, so later expectations cover only what came since. Tests
 * that need an odd peer bypass the agent and use the link layer, the connection table or the pipe
 * directly.
 */
#include <gtest/gtest.h>

#include "Daemon/nearby/LinkNotifications.h"
#include "Daemon/nearby/SFBLEPipe.h"
#include "platform/bluetooth/LinkMessages.h"
#include "platform/ether/Client.h"
#include "tests/nearby/NearbyWorld.h"
#include "vuvidir/SFBLEClient.h"

namespace {

using Events = std::vector<std::string>;

// What one conveyd was told.
struct Heard : SFNearbyDelegate {
    void nearbyDidDisconnectFromPeer(const Uuid& peer, const Error&) override { disconnectedPeers.push_back(peer); }
    // The completion holds a bare pointer to this log, so the log must live for as long as a send
    // can still end. Codes stand in the order of completion, 0 meaning success.
    SDNearbyAgent::SendCompletion note() {
        return [this](const Error& error) { results.push_back(error.code); };
    }
    Events take() { return std::exchange(events, {}); }
    std::vector<std::int64_t> takeResults() { return std::exchange(results, {}); }

    Events events;
    std::vector<Bytes> frames;
    std::vector<std::int64_t> results;
    std::vector<Uuid> disconnectedPeers;
    std::function<void(const SFBLEDevice&)> onFrame;
    Dictionary lastConnection;
};

struct Ears {
    std::map<std::string, Heard> heard;  // outlives the world
};

// Ears is the first base, so its map is built before the world and destroyed after it, and
// handlers may still write while the daemons go down. References into a std::map stay valid when
// more devices are added, which the handlers and atPhone rely on.
struct LinkWorld : Ears, NearbyWorld {
    using NearbyWorld::NearbyWorld;

    TestDevice& add(const std::string& name, const Profile& profile = {}) {
        TestDevice& device = addConveyd(name, profile);
        Heard& log = heard[name];
        const auto observe = [&](std::string_view notification, NotificationCenter::Handler handler) {
            TestProgram& daemon = conveydOf(device);
            daemon.keep(daemon.run([&] { return NotificationCenter::current()->observe(notification, handler); }));
        };
        observe(SFBluetoothNotificationNameConnected, [&log](const Notification& note) {
            log.events.push_back("connected");
            log.lastConnection = note.userInfo;
        });
        observe(SFBluetoothNotificationNameDisconnected, [&log](auto&) { log.events.push_back("disconnected"); });
        observe(SDNearbyAgentNotificationUnlockBLEDataReceived, [&log](const Notification& note) {
            const SFBLEDevice sender = *bleDeviceIn(note, SDNearbyAgentNotificationInfoKeyBLEDevice);
            log.frames.push_back(note.userInfo.get(SDNearbyAgentNotificationInfoKeyBLEData, Bytes()));
            // Runs before the frame's own event is added. A disconnect notified from inside the
            // handler would therefore stand ahead of the frame, and the expected order of events
            // would not match.
            if (log.onFrame) log.onFrame(sender);
            log.events.push_back(sender.encrypted ? "encrypted frame" : "frame");
        });
        return device;
    }
    static SFBLEDevice named(const TestDevice& device) { return {.identifier = bluetoothIDOf(device)}; }

    void start(TestDevice& from, TestDevice& to, bool encrypted = false) {
        withAgent(from, [&](auto& agent) { agent.startUnlockBLEConnectionWithDevice(named(to), encrypted); });
    }
    void stop(TestDevice& from, TestDevice& to) {
        withAgent(from, [&](auto& agent) { agent.stopUnlockBLEConnectionWithDevice(named(to)); });
    }
    void send(TestDevice& from, TestDevice& to, const Bytes& data) {
        withAgent(from, [&](auto& agent) { agent.sendUnlockData(data, named(to), heard[from.name].note()); });
    }
    bool hasConnections(const TestDevice& device, int count) {
        // The line break is part of the search: without it, a search for 1 connection would also
        // match "Connections: 16".
        return stateOf(device).find("Connections: " + std::to_string(count) + "\n") != std::string::npos;
    }

    TestDevice &phone = add("Phone", {.account = kim}), &desk = add("Desk", {.account = kim});
    Heard &atPhone = heard["Phone"], &atDesk = heard["Desk"];
};

struct UnlockLink : testing::Test, LinkWorld {};
using Results = std::vector<std::int64_t>;

TEST_F(UnlockLink, FramesArriveWholeAndInOrderBeforeTheLastClientClosesTheLink) {
    // The delegate is what fills disconnectedPeers; the notifications alone leave it empty.
    withAgent(desk, [&](auto&) { SFBLEClient::sharedClient()->addNearbyDelegate(atDesk); });
    send(phone, desk, {1});
    EXPECT_EQ(atPhone.takeResults(), Results{-6745});

    start(phone, desk);
    // A second start must neither open a second link nor need a second stop: the single stop below
    // closes the link, and "connected" is heard once.
    start(phone, desk);
    std::vector<Bytes> frames;
    // 130'048 is 256 times 508 and the largest size taken. One byte more is refused with -6764,
    // and the frames sent after it still go out.
    for (const std::size_t size : {0, 1, 508, 509, 100'000, 130'048}) frames.push_back(phone.device.random.bytes(size));
    withAgent(phone, [&](SDNearbyAgent& agent) {
        agent.sendUnlockData(Bytes(130'049), named(desk), atPhone.note());
        for (const Bytes& frame : frames) agent.sendUnlockData(frame, named(desk), atPhone.note());
        // Stopping in the same run as the sends must still let the queued frames out first. The
        // desk counts "connected", six frames and "disconnected", hence eight events.
        agent.stopUnlockBLEConnectionWithDevice(named(desk));
    });
    EXPECT_EQ(atPhone.results, (Results{-6764, 0, 0, 0, 0, 0, 0}));
    EXPECT_TRUE(atDesk.frames == frames);
    EXPECT_EQ(atPhone.events, (Events{"connected", "disconnected"}));
    EXPECT_EQ(atDesk.events.size(), 8u);
    EXPECT_EQ(atDesk.events.back(), "disconnected");
    EXPECT_EQ(atDesk.disconnectedPeers, std::vector{bluetoothIDOf(phone)});
    EXPECT_TRUE(hasConnections(phone, 0) && hasConnections(desk, 0));
}

TEST_F(UnlockLink, AFrameWaitsForItsLinkUntilTheConnectionIsStopped) {
    setDistance(phone, desk, 40);
    start(phone, desk);
    send(phone, desk, {1});
    // The devices are out of reach, so the frame is still waiting; the stop has to end it with an
    // error, not leave it without a result.
    stop(phone, desk);
    EXPECT_EQ(atPhone.takeResults(), Results{-6745});

    const Date asked = world.engine.wallTime();
    start(phone, desk);
    // Ten frames make 1,000,000 of the 1,048,576 bytes that may wait. The eleventh would make
    // 1,100,000 and fails at once, while the ten stay queued.
    for (int count = 0; count < 11; ++count) send(phone, desk, Bytes(100'000));
    EXPECT_EQ(atPhone.takeResults(), Results{-6745});  // the one beyond 1 MiB
    world.advance(60s);
    setDistance(phone, desk, 1);
    EXPECT_EQ(atPhone.results, Results(10, 0));
    EXPECT_EQ(atPhone.events, Events{"connected"});
    // The time runs from the start call, so it includes the 60 s out of reach. The start itself is
    // given in seconds since the reference date, not since 1970.
    EXPECT_NEAR(atPhone.lastConnection.get(SFBluetoothNotificationKeyConnectTime, 0.0), 60, 0.01);
    EXPECT_NEAR(atPhone.lastConnection.get(SFBluetoothNotificationKeyConnectStart, 0.0),
                asked.since1970 - Date::referenceSince1970, 0.01);
}

TEST_F(UnlockLink, AHandlerAnswersWithoutAStartAndMayStopTheConnectionThatIsDelivering) {
    atDesk.onFrame = [&](const SFBLEDevice& sender) {
        // The desk has not called start; the link the phone opened carries the answer. The
        // completion must not run before this call returns.
        SDNearbyAgent::sharedNearbyAgent()->sendUnlockDataDirect({2}, sender, atDesk.note());
        EXPECT_TRUE(atDesk.results.empty());
    };
    // The stop comes from inside the delivery of the answer. The desk's send must nevertheless end
    // with 0, and the phone's frame event must still precede "disconnected".
    atPhone.onFrame = [](auto& sender) {
        SDNearbyAgent::sharedNearbyAgent()->stopUnlockBLEConnectionWithDevice(sender);
    };
    start(phone, desk, true);
    send(phone, desk, {1});
    for (Heard* side : {&atPhone, &atDesk}) {
        EXPECT_EQ(side->events, (Events{"connected", "encrypted frame", "disconnected"}));
        EXPECT_EQ(side->results, Results{0});
    }
}

TEST_F(UnlockLink, NoFrameLeavesPlainOnceEncryptionIsAsked) {
    TestDevice& stranger = add("Stranger");
    for (TestDevice* peer : {&desk, &stranger}) {
        start(phone, *peer);
        send(phone, *peer, {1});
        withAgent(phone, [&](SDNearbyAgent& agent) {
            // Both calls share one run, so frame 2 is handed over before encryption can have been
            // settled. It must wait for that and not slip out plain.
            agent.startUnlockBLEConnectionWithDevice(named(*peer), true);
            agent.sendUnlockData({2}, named(*peer), atPhone.note());
        });
    }
    send(phone, stranger, {3});
    stop(phone, stranger);
    start(phone, stranger, true);
    send(phone, stranger, {4});
    // In order: frames 1 and 2 to the desk, frame 1 to the stranger, then the stranger's 2, 3 and
    // 4. Even a fresh start with encryption gets nothing through to a peer without the shared
    // account.
    EXPECT_EQ(atPhone.results, (Results{0, 0, 0, -6745, -6745, -6745}));
    // The open link becomes encrypted in place, so there is no second "connected".
    EXPECT_EQ(atDesk.events, (Events{"connected", "frame", "encrypted frame"}));
    EXPECT_EQ(heard["Stranger"].events, (Events{"connected", "frame", "disconnected"}));
}

TEST(CrossingCalls, OneLinkRemainsAndServesWhoeverStaysLonger) {
    for (std::uint64_t seed = 1; seed <= 6; ++seed) {
        SCOPED_TRACE(seed);
        LinkWorld both(seed);
        // With the two cut off from each other, both calls are under way before either side can
        // learn of the other's.
        both.cut(both.phone, both.desk);
        both.start(both.phone, both.desk);
        both.start(both.desk, both.phone, true);
        both.send(both.phone, both.desk, {1});
        both.send(both.desk, both.phone, {2});
        both.joinAll();
        for (Heard* side : {&both.atPhone, &both.atDesk}) {
            // One "connected" and one frame. A second link, or an audible end of the surplus one,
            // would add events.
            EXPECT_EQ(side->take().size(), 2u);
            EXPECT_EQ(side->frames.size(), 1u);
            EXPECT_EQ(side->takeResults(), Results{0});
        }
        // The phone's stop must not take the link from the desk, whose own start still holds it;
        // frame 3 proves that it is still there.
        both.stop(both.phone, both.desk);
        both.send(both.desk, both.phone, {3});
        EXPECT_EQ(both.atPhone.events.back(), "encrypted frame");
        both.stop(both.desk, both.phone);
        EXPECT_TRUE(both.hasConnections(both.phone, 0) && both.hasConnections(both.desk, 0));
    }
}

TEST_F(UnlockLink, BadFragmentsEndTheLinkAndDeliverNothing) {
    struct Case {
        const char* name;
        std::vector<Bytes> packets;
        Duration endsAfter;
    };
    // The bytes are type, number, index and highest index. The last is not a count: {7, 0, 0, 2}
    // and {7, 0, 1, 2} still lack index 2, so that frame never ends and the link falls to the 10 s
    // limit.
    const Case cases[] = {
        {"cut short", {{7, 0, 0}}, 0s},
        {"begins in the middle", {{7, 0, 1, 1}}, 0s},
        {"skips an index", {{7, 0, 0, 2}, {7, 0, 2, 2}}, 0s},
        {"changes its count", {{7, 0, 0, 2}, {7, 0, 1, 1}}, 0s},
        {"changes its number", {{7, 0, 0, 1}, {7, 1, 1, 1}}, 0s},
        {"changes its type", {{8, 0, 0, 1}, {7, 0, 1, 1}}, 0s},
        {"never ends", {{7, 0, 0, 2}, {7, 0, 1, 2}}, 10s},
    };
    TestProgram& stranger = addDevice("Stranger").client();
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        // The link is kept alive on this side, so that the "disconnected" below comes from the
        // desk's refusal and not from the stranger letting go.
        stranger.keep(stranger.run([&] {
            auto link = bluetooth::Link::connect(stranger.program().mainQueue, bluetoothIDOf(desk), nearby::framePort,
                                                 bluetooth::Encryption::no, {});
            for (const Bytes& packet : c.packets) link->send(packet);
            return link;
        }));
        world.settle();
        EXPECT_EQ(atDesk.events.size(), c.endsAfter == 0s ? 2u : 1u);
        world.advance(c.endsAfter);
        EXPECT_EQ(atDesk.take(), (Events{"connected", "disconnected"}));
    }
}

TEST_F(UnlockLink, StrangersGetSixteenConnections) {
    // These identifiers belong to no device here, yet each attempt takes up a place; the
    // seventeenth gets none.
    for (std::uint8_t number = 1; number <= 17; ++number)
        withAgent(phone,
                  [&](auto& agent) { agent.startUnlockBLEConnectionWithDevice({.identifier = {{number}}}, false); });
    EXPECT_TRUE(hasConnections(phone, 16));
    // The desk has the phone's account, so the limit for strangers does not apply to it and it
    // still gets in.
    start(desk, phone);
    send(desk, phone, {1});
    EXPECT_EQ(atDesk.results, Results{0});
}

TEST_F(UnlockLink, EvenKnownPeersGetOnlyThirtyTwoConnections) {
    TestDevice& hub = addDevice("Hub");
    TestProgram& program = hub.client();
    // With isKnown true for everybody, the stranger limit is out of play and the thirty-third
    // client meets the overall one, -6728.
    nearby::Connections& table = *program.keep(program.run([&] {
        return std::make_unique<nearby::Connections>(
            Program::current().mainQueue,
            nearby::Connections::Options{.ownIdentifier = bluetoothIDOf(hub), .isKnown = [](auto&) { return true; }});
    }));
    program.run([&] {
        for (std::uint8_t number = 1; number <= 33; ++number)
            EXPECT_EQ(table.addClient({{number}}, 0, nearby::Secrecy::plain).error().code, number <= 32 ? 0 : -6728);
    });
    start(phone, hub);
    EXPECT_TRUE(atPhone.events.empty() && hasConnections(phone, 0));

    program.run([&] { table.removeClient({{1}}, 0); });
    world.settle();
    start(phone, hub);
    EXPECT_EQ(atPhone.events, Events{"connected"});
}

TEST_F(UnlockLink, APeerThatConfirmsNoFrameForTenSecondsLosesItsLink) {
    namespace link = ether::link;
    TestDevice& sluggard = addDevice("Sluggard");
    TestProgram& program = sluggard.client();
    // Shared with the receive handler, which fills it in when the link opens.
    const auto number = std::make_shared<link::Number>();
    const auto received = [number](const ether::Frame& frame) {
        if (const auto opened = frame.as<link::Opened>()) *number = opened->link;
    };
    ether::Client& line = *program.keep(program.run([&] {
        return std::make_unique<ether::Client>(ether::ServiceID::link, Program::current().mainQueue,
                                               ether::Client::Handlers{.received = received});
    }));
    const auto say = [&](const auto& message) {
        world.settle();
        program.run([&] { line.send(message); });
        world.settle();
    };
    say(link::Listen{std::string(nearby::framePort)});
    start(phone, sluggard);
    // *number is read before say lets the world settle, so the start above must already have
    // opened the link.
    say(link::Packet{*number, Bytes(4)});
    for (int count = 0; count < 3; ++count) send(phone, sluggard, {1});

    // Confirming the first frame at 9 s starts the ten seconds afresh. At 18 s nothing more has
    // failed; at 19 s the other two frames end with -6745 and the link goes.
    world.advance(9s);
    say(link::Taken{*number, 1});
    world.advance(9s);
    EXPECT_EQ(atPhone.results, Results{0});
    world.advance(1s);
    EXPECT_EQ(atPhone.results, (Results{0, -6745, -6745}));
    EXPECT_EQ(atPhone.events, (Events{"connected", "disconnected"}));
    EXPECT_TRUE(hasConnections(phone, 0));
}

struct Pipe : UnlockLink {
    void listen(TestDevice& device) {
        withAgent(device, [&, name = device.name](SDNearbyAgent& agent) {
            agent.sharedNearbyPipe()->addFrameHandlerForType(3, [this, name](std::uint8_t, const Bytes& payload) {
                EXPECT_EQ(Queue::current()->label, "com.velmar.sharing.BTPipe");
                heard[name].frames.push_back(payload);
            });
        });
    }
    void pipe(TestDevice& device, std::uint8_t byte) {
        withAgent(device,
                  [&](auto& agent) { agent.sharedNearbyPipe()->sendFrameType(3, {byte}, heard[device.name].note()); });
    }

    // Neither watch has an account, so pairing is what ties them to the phone.
    TestDevice &watch = add("Watch", {.deviceClass = "watch"}), &second = add("Second", {.deviceClass = "watch"});
};

TEST_F(Pipe, FollowsTheActivePairingAndKeepsItsHandlers) {
    for (TestDevice* device : {&phone, &watch, &second, &desk}) listen(*device);
    pipe(phone, 1);
    ASSERT_FALSE(pair(phone, watch));
    pipe(phone, 2);
    pipe(watch, 3);
    EXPECT_EQ(atPhone.takeResults(), (Results{-6745, 0}));

    setDistance(phone, watch, 40);
    pipe(phone, 4);
    // After the second wait frame 4 has been waiting 12 s and has failed. Frame 5 has waited 6 s
    // and still arrives once the watch is back in reach.
    world.advance(6s);
    pipe(phone, 5);
    world.advance(6s);
    EXPECT_EQ(atPhone.takeResults(), Results{-6745});
    setDistance(phone, watch, 1);
    EXPECT_EQ(atPhone.takeResults(), Results{0});

    ASSERT_FALSE(pair(phone, second));
    pipe(phone, 6);
    pipe(watch, 7);
    pipe(second, 8);
    EXPECT_EQ(heard["Watch"].frames, (std::vector<Bytes>{{2}, {5}}));
    EXPECT_EQ(heard["Watch"].results, (Results{0, -6745}));
    EXPECT_EQ(heard["Second"].frames, std::vector<Bytes>{{6}});
    EXPECT_EQ(atPhone.frames, (std::vector<Bytes>{{3}, {8}}));
    // The pipe's links and frames raise none of the unlock notifications.
    EXPECT_TRUE(atPhone.events.empty());
}

TEST_F(Pipe, LetsNobodyInButTheActivePairedDevice) {
    listen(phone);
    ASSERT_FALSE(pair(phone, watch));
    TestProgram& pretender = conveydOf(desk);  // an own device, so its links are encrypted
    pretender.keep(pretender.run([&] {
        const auto callsPhone = [peer = bluetoothIDOf(phone)] { return peer; };
        const auto pipe = SFBLEPipe::start(Program::current(), bluetoothIDOf(desk), callsPhone);
        pipe->sendFrameType(3, {1}, atDesk.note());
        return pipe;
    }));
    // The desk's pipe believes the phone to be its peer, but the phone is paired with the watch,
    // so the frame has to run into the time limit.
    world.advance(SFBLEPipe::linkLimit);
    EXPECT_EQ(atDesk.results, Results{-6745});
    EXPECT_TRUE(atPhone.frames.empty());
}

}  // namespace
