/*
 * Runs real clients on simulated devices and compares what they were told, in order, with lists of
 * short texts. Each User turns callbacks into such texts, and AffinorWorld sets up a responder on
 * one device and an asker on another of the same account. The fixture tests follow devices,
 * accounts and routing through several steps, while the table at the end gives each way a request
 * can end a world of its own. Time is simulated and moves only when a test advances or settles the
 * world.
 */
#include "platform/affinor/AffinorLinkClient.h"

#include <gtest/gtest.h>

#include <list>

#include "platform/settings/AccountFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/RadioFacts.h"
#include "tests/neighbourhood/TestNeighbourhood.h"

namespace {

using Events = std::vector<std::string>;
using Respond = AffinorLinkClient::ResponseHandler;

// A client, and what it was told.
struct User {
    // Sends inside the client's program, then settles the world, so an answer that needs no
    // waiting is already in events on return. A failure is noted as its code, a success as the
    // "from" of the response.
    void ask(std::string_view requestID, const std::string& destination, Dictionary options = {},
             Dictionary request = {}) {
        program.run([&] {
            client->sendRequestID(requestID, request, destination, options,
                                  [this](std::optional<Dictionary> response, Dictionary stamps, const Error& error) {
                                      events.push_back(error ? std::to_string(error.code) : response->get("from", ""));
                                      lastOptions = stamps;
                                  });
        });
        program.device.world.settle();
    }
    // Empties the list, so each check covers only what came since the last one.
    Events take() { return std::exchange(events, {}); }

    TestProgram& program;
    std::unique_ptr<AffinorLinkClient>& client;
    Events events;
    Dictionary lastOptions;
    std::vector<Respond> unanswered;
};

struct Users {
    // A list, because handlers keep references to a User while further users are added.
    std::list<User> users;  // outlive the world
};

// Bases are destroyed in reverse order, so Users comes first to go last: handlers of clients in
// the world still refer to its elements.
struct AffinorWorld : Users, TestNeighbourhood {
    // Answers "who" with its name, and "wait" not at all.
    User& addUser(TestDevice& device, const std::string& name = {}) {
        TestProgram& program = device.client();
        User& user = users.emplace_back(User{program, program.keep(std::unique_ptr<AffinorLinkClient>())});
        const auto note = [&user](std::string what) {
            return [&user, what](const AffinorDevice& peer) { user.events.push_back(what + " " + peer.name); };
        };
        // The client takes its queue from Program::current(), so it is made inside the program.
        program.run([&] {
            AffinorLinkClient& client = *(user.client = std::make_unique<AffinorLinkClient>());
            client.setDeviceFoundHandler(note("found"));
            client.setDeviceChangedHandler(note("changed"));
            client.setDeviceLostHandler(note("lost"));
            client.setInterruptionHandler([&] { user.events.push_back("interrupted"); });
            client.setInvalidationHandler([&] { user.events.push_back("invalidated"); });
            if (!name.empty()) {
                client.registerRequestID("who", {}, [&user, name](Dictionary, Dictionary options, Respond respond) {
                    user.lastOptions = options;
                    // The sender given here must be replaced on the way, and the second answer
                    // must be ignored. "again" in any events would show that it was not.
                    respond(Dictionary{{"from", name}}, {{AffinorOptionSenderQDNDeviceID, "forged"}}, {});
                    respond(Dictionary{{"from", "again"}}, {}, {});
                });
                // Keeping the responder lets a test answer later, or never.
                client.registerRequestID(
                    "wait", {}, [&](Dictionary, Dictionary, Respond respond) { user.unanswered.push_back(respond); });
            }
            client.activateWithCompletion([&](const Error& error) {
                user.events.push_back(error ? "failed"
                                            : "active with " + std::to_string(client.activeDevices().size()));
            });
        });
        // Lets activation finish, so the next user added finds this client already active.
        world.advance(1ms);
        return user;
    }

    TestDevice &desk = addDevice("Desk", {.account = "kim@example.com"}),
               &phone = addDevice("Phone", {.account = "kim@example.com"});
    // The order matters: the server is active before the asker, which therefore starts "active
    // with 1".
    User &server = addUser(desk, "first"), &asker = addUser(phone);
};

struct Affinor : testing::Test, AffinorWorld {};

TEST_F(Affinor, ListsOwnLocalDevicesThatHaveAnActivatedClient) {
    addDevice("Idle", {.account = "kim@example.com"});
    User& stranger = addUser(addDevice("Stranger", {.account = "lee@example.com"}), "stranger");
    EXPECT_EQ(stranger.take(), Events{"active with 0"});
    // Completion comes before the device reports, yet the list is already filled when it runs.
    EXPECT_EQ(asker.take(), (Events{"active with 1", "found Desk"}));
    const AffinorDevice found = asker.client->activeDevices().at(0);
    EXPECT_EQ(found.identifier, idOf(desk));
    EXPECT_EQ(found.qdnDeviceIdentifier, idOf(desk));
    EXPECT_EQ(found.effectiveIdentifier, bluetoothIDOf(desk).text());

    desk.setFact(facts::dwelloraID, Uuid{{1}}.text());
    EXPECT_EQ(asker.client->activeDevices().at(0).dwelloraIdentifier, Uuid{{1}});
    // At 100 the desk is still local and nothing is reported; 101 loses it and 1 finds it again.
    // The "changed" comes from the new fact above.
    setDistance(desk, phone, 100);
    setDistance(desk, phone, 101);
    setDistance(desk, phone, 1);
    EXPECT_EQ(asker.take(), (Events{"changed Desk", "lost Desk", "found Desk"}));

    // Connecting is refused for the first second, yet only one "interrupted" is expected, since an
    // attempt that never connected is no interruption. The device is lost before the interruption
    // is told.
    ether.setFailure(posixError(posix::connectionRefused));
    ether.kill();
    world.advance(1s);
    ether.setFailure({});
    world.advance(2s);
    asker.ask("who", idOf(desk));
    server.program.kill();
    EXPECT_EQ(asker.take(), (Events{"lost Desk", "interrupted", "found Desk", "first", "lost Desk"}));
}

TEST_F(Affinor, WithoutAnAccountItIsActiveButOpensNoLine) {
    TestDevice& tablet = addDevice("Tablet");
    world.advance(5min);
    User& user = addUser(tablet);
    user.ask("who", idOf(desk));
    EXPECT_FALSE(layout().find(idOf(tablet))->running);

    // Gaining an account finds both devices; losing it again loses them without an "interrupted",
    // because the session drops its line itself.
    tablet.setFact(facts::accountName, "kim@example.com");
    tablet.setFact(facts::accountName, "");
    EXPECT_EQ(user.take(), (Events{"active with 0", "-6753", "found Desk", "found Phone", "lost Desk", "lost Phone"}));
}

TEST_F(Affinor, TheLastRegisteredHandlerAnswersOnceAndTheNeighbourhoodNamesBothEnds) {
    // Registers "who" on the same desk after the first user did, so requests go to this one.
    User& second = addUser(desk, "second");
    asker.take();
    asker.client->setDestinationDevice(asker.client->activeDevices().at(0));
    asker.ask("who", std::string(AffinorDestinationIdentifierDirectPeer), {{AffinorOptionSenderQDNDeviceID, "forged"}});
    EXPECT_EQ(asker.take(), Events{"second"});
    EXPECT_EQ(second.lastOptions.get(AffinorOptionSenderQDNDeviceID, ""), idOf(phone));
    EXPECT_EQ(asker.lastOptions.get(AffinorOptionSenderQDNDeviceID, ""), idOf(desk));
    // The defaults differ, so two missing numbers would not pass as equal.
    EXPECT_EQ(asker.lastOptions.get(AffinorOptionXID, -1), second.lastOptions.get(AffinorOptionXID, -2));

    const auto linkType = [&](std::uint64_t flags) {
        asker.client->controlFlags = flags;
        asker.ask("who", idOf(desk));
        return asker.lastOptions.get(AffinorOptionDataLinkType, 0);
    };
    // 0x6 lacks the bit 0x100 and leaves the choice open, which gives Wi-Fi here. With the bit, or
    // with Wi-Fi off, the link is BLE.
    EXPECT_EQ(linkType(0x6), 6);
    EXPECT_EQ(linkType(0x100), 1);
    desk.setFact(facts::wifi, false);
    EXPECT_EQ(linkType(0), 1);

    asker.take();
    second.program.kill();
    // With the later client gone, the earlier registration answers. The 100 bytes left free hold
    // the key and the encoding around the data, so the body stays within the limit.
    asker.ask("who", idOf(desk), {}, {{"data", Bytes(AffinorMessageSizeMax - 100)}});
    EXPECT_EQ(asker.take(), Events{"first"});
}

// Every case ends with a minute of waiting, so a second ending or a stray callback would show up
// in the list.
TEST(AffinorRequest, EndsExactlyOnce) {
    using World = AffinorWorld;
    const auto wait = [](World& w, Dictionary options = {}) { w.asker.ask("wait", w.idOf(w.desk), options); };
    // Uses the first responder kept, even when there are several.
    const auto answer = [](World& w, Dictionary response, Error error = {}) {
        w.server.unanswered.at(0)(response, {}, error);
        w.world.settle();
    };
    const struct {
        const char* name;
        std::function<void(World&)> act;
        Events events;
    } cases[] = {
        {"unregistered", [](World& w) { w.asker.ask("other", w.idOf(w.desk)); }, {"-6714"}},
        {"a stranger",
         [](World& w) {
             // The other device is active and has a handler for "who", but belongs to another
             // account, so it counts as out of reach.
             w.asker.ask("who",
                         w.idOf(w.addUser(w.addDevice("S", {.account = "lee@example.com"}), "s").program.device));
         },
         {"-6753"}},
        {"too large",
         [](World& w) {
             // The data alone fills the limit, and its key and encoding push the body over it.
             w.asker.ask("who", w.idOf(w.desk), {}, {{"data", Bytes(AffinorMessageSizeMax)}});
         },
         {"-6743"}},
        {"late but in time",
         [&](World& w) {
             // 9 s is within the usual 10 s. In the next case the deadline falls at 10 s, and the
             // answer after it finds no open request.
             wait(w), w.world.advance(9s), answer(w, {{"from", "late"}});
         },
         {"late"}},
        {"too late", [&](World& w) { wait(w), w.world.advance(10s), answer(w, {}); }, {"-6722"}},
        {"its own limit",
         [&](World& w) {
             wait(w, {{AffinorOptionTimeoutSeconds, 2}}), w.world.advance(2s), answer(w, {});
         },
         {"-6722"}},
        {"refused", [&](World& w) { wait(w), answer(w, {}, statusError(-6708)); }, {"-6708"}},
        {"answer too large",
         [&](World& w) {
             // The asker gets the size error at once instead of waiting for its limit, as the
             // responder's side sends an error in place of the content.
             wait(w), answer(w, {{"data", Bytes(AffinorMessageSizeMax)}});
         },
         {"-6743"}},
        {"cut", [&](World& w) { wait(w), w.cut(w.desk, w.phone), answer(w, {}); }, {"-6753", "lost Desk"}},
        {"responder dies", [&](World& w) { wait(w), w.server.program.kill(); }, {"-6753", "lost Desk"}},
        {"an answer from before a loss fits no later request",
         [&](World& w) {
             // The loss ends the first request, and the second is sent after the reconnection. The
             // answer belongs to the first, so the second runs into its 10 s limit during the
             // final minute.
             wait(w), w.ether.kill(), w.world.advance(1s), wait(w), answer(w, {{"from", "stale"}});
         },
         {"-6753", "lost Desk", "interrupted", "found Desk", "-6722"}},
        {"invalidated",
         [&](World& w) {
             wait(w);
             // Called twice to show that "invalidated" still comes once, after the open request
             // has ended. The later answer and the lost neighbourhood add nothing.
             w.asker.program.run([&] { w.asker.client->invalidate(), w.asker.client->invalidate(); });
             answer(w, {});
             w.ether.kill();
         },
         {"-6723", "invalidated"}},
        {"destroyed", [&](World& w) { wait(w), w.asker.program.run([&] { w.asker.client.reset(); }); }, {}},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        World world;
        world.asker.take();
        each.act(world);
        world.world.advance(1min);
        EXPECT_EQ(world.asker.take(), each.events);
    }
}

}  // namespace
