/*
 * Runs links between simulated devices and checks what each end hears, in which order and with
 * which code. A Side turns the callbacks of one end into strings such as "ended 54", and take()
 * hands them over and clears them, so a check covers what happened since the last. listen() adds a
 * Side to called for each link that comes in, in order of arrival, while connect() returns the
 * Side that asked. settle() lets the world deliver before a check.
 */
#include "platform/bluetooth/Link.h"

#include <gtest/gtest.h>

#include <list>

#include "platform/bluetooth/LinkMessages.h"
#include "platform/ether/Client.h"
#include "platform/ether/TapMessages.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/RadioFacts.h"
#include "tests/neighbourhood/TestNeighbourhood.h"

namespace bluetooth {
namespace {

using Events = std::vector<std::string>;

// One end, and what it was told.
struct Side {
    Link::Handlers handlers() {
        return {[this] { events.push_back("connected"); }, [this](const Bytes& packet) { packets.push_back(packet); },
                [this] { events.push_back("encrypted"); }, note("ended")};
    }
    Link::Completion note(const std::string& what) {
        return [this, what](const Error& error) {
            events.push_back(error ? what + " " + std::to_string(error.code) : what);
        };
    }
    Events take() { return std::exchange(events, {}); }

    Link* link = nullptr;
    Events events;
    std::vector<Bytes> packets;
};

struct LinkWorld {
    // A list, since handlers keep the address of their Side while more are added.
    std::list<Side> sides;  // outlives the world
    std::vector<Side*> called;
};

// LinkWorld is the first base, so it is destroyed after the neighbourhood, and callbacks during
// teardown still find their Side.
struct Links : LinkWorld, TestNeighbourhood {
    std::unique_ptr<LinkListener>& listen(TestProgram& program) {
        auto& listener = program.keep(std::unique_ptr<LinkListener>());
        program.run([&] {
            listener =
                std::make_unique<LinkListener>(program.program().mainQueue, "port", [&](std::unique_ptr<Link> link) {
                    Side& side = *called.emplace_back(&sides.emplace_back());
                    link->setHandlers(side.handlers());
                    side.link = program.keep(std::move(link)).get();
                });
        });
        world.settle();
        return listener;
    }
    Side& connect(TestProgram& program, Encryption encryption = Encryption::no) {
        Side& side = sides.emplace_back();
        program.run([&] {
            side.link = program
                            .keep(Link::connect(program.program().mainQueue, bluetoothIDOf(desk), "port", encryption,
                                                side.handlers()))
                            .get();
        });
        world.settle();
        return side;
    }

    TestDevice &desk = addDevice("Desk", {.account = "kim@example.com"}),
               &phone = addDevice("Phone", {.account = "kim@example.com"});
    TestProgram &server = desk.client(), &client = phone.client();
};

struct LinkTest : testing::Test, Links {};

// The request is made out of reach and before anyone listens, so all packets queue in the asking
// end until the devices come close.
TEST_F(LinkTest, WaitsForAListenerInReachAndSendsAllInOrderBeforeItCloses) {
    setDistance(desk, phone, 50);
    Side& asker = connect(client);
    std::vector<Bytes> packets;
    std::size_t completed = 0;
    client.run([&] {
        // Sizes run from 0 to packetSizeMax, so the size doubles as the place in line. Counted
        // from 0, completion 5 must belong to the packet of 5 bytes, and by then the listener has
        // at least 6 packets.
        for (std::size_t size = 0; size <= packetSizeMax; ++size)
            asker.link->send(packets.emplace_back(phone.device.random.bytes(size)), [&, size](const Error& error) {
                EXPECT_FALSE(error);
                EXPECT_EQ(completed++, size);
                EXPECT_GT(called.at(0)->packets.size(), size);
            });
        // One byte too many: refused with messageTooLong without waiting for a link, hence "sent
        // 40" while the rest still wait.
        asker.link->send(Bytes(packetSizeMax + 1), asker.note("sent"));
    });
    listen(server);
    // The request is still pending, so a loss of the service must neither finish the end nor drop
    // its queued packets.
    ether.kill();
    world.advance(1s);
    EXPECT_EQ(asker.take(), Events{"sent 40"});

    // close() comes first, so the send after it is refused with 57, while the packets queued
    // before the link was up still arrive.
    sides.front().link->setHandlers(
        {.connected = [&] { asker.link->close(), asker.link->send({1}, asker.note("sent")); },
         .ended = asker.note("ended")});
    setDistance(desk, phone, 5);
    ASSERT_EQ(called.size(), 1u);
    EXPECT_EQ(called[0]->link->peer(), bluetoothIDOf(phone));
    EXPECT_EQ(called[0]->packets, packets);
    EXPECT_EQ(completed, packets.size());
    EXPECT_EQ(asker.take(), (Events{"sent 57", "ended"}));
    EXPECT_EQ(called[0]->take(), Events{"ended"});
}

// Breaks a link in six ways while a packet is under way. The asking end must get the code through
// its send and through ended, the accepting end through ended alone, unless its program died.
TEST(LinkLoss, EachEndHearsOfItOnceAndEachSendCompletes) {
    const struct {
        const char* name;
        std::function<void(Links&)> act;
        int code;
        bool serverHears = true;
    } cases[] = {
        {"distance", [](Links& w) { w.setDistance(w.desk, w.phone, 31); }, posix::hostUnreachable},
        {"cut", [](Links& w) { w.cut(w.desk, w.phone, ether::ServiceID::link); }, posix::hostUnreachable},
        {"Bluetooth", [](Links& w) { w.desk.setFact(facts::bluetooth, false); }, posix::hostUnreachable},
        {"sign-out", [](Links& w) { w.desk.setFact(facts::accountName, ""); }, posix::accessDenied},
        {"etherd", [](Links& w) { w.ether.kill(); }, posix::connectionReset},
        {"death", [](Links& w) { w.server.kill(); }, posix::connectionReset, false},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        Links links;
        const auto slow = links.server.program().makeQueue("slow");
        std::unique_ptr<Link>& accepted = links.server.keep(std::unique_ptr<Link>());
        Side& called = links.sides.emplace_back();
        slow->sync([&] {
            links.server.keep(std::make_unique<LinkListener>(slow, "port", [&](std::unique_ptr<Link> link) {
                (accepted = std::move(link))->setHandlers(called.handlers());
            }));
        });
        Side& asker = links.connect(links.client, Encryption::yes);

        // With its queue suspended the accepting end cannot confirm, so the packet stays under way
        // until the loss, and its completion must carry the code.
        slow->suspend();
        links.client.run([&] { asker.link->send({1}, asker.note("sent")); });
        links.world.settle();
        each.act(links);
        links.world.settle();
        slow->resume();
        // Leaves time for a second report, which would show up as an extra event.
        links.world.advance(1min);
        const std::string code = std::to_string(each.code);
        EXPECT_EQ(asker.take(), (Events{"connected", "sent " + code, "ended " + code}));
        // No "connected" here: the channel calls opened() on the end before the listener gets the
        // link and can set handlers.
        EXPECT_EQ(called.take(), each.serverHears ? Events{"ended " + code} : Events{});
    }
}

TEST_F(LinkTest, OnlyOwnAndPairedDevicesGetEncryptionAtOnceOrLater) {
    listen(server);
    TestProgram& stranger = addDevice("Stranger", {.account = "lee@example.com"}).client();
    // Encryption was part of the request, so the stranger gets no link at all: it never hears
    // "connected", and the listener hears nothing.
    EXPECT_EQ(connect(stranger, Encryption::yes).take(), Events{"ended 13"});
    EXPECT_TRUE(called.empty());

    Side &plain = connect(stranger), &raised = connect(client), &encrypted = connect(client, Encryption::yes);
    stranger.run([&] { plain.link->encrypt(plain.note("raised")); });
    client.run([&] { raised.link->encrypt(raised.note("raised")); });
    world.settle();
    // A refused raise fails only its completion; the link stays up without encryption.
    EXPECT_EQ(plain.take(), (Events{"connected", "raised 13"}));
    // raised() tells the handler before the completions, which fixes this order.
    EXPECT_EQ(raised.take(), (Events{"connected", "encrypted", "raised"}));
    // called[0] belongs to plain, as the refused request added no Side. The other end of raised
    // hears of the encryption without having asked.
    EXPECT_EQ(called.at(1)->take(), Events{"encrypted"});
    EXPECT_TRUE(plain.link->isConnected());
    std::vector<bool> flags;
    for (const Side* side : {&plain, called[0], &raised, called[1], &encrypted, called.at(2)})
        flags.push_back(side->link->isEncrypted());
    EXPECT_EQ(flags, (std::vector{false, false, true, true, true, true}));

    // The watch owes its encryption to pairing: once that is removed, the running link ends with
    // 13.
    TestDevice& watch = addDevice("Watch", {.deviceClass = "watch"});
    ASSERT_FALSE(pair(desk, watch));
    Side& paired = connect(watch.client(), Encryption::yes);
    ASSERT_FALSE(changePairing(desk, watch, &pairing::Control::remove));
    EXPECT_EQ(paired.take(), (Events{"connected", "ended 13"}));
}

TEST_F(LinkTest, TheTapNeverShowsTheBytesOfAnEncryptedLink) {
    Events tapped;
    const auto received = [&](const ether::Frame& frame) {
        // A missing payload becomes empty bytes, so an encrypted packet reads "encrypted " with
        // nothing after the space.
        if (const auto carried = frame.as<ether::tap::Carried>())
            tapped.push_back(carried->type + " " + toHex(carried->payload.value_or(Bytes())));
    };
    const auto& tap = client.keep(client.run([&] {
        return std::make_shared<ether::Client>(ether::ServiceID::tap, Program::current().mainQueue,
                                               ether::Client::Handlers{.received = received});
    }));
    listen(server);
    Link& link = *connect(client).link;
    client.run([&] {
        tap->send(ether::tap::Listen{.payloads = true});
        link.send({1});
        link.encrypt([&](const Error&) { link.send({2}); });
    });
    world.settle();
    EXPECT_EQ(tapped, (Events{"plain 01", "encrypted "}));
}

TEST_F(LinkTest, LinksOutliveTheirListenerAndAHandlerMayDestroyItsLink) {
    auto& listener = listen(server);
    auto& link = client.keep(std::unique_ptr<Link>());
    int received = 0;
    client.run([&] {
        link = Link::connect(
            client.program().mainQueue, bluetoothIDOf(desk), "port", Encryption::no,
            {.received = [&](const Bytes&) { ++received, link.reset(); }, .ended = [](const Error&) { FAIL(); }});
    });
    world.settle();
    Side& side = *called.at(0);
    server.run([&] {
        listener.reset();
        for (const char* name : {"first", "second"}) side.link->send({1}, side.note(name));
    });
    world.settle();
    // The first packet destroys the receiving link. Leaving confirms that packet before it sends
    // Ended, so "first" succeeds, and the second, never taken, fails with the reset.
    EXPECT_EQ(received, 1);
    EXPECT_EQ(side.take(), (Events{"first", "second 54", "ended 54"}));

    Side& late = connect(client);
    // No listener is left, so this link never comes up: closing leaves at once, the queued send
    // fails with brokenPipe, 32, and ended carries no error.
    client.run([&] { late.link->send({1}, late.note("sent")), late.link->close(); });
    world.settle();
    EXPECT_EQ(late.take(), (Events{"sent 32", "ended"}));
}

TEST_F(LinkTest, AStrangerCanNeitherFloodNorTouchTheLinksOfOthers) {
    listen(server);
    Side& own = connect(client);
    TestProgram& stranger = addDevice("Stranger").client();
    // A bare client sends link messages without what LinkEnd imposes, such as the window.
    auto& raw = stranger
                    .run([&] {
                        return std::ref(*stranger.keep(std::make_unique<ether::Client>(
                            ether::ServiceID::link, stranger.program().mainQueue, ether::Client::Handlers())));
                    })
                    .get();
    world.settle();
    stranger.run([&] {
        // Link 1 belongs to own, so neither of these frames may have an effect on it.
        raw.send(ether::link::Packet{1, {6}});
        raw.send(ether::link::Ended{1});
        for (int count = 0; count < 100; ++count) raw.send(ether::link::Connect{bluetoothIDOf(desk), "port"});
        // Link 2 is the first of the stranger's. 100 packets in one go exceed the window of 32,
        // which ends that link.
        for (int count = 0; count < 100; ++count) raw.send(ether::link::Packet{2, {}});
    });
    world.settle();
    // The link of own, and 32 of the 100 requested.
    EXPECT_EQ(called.size(), 1u + 32u);
    EXPECT_EQ(called[1]->take(), Events{"ended 100"});
    EXPECT_TRUE(called[0]->packets.empty());
    EXPECT_EQ(own.take(), Events{"connected"});
    EXPECT_EQ(connect(client).take(), Events{"connected"});
}

}  // namespace
}  // namespace bluetooth
