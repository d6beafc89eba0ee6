/*
 * Runs services and sessions against each other on simulated devices and compares what each side
 * was told, as lists of short strings. A test makes its clients with serve and open, which hook up
 * handlers that write to an Owner's events; each action settles the world before the next check,
 * and time moves only when a test advances it. Some tests go below the client classes, sending
 * hand-made frames or reading the traffic through tap. Order matters in the lists: an event that
 * is missing, doubled or early fails the comparison.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <list>

#include "Daemon/core/TestConveyd.h"
#include "VelmarIDAgent/TestAccounts.h"
#include "platform/bluetooth/PairedThings.h"
#include "platform/contacts/ContactStore.h"
#include "platform/ether/Client.h"
#include "platform/ether/TapMessages.h"
#include "platform/notices/NotificationCenter.h"
#include "tests/nearby/NearbyWorld.h"
#include "vuvidir/SFService.h"
#include "vuvidir/SFSession.h"
#include "vuvidir/kinhop/SFRemoteHotspot.h"
#include "vuvidir/nearby/StoredKeys.h"
#include "vuvidir/nearby/ThingAgent.h"

namespace {

using Events = std::vector<std::string>;

// A service or a session in its program, and what it was told.
template <class Client>
struct Owner {
    explicit Owner(TestProgram& program) : program(program) {}

    // The client is made inside its program and kept there, so the owner has just a bare pointer
    // to it. The handlers capture this, so an Owner must stay at its address for as long as they
    // may be called.
    void make() {
        client = program.keep(program.run([] { return std::make_unique<Client>(); })).get();
        client->errorHandler = note("error");
        client->invalidationHandler = [this] { events.push_back("invalidated"); };
        client->eventMessageHandler = [this](auto& event) { events.push_back(event.headerFields.get("t", "")); };
    }
    // The entry carries the code only if there was an error: "sent" on success, "sent -6745" on
    // failure. The text is copied into the completion, which may be called long after the caller's
    // string has gone.
    SFNearbyClient::Completion note(const std::string& what) {
        return [this, what](const Error& error) {
            events.push_back(error ? formatText("%s %d", what, error.code) : what);
        };
    }
    // Settling here means that whatever the action set off without a wait has been noted on
    // return. Steps that must overlap therefore belong in one action, or in a bare program.run as
    // in TriesThatOverlapAreJudgedOneByOne.
    void run(const std::function<void(Client&)>& action) {
        program.run([&] { action(*client); });
        program.device.world.settle();
    }
    // Without device IDs the event is meant for all peers, which leaves out unproven ones; see
    // AnEventForAllReachesOnlyProvenPeers.
    void say(const std::string& text, std::vector<Uuid> deviceIDs = {}) {
        run([&](Client& sender) { sender.sendEvent({{.headerFields = {{"t", text}}}, deviceIDs}); });
    }
    // Empties the log as well, so that a later check sees only what came after this one.
    Events take() { return std::exchange(events, {}); }

    TestProgram& program;
    Client* client = nullptr;
    Events events;
    std::string pin;
};
using Service = Owner<SFService>;
using Session = Owner<SFSession>;

// A base of its own, named ahead of NearbyWorld in SessionTest, since bases are destroyed in
// reverse: the world and its programs go first, while the logs that their handlers write to still
// exist. Lists, not vectors, because handlers and tests hold references to elements while more are
// added.
struct Owners {
    std::list<Service> services;  // these outlive the world
    std::list<Session> sessions;
    std::string tapped;
};

// Gives the proof's name, with a suffix if the peer counts as paired: "plain", "link, paired" or
// "PIN, paired".
std::string summary(const SFSessionInfo& info) {
    return std::string(SFProofName(info.proof)) + (info.peerDevice.systemPairState == 20 ? ", paired" : "");
}

struct SessionTest : testing::Test, Owners, NearbyWorld {
    Service& serve(TestProgram& program, std::optional<SFPINPolicy> policy = {}) {
        Service& owner = services.emplace_back(program);
        owner.make();
        owner.run([&](SFService& service) {
            service.identifier = "echo";
            service.setPINPolicy(policy);
            // These handlers outlive this call, so they may capture owner, which refers to a list
            // element, but not the parameters. The policy is used before run returns.
            service.sessionStartedHandler = [&](auto& info) { owner.events.push_back("began " + summary(info)); };
            service.sessionSecuredHandler = [&](auto& info) { owner.events.push_back("secured " + summary(info)); };
            service.sessionEndedHandler = [&](auto&, const Error&) { owner.events.push_back("ended"); };
            service.showPINHandler = [&](const std::string& pin) { owner.pin = pin; };
            service.hidePINHandler = [&] { owner.pin.clear(); };
            // Success is not noted, so a service that came up starts with an empty log, and a test
            // can check for that. A failure shows as "activated -6721".
            service.activateWithCompletion([&](const Error& error) {
                if (error) owner.note("activated")(error);
            });
        });
        return owner;
    }
    Service& serve(TestDevice& device, std::optional<SFPINPolicy> policy = {}) { return serve(appOn(device), policy); }

    // The first entry in the log tells how the activation ended: the proof reached, such as "link,
    // paired", or "failed" with the code. If nothing has answered yet, as with a peer out of
    // reach, the log is still empty on return.
    Session& open(TestProgram& program, const Uuid& peer, const std::string& contact = {}) {
        Session& owner = sessions.emplace_back(program);
        owner.make();
        owner.run([&](SFSession& session) {
            session.peerDevice.identifier = peer;
            session.serviceIdentifier = "echo";
            session.contactIdentifier = contact;
            // Flags are written in hexadecimal and seconds in decimal, so 0x30100 with a wait of
            // ten seconds reads "prompt 30100 10".
            session.promptForPINHandler = [&](std::uint32_t flags, int seconds) {
                owner.events.push_back(formatText("prompt %x %d", flags, seconds));
            };
            session.activateWithCompletion(
                [&](const Error& error) { owner.note(error ? "failed" : summary(session.info()))(error); });
        });
        return owner;
    }
    Session& open(TestDevice& from, const TestDevice& to, const std::string& contact = {}) {
        return open(appOn(from), bluetoothIDOf(to), contact);
    }
    // The completion notes the proof held at that moment, error or not: "now PIN" after a right
    // PIN, "now plain -6735" where the service refuses. Until then a PIN session shows just its
    // prompt.
    static void askForPIN(Session& owner, SFSession::StayPaired stay = SFSession::StayPaired::no) {
        owner.run([&](SFSession& session) {
            session.pairSetup(stay, [&](const Error& error) { owner.note("now " + summary(session.info()))(error); });
        });
    }
    // Drops older entries first, so the result is the answer to this try alone. A try that is held
    // back, or that brings two entries, gives "not one answer" and fails the caller's comparison.
    static std::string tryPIN(Session& owner, const std::string& pin) {
        owner.take();
        owner.run([&](SFSession& session) { session.tryPIN(pin); });
        return owner.events.size() == 1 ? owner.take()[0] : "not one answer";
    }
    static void invalidate(auto& owner) {
        owner.run([](auto& client) { client.invalidate(); });
    }
    // Connections without sessions on top, for tests that write a frame's bytes themselves and so
    // can send what a client class would not.
    static nearby::Connections& wireOf(TestProgram& program) {
        return *program.keep(program.run([] {
            return std::make_unique<nearby::Connections>(Program::current().mainQueue, nearby::Connections::Options());
        }));
    }
    // Collects the text of the payloads that pass from here on. A secret sent in the open can be
    // found in tapped, and one that went sealed cannot. Listening is asked for only after the line
    // has settled, and the second settle lets it take hold before the test sends more.
    void tap() {
        const auto received = [this](const ether::Frame& frame) {
            if (const auto carried = frame.as<ether::tap::Carried>())
                tapped += asText(carried->payload.value_or(Bytes()));
        };
        TestProgram& onlooker = phone.client();
        const auto& line = onlooker.keep(onlooker.run([&] {
            return std::make_shared<ether::Client>(ether::ServiceID::tap, Program::current().mainQueue,
                                                   ether::Client::Handlers{.received = received});
        }));
        world.settle();
        onlooker.run([&] { line->send(ether::tap::Listen{.payloads = true}); });
        world.settle();
    }
    // Reads the counts from the agent's diagnostic text, so a change to that wording breaks this
    // check.
    bool isIdle(const TestDevice& device) {
        const std::string state = stateOf(device);
        return state.find("Connections: 0") != state.npos && state.find("Sessions: 0") != state.npos;
    }

    // The phone and the desk share an account and the box has none. Hence sessions between the
    // first two open as "link, paired" and those with the box as "plain", which tests use as own
    // device and stranger.
    TestDevice &phone = addConveyd("Phone", {.account = kim}), &desk = addConveyd("Desk", {.account = kim}),
               &box = addConveyd("Box");
};

TEST_F(SessionTest, AllKindsOfMessagesKeepOneOrderUpToTheEnd) {
    Service& service = serve(desk);
    service.client->requestMessageHandler = [&](const SFRequestMessage& request) {
        EXPECT_EQ(request.peerDevice.identifier, bluetoothIDOf(phone));
        EXPECT_EQ(request.peerDevice.name, "Phone");
        service.events.push_back("request");
        SFResponseMessage response(request);
        response.bodyData = request.bodyData;
        // The response goes out between two events, and the session's log must show "before",
        // "response" and "after" in that order, though they are different kinds of message.
        service.client->sendEvent({{.headerFields = {{"t", "before"}}}});
        service.client->sendResponse(response);
        service.client->sendEvent({{.headerFields = {{"t", "after"}}}});
    };
    service.client->receivedObjectHandler = [&](auto&, auto& object) { service.events.push_back(object.get("t", "")); };
    service.client->receivedRequestHandler = [&](auto&, auto& header, auto&, auto respond) {
        service.events.push_back("object request");
        // Sends the header's status back as the result, so the -5 of the request below must come
        // out as "answer -5".
        respond(header.get("status", 0), {}, {});
    };
    Session& session = open(phone, desk);
    const Bytes body = phone.device.random.bytes(120'000);
    session.run([&](SFSession& client) {
        client.sendObject({{"t", "object"}});
        // An event of 200,000 bytes is refused with -6764 and does not reach the service, while
        // the request after it, with 120,000 bytes, comes back whole. A refused message must not
        // end the session or upset the order of the rest.
        client.sendEvent({{.bodyData = Bytes(200'000)}}, session.note("large"));
        client.sendRequest({{.identifier = {{9}}, .bodyData = body}}, [&](const Result<SFResponseMessage>& response) {
            EXPECT_TRUE(response->bodyData == body && response->identifier == Uuid{{9}});
            session.events.push_back("response");
        });
        client.sendRequest({{"status", -5}}, {},
                           [&](const Error& error, auto, auto) { session.note("answer")(error); });
    });
    // Sending and invalidating happen in one action, before anything can settle. The last event
    // must still arrive ahead of "ended", but its completion is not called any more, so "never
    // told" is missing from the session's log.
    session.run([&](SFSession& client) {
        client.sendEvent({{.headerFields = {{"t", "last word"}}}}, session.note("never told"));
        client.invalidate();
    });
    EXPECT_EQ(service.events,
              (Events{"began link, paired", "object", "request", "object request", "last word", "ended"}));
    EXPECT_EQ(session.events,
              (Events{"link, paired", "large -6764", "before", "response", "after", "answer -5", "invalidated"}));
    EXPECT_TRUE(isIdle(phone) && isIdle(desk));
}

TEST_F(SessionTest, ActivationsThatFail) {
    // Nobody serves on the desk yet. The next line uses a program without the entitlements that
    // appOn grants, and the code differs.
    EXPECT_EQ(open(phone, desk).events, Events{"failed -6727"});
    EXPECT_EQ(open(phone.client(), bluetoothIDOf(desk)).events, Events{"failed -6768"});
    Service& service = serve(desk);
    // The desk already has a service called "echo", so a second one on the same device is turned
    // down.
    EXPECT_EQ(serve(desk).events, Events{"activated -6721"});

    // At this distance the phone cannot reach the desk. The activation is given ten seconds:
    // nothing is told after nine, and at ten the activation fails first and then the object that
    // was waiting for it.
    setDistance(phone, desk, 40);
    Session& far = open(phone, desk);
    far.run([&](SFSession& session) { session.sendObject({}, far.note("sent")); });
    world.advance(9s);
    EXPECT_TRUE(far.events.empty());
    world.advance(1s);
    EXPECT_EQ(far.events, (Events{"failed -6753", "sent -6745"}));
    EXPECT_TRUE(isIdle(phone));

    TestProgram& app = appOn(box);
    // Sixteen sessions from one stranger fit, and the seventeenth is refused without the service
    // hearing of it, hence exactly sixteen entries in its log.
    for (int count = 0; count < 16; ++count) EXPECT_EQ(open(app, bluetoothIDOf(desk)).events, Events{"plain"});
    EXPECT_EQ(open(app, bluetoothIDOf(desk)).events, Events{"failed -6728"});
    EXPECT_EQ(service.events, Events(16, "began plain"));
    service.program.kill();
    // The last session in the list is the refused one, so the one before it is the sixteenth that
    // opened. It learns of the death of the service's program, after which the name "echo" is free
    // again.
    EXPECT_EQ(std::prev(sessions.end(), 2)->events, (Events{"plain", "error -6752"}));
    EXPECT_TRUE(serve(desk).events.empty());
}

TEST_F(SessionTest, ARequestEndsOnceByTimeOrWithItsSession) {
    Service& service = serve(desk);
    std::vector<SFRequestMessage> unanswered;
    service.client->requestMessageHandler = [&](const SFRequestMessage& request) { unanswered.push_back(request); };
    Session& session = open(phone, desk);
    const auto ask = [&] {
        session.run([&](SFSession& client) {
            client.sendRequest({}, [&](const auto& response) { session.note("request")(response.error()); });
        });
    };
    // The first request is made at 0 s and the second at 20 s. At 30 s the first has run out with
    // -6722, and the answer sent to it then must not call its completion again.
    ask();
    world.advance(20s);
    ask();
    world.advance(10s);
    service.run([&](SFService& client) { client.sendResponse(SFResponseMessage(unanswered[0])); });
    EXPECT_EQ(session.take(), (Events{"link, paired", "request -6722"}));
    // The second request would run out at 50 s. It ends with -6753 instead, so the broken link was
    // noticed sooner, and it ends before the session's own error. A request made after that fails
    // with -6745.
    cut(phone, desk);
    world.advance(60s);
    ask();
    EXPECT_EQ(session.events, (Events{"request -6753", "error -6753", "request -6745"}));
    EXPECT_EQ(service.events, (Events{"began link, paired", "ended", "error -6753"}));
    EXPECT_TRUE(isIdle(phone) && isIdle(desk));
}

TEST_F(SessionTest, AnEventForAllReachesOnlyProvenPeers) {
    Service& service = serve(desk);
    Session &own = open(phone, desk), &stranger = open(box, desk);
    // The box's session is open but unproven, so it gets nothing that is addressed to all. Naming
    // its device in the next event is what lets a message through to it.
    service.say("for all");
    service.say("for the box", {bluetoothIDOf(box)});
    EXPECT_EQ(own.events, (Events{"link, paired", "for all"}));
    EXPECT_EQ(stranger.events, (Events{"plain", "for the box"}));
}

TEST_F(SessionTest, ConveydHearsWhileAServiceAsksForAWiFiPassword) {
    Events heard;
    std::vector<Subscription> observers;
    conveydOf(desk).run([&] {
        for (const auto name : {SFWiFiPasswordSharingAdvertisingBegan, SFWiFiPasswordSharingAdvertisingEnded})
            observers.push_back(NotificationCenter::current()->observeOn(
                Program::current().mainQueue, name, [&heard, name](auto&) { heard.emplace_back(name); }));
    });
    Service& service = serve(desk);
    // Each step sets an action and lists the news it must cause; the log is emptied in between.
    // Adding "setup" to the password action brings no news of either kind, so sharing neither ends
    // nor begins anew, and an empty action ends it.
    const struct {
        Dictionary action;
        Events news;
    } steps[] = {
        {{{"action", 10}}, {}},
        {{{"action", SFDeviceActionWiFiPassword}}, {"SFWiFiPasswordSharingAdvertisingBegan"}},
        {{{"action", SFDeviceActionWiFiPassword}, {"setup", true}}, {}},
        {{}, {"SFWiFiPasswordSharingAdvertisingEnded"}},
    };
    for (const auto& step : steps) {
        service.run([&](SFService& client) { client.setAction(step.action); });
        EXPECT_EQ(std::exchange(heard, {}), step.news);
    }
}

TEST_F(SessionTest, AfterARestartSessionsHaveEndedAndTheServiceIsBack) {
    Service& service = serve(desk, SFPINPolicy());
    service.run([](SFService& client) { client.setAction({{"action", 10}}); });
    // The comma operator starts a service on the phone and then passes the phone on as the peer.
    // The desk thus has sessions in both directions when its conveyd restarts: one that came to
    // its service, and one that its own app opened.
    Session &from = open(box, desk), &to = open(desk, (serve(phone), phone));
    askForPIN(from);
    conveydOf(desk).restart();
    world.advance(5s);
    // Clients on the desk hear "error 1" since their own conveyd went away. The box, whose conveyd
    // stayed up, hears -6753, and its unfinished pairing ends before the session does.
    EXPECT_EQ(service.take(), (Events{"began plain", "ended", "error 1"}));
    EXPECT_EQ(service.pin, "");
    EXPECT_EQ(to.events, (Events{"link, paired", "error 1"}));
    EXPECT_EQ(from.events, (Events{"plain", "prompt 0 0", "now plain -6753", "error -6753"}));
    // Nobody called serve again: the service registered itself anew after the error, and its
    // action came back with it, as the state shows. Invalidating must take the action out for
    // good.
    EXPECT_EQ(open(phone, desk).events, Events{"link, paired"});
    EXPECT_NE(stateOf(desk).find("action=10"), std::string::npos);
    invalidate(service);
    EXPECT_EQ(stateOf(desk).find("action=10"), std::string::npos);
}

TEST_F(SessionTest, ALateAnswerReachesNobodyWhoCameAfterARestart) {
    Service& service = serve(desk);
    SFRequestMessage request;
    service.client->requestMessageHandler = [&](const SFRequestMessage& received) { request = received; };
    // The request stays unanswered, and a copy of it is kept past the restart that ends its
    // session.
    open(phone, desk).run([](SFSession& client) { client.sendRequest({}, [](const auto&) {}); });
    conveydOf(desk).restart();
    world.advance(5s);
    // A stranger now has the only session on the service, so an answer sent by mistake to whatever
    // session is there would reach the box.
    EXPECT_EQ(open(box, desk).events, Events{"plain"});

    tap();
    SFResponseMessage response(request);
    response.bodyData = toBytes("planted secret");
    service.run([&](SFService& client) { client.sendResponse(response, service.note("sent")); });
    // The answer must fail and also stay off the air. Checking the tap as well catches a response
    // that was sent and merely ignored by its receiver.
    EXPECT_EQ(service.events.back(), "sent -6745");
    EXPECT_EQ(tapped.find("planted secret"), tapped.npos);
}

TEST_F(SessionTest, AStrangerWhoFillsAServiceKeepsNoOwnDeviceOut) {
    serve(desk);
    TestProgram &stranger = appOn(box), &own = appOn(phone);
    std::vector<Session*> crowd;
    for (int count = 0; count < 16; ++count) crowd.push_back(&open(stranger, bluetoothIDOf(desk)));
    for (int count = 0; count < 16; ++count) {
        // An own device pushes out a stranger when the service is full, the newest first: the
        // first own session costs crowd[15], the last costs crowd[0]. With sixteen own sessions
        // nobody is left to push out, so one more own session is refused.
        EXPECT_EQ(open(own, bluetoothIDOf(desk)).events, Events{"link, paired"});
        EXPECT_EQ(crowd[15 - count]->events, (Events{"plain", "error -6728"}));
    }
    EXPECT_EQ(open(own, bluetoothIDOf(desk)).events, Events{"failed -6728"});
}

TEST_F(SessionTest, StrangersShareTheRoomOfAService) {
    serve(desk);
    TestDevice& other = addConveyd("Other");
    TestProgram &greedy = appOn(box), &modest = appOn(other);
    std::vector<Session*> crowd;
    for (int count = 0; count < 16; ++count) crowd.push_back(&open(greedy, bluetoothIDOf(desk)));
    EXPECT_EQ(open(greedy, bluetoothIDOf(desk)).events, Events{"failed -6728"});
    // The newcomer takes places from the stranger that holds more until both have eight. The
    // greedy one loses its newest, crowd[8] to crowd[15], and keeps crowd[0] to crowd[7]; a ninth
    // session for the newcomer would tip the balance and is refused.
    for (int count = 0; count < 8; ++count) EXPECT_EQ(open(modest, bluetoothIDOf(desk)).events, Events{"plain"});
    EXPECT_EQ(open(modest, bluetoothIDOf(desk)).events, Events{"failed -6728"});
    EXPECT_EQ(crowd[7]->events, Events{"plain"});
    EXPECT_EQ(crowd[8]->events, (Events{"plain", "error -6728"}));
}

TEST_F(SessionTest, NoStepsOfAStrangerProveItOrDisturbOthers) {
    using nearby::Step;
    Service& service = serve(desk, SFPINPolicy{.digits = 12});
    // Opened first, so that the harm done to others can be seen on it at the end. Taking the log
    // drops its "began link, paired" and leaves only what the stranger causes.
    Session& own = open(phone, desk);
    service.take();

    TestDevice& stranger = addDevice("Stranger");
    TestProgram& program = stranger.client();
    nearby::Connections& wire = wireOf(program);
    Random& random = stranger.device.random;
    // A client's channel that is given no input produces its opening records, which the callback
    // collects. The handshake begins properly and is not carried on.
    const auto helloOf = [](const TlsContext& tls) {
        Bytes hello;
        *nearby::SecureChannel(tls, [&](Step, ByteView records) { append(hello, records); }).take({});
        return hello;
    };
    const auto opening = [](const char* wish) { return nearby::writeFields({{"service", "echo"}, {wish, true}}); };
    // Holds steps that are right at some moment, steps that belong to the other side, handshakes
    // for ways not agreed on, empty bodies and a step number unlike the named ones. Drawn at
    // random, they come in orders that no client would send.
    const std::pair<Step, Bytes> steps[] = {
        {Step::open, opening("plain")},
        {Step::open, opening("key")},
        {Step::open, opening("contact")},
        {Step::accept, nearby::writeFields({{"way", 1}, {"key", Bytes(32)}})},
        {Step::plain, *nearby::Message{.kind = nearby::Message::Kind::response, .request = 1}.write()},
        {Step::askPin, {}},
        {Step::askPin, {}},
        {Step::sealed, helloOf(TlsContext::withPin(TlsRole::client, ""))},
        {Step::sealed, helloOf(TlsContext::withSharedKey(TlsRole::client, Bytes(32)))},
        {Step::sealed, {}},
        {Step::prompt, {}},
        {Step::unproven, {}},
        {Step{200}, {}},
    };
    program.run([&] {
        *wire.addClient(bluetoothIDOf(desk), 0, nearby::Secrecy::plain);
        for (int count = 0; count < 1000; ++count) {
            // Copies the entry, so the damage below does not build up in the table. One non-empty
            // body in four gets one byte replaced, and one draw in eight is cut to a random
            // length, which may be zero or the whole.
            auto [step, body] = steps[random.below(std::size(steps))];
            if (!body.empty() && random.below(4) == 0) body[random.below(body.size())] = random.below(256);
            if (random.below(8) == 0) body.resize(random.below(body.size() + 1));
            // The own device's session has the number 1 too.
            Bytes payload{static_cast<std::uint8_t>(step), 0, 0, 0, static_cast<std::uint8_t>(random.below(3))};
            append(payload, body);
            // One frame in eight travels as if it came from a service, to try the desk's handling
            // of sessions that it opened itself.
            const auto type = random.below(8) ? nearby::frameType::toService : nearby::frameType::fromService;
            wire.send(bluetoothIDOf(desk), 0, {type, payload});
        }
    });
    world.settle();
    // Ending the program closes what is still open, so that the counts of "began plain" and
    // "ended" can be compared.
    program.kill();
    world.settle();

    // Shows that the noise got far enough to open sessions. Without a lower bound the test would
    // also pass if every frame had been dropped at the door.
    EXPECT_GT(std::ranges::count(service.events, "began plain"), 50);
    EXPECT_EQ(std::ranges::count(service.events, "began plain"), std::ranges::count(service.events, "ended"));
    for (const std::string& event : service.events)
        EXPECT_TRUE(event == "began plain" || event == "ended" || event.starts_with("error")) << event;
    EXPECT_EQ(service.pin, "");
    service.say("still here");
    EXPECT_EQ(own.events, (Events{"link, paired", "still here"}));
}

TEST_F(SessionTest, AStrangersServiceIsNotBelievedAboutWhatProvesIt) {
    using nearby::Step;
    TestDevice& stranger = addDevice("Stranger");
    TestProgram& program = stranger.client();
    nearby::Connections& wire = wireOf(program);
    const struct {
        const char* contactWanted;
        Dictionary answer;
    } cases[] = {{"bert", {{"way", static_cast<int>(SFProof::none)}}},
                 {"", {{"way", static_cast<int>(SFProof::link)}, {"key", Bytes(32)}}}};
    // The first case offers no proof to a caller who asked for a contact; the second claims the
    // link's proof although the two devices share no account. The phone must fail both with -6754
    // and not settle for less or take the peer's word.
    for (const auto& c : cases) {
        program.run([&] {
            wire.setFrameHandler(nearby::frameType::toService, [&](const auto& link, const nearby::Frame& call) {
                // Answers the opening alone. What the phone sends afterwards is ignored, so the
                // outcome rests on how it judges this one reply.
                if (call.payload[0] != static_cast<std::uint8_t>(Step::open)) return;
                Bytes accepting{static_cast<std::uint8_t>(Step::accept)};
                append(accepting, ByteView(call.payload).subspan(1, 4));  // the session's number
                append(accepting, nearby::writeFields(c.answer));
                wire.send(link.peer, 0, {nearby::frameType::fromService, accepting});
            });
        });
        EXPECT_EQ(open(phone, stranger, c.contactWanted).events, Events{"failed -6754"});
    }
}

TEST_F(SessionTest, InsideConveydNothingRunsAfterAHandlerHasInvalidated) {
    // Both clients live in conveyd's own program here, not in an app of their own.
    Service& service = serve(conveydOf(desk));
    service.client->eventMessageHandler = [&](auto&) {
        service.events.push_back("event");
        service.client->invalidate();
    };
    Session& session = open(conveydOf(phone), bluetoothIDOf(desk));
    session.run([](SFSession& client) {
        for (int count = 0; count < 5; ++count) client.sendEvent({});
    });
    // Five events were sent in one go, but the first handler invalidates. The other four must not
    // reach it, nor may "ended" follow "invalidated", since the handlers' owner may rely on that
    // being the last call.
    EXPECT_EQ(service.events, (Events{"began link, paired", "event", "invalidated"}));
    EXPECT_EQ(session.events, (Events{"link, paired", "error -6752"}));
}

TEST_F(SessionTest, WrongPINsAreCountedOverAllPeers) {
    Service& service = serve(box, SFPINPolicy{.promptFlags = 0x100});
    Session &first = open(phone, box), &second = open(desk, box);
    askForPIN(first);
    askForPIN(second);
    EXPECT_EQ(first.events, (Events{"plain", "prompt 100 0"}));
    const std::string pin = service.pin;
    ASSERT_EQ(pin.size(), 4u);

    // The policy's 0x100 is in each prompt here. A wrong PIN adds 0x10000 and a wait adds 0x20000.
    // Two wrong tries cost nothing, though they came from different peers; the third, at whichever
    // peer, starts a wait of ten seconds.
    EXPECT_EQ(tryPIN(first, "x"), "prompt 10100 0");
    EXPECT_EQ(tryPIN(second, ""), "prompt 10100 0");
    EXPECT_EQ(tryPIN(first, "x"), "prompt 30100 10");
    world.advance(4s);
    // The second session was not told of the wait, so its try goes out and is turned away
    // unjudged, even with the right PIN: 10 - 4 leaves 6 seconds, and 0x10000 is missing.
    EXPECT_EQ(tryPIN(second, pin), "prompt 20100 6");
    world.advance(6s);
    // From the fourth wrong try on, the wait doubles from 20 seconds up to 2560. The next would be
    // 5120 and is held at 3600, where it stays.
    for (const int seconds : {20, 40, 80, 160, 320, 640, 1280, 2560, 3600, 3600}) {
        EXPECT_EQ(tryPIN(second, "x"), formatText("prompt 30100 %d", seconds));
        world.advance(seconds * 1s);
    }
    EXPECT_EQ(tryPIN(first, pin), "now PIN");
    // A PIN that was used is replaced at once, so the old one is wrong for the second session. The
    // count has started afresh too: this wrong try brings no wait. Once that session goes, nobody
    // is asking and the PIN is hidden.
    EXPECT_NE(service.pin, pin);
    EXPECT_EQ(tryPIN(second, pin), "prompt 10100 0");
    invalidate(second);
    EXPECT_EQ(service.pin, "");
    EXPECT_EQ(service.events, (Events{"began plain", "began plain", "secured PIN", "ended"}));
}

TEST_F(SessionTest, AServiceThatComesBackStillWaits) {
    Service& first = serve(box, SFPINPolicy{.pin = "7315"});
    Session& guesser = open(phone, box);
    askForPIN(guesser);
    // Three wrong tries bring the ten-second wait, just before the service goes away.
    for (int count = 0; count < 3; ++count) tryPIN(guesser, "0000");
    invalidate(first);

    serve(box, SFPINPolicy{.pin = "7315"});
    Session& again = open(phone, box);
    askForPIN(again);
    // The wait outlasts the service that caused it. A new service with a new session is told of
    // the full ten seconds, as no time has passed, and without 0x10000, since nothing wrong was
    // tried here.
    EXPECT_EQ(again.take().back(), "prompt 20000 10");
    // This session knows of the wait, so its try is held back and judged when the wait is over:
    // silence at nine seconds, success at ten.
    again.run([](SFSession& session) { session.tryPIN("7315"); });
    world.advance(9s);
    EXPECT_EQ(again.take(), Events{});
    world.advance(1s);
    EXPECT_EQ(again.take(), Events{"now PIN"});
}

TEST_F(SessionTest, TriesThatOverlapAreJudgedOneByOne) {
    serve(box, SFPINPolicy{.pin = "7315"});
    TestProgram& app = appOn(phone);
    for (int count = 0; count < 6; ++count) askForPIN(open(app, bluetoothIDOf(box)));
    // A bare run without settling in between, so that six tries are under way together. Two are
    // judged wrong for free, the third starts the wait, and the other three are turned away
    // unjudged. Judged side by side, they would yield more guesses than the count allows.
    app.run([&] {
        for (Session& each : sessions) each.client->tryPIN("0000");
    });
    world.settle();
    std::map<std::string, int> answers;
    for (Session& each : sessions) ++answers[each.events.back()];
    EXPECT_EQ(answers,
              (std::map<std::string, int>{{"prompt 10000 0", 2}, {"prompt 30000 10", 1}, {"prompt 20000 10", 3}}));
}

TEST_F(SessionTest, APINThatChangesDuringATryIsNeitherRightNorWrong) {
    Service& service = serve(box, SFPINPolicy());
    TestProgram& app = appOn(phone);
    Session &first = open(app, bluetoothIDOf(box)), &second = open(app, bluetoothIDOf(box));
    askForPIN(first);
    askForPIN(second);
    const std::string pin = service.pin;
    app.run([&] {
        first.client->tryPIN(pin);
        second.client->tryPIN(pin);
    });
    world.settle();
    EXPECT_EQ(first.events.back(), "now PIN");
    // The first success changed the PIN while this try was under way. The prompt shows neither
    // flag and no wait, so the try was not counted, and the new PIN works straight away.
    EXPECT_EQ(second.events.back(), "prompt 0 0");
    EXPECT_EQ(tryPIN(second, service.pin), "now PIN");
}

TEST_F(SessionTest, TheKeyIsStoredOnlyWhenBothAskAndCountsOnlyWhenProved) {
    using Stay = SFSession::StayPaired;
    Service& service = serve(box);
    Session& refused = open(phone, box);
    // The service has no PIN policy yet, so the request is refused without a prompt.
    askForPIN(refused);
    EXPECT_EQ(refused.events, (Events{"plain", "now plain -6735"}));

    // Sets the policy on the running service and pairs over a new session. The check for "plain"
    // before pairing shows that the round before left no usable key, so the two one-sided calls
    // below prove that neither side's wish is enough.
    const auto pairAnew = [&](bool boxStays, Stay phoneStays) {
        service.run(
            [&](SFService& client) { client.setPINPolicy(SFPINPolicy{.pin = "7315", .stayPaired = boxStays}); });
        Session& session = open(phone, box);
        EXPECT_EQ(session.events, Events{"plain"});
        askForPIN(session, phoneStays);
        return tryPIN(session, "7315");
    };
    EXPECT_EQ(pairAnew(true, Stay::no), "now PIN");
    EXPECT_EQ(pairAnew(false, Stay::yes), "now PIN");
    EXPECT_EQ(pairAnew(true, Stay::yes), "now PIN, paired");
    EXPECT_EQ(bluetooth::PairedThings(phone.device).find(bluetoothIDOf(box))->name, "Box");

    service.take();
    Session& again = open(phone, box);
    // The stored key has proved the peer already, so asking succeeds without a prompt.
    askForPIN(again);
    EXPECT_EQ(again.events, (Events{"stored key, paired", "now stored key, paired"}));
    *box.run([&] { return nearby::storePairing(box.device, bluetoothIDOf(phone), "", Bytes(32, 1)); });
    // The box's key for the phone has just been overwritten, so the two sides no longer match.
    // pairAnew first sees the session open as "plain", not fail, and then pairs again with a new
    // key.
    EXPECT_EQ(pairAnew(true, Stay::yes), "now PIN, paired");
    EXPECT_EQ(service.events, (Events{"began stored key, paired", "began plain", "secured PIN, paired"}));
    *box.run([&] { return bluetooth::PairedThings().remove(bluetoothIDOf(phone)); });
    // Only the box has forgotten the pairing. A key on the phone's side alone proves nothing.
    EXPECT_EQ(open(phone, box).events, Events{"plain"});
}

TEST_F(SessionTest, WhatIsSentDuringATryGoesInsideAndAPlainMessageEndsTheSession) {
    // A thing runs the same code without a conveyd.
    TestDevice& speaker = addDevice("Speaker");
    TestProgram& thing = speaker.client();
    nearby::Sessions& wire = *thing.run([&] {
        const auto made = std::make_shared<nearby::Sessions>(
            Program::current().mainQueue, nearby::Connections::Options{.ownIdentifier = bluetoothIDOf(speaker)},
            nearby::SessionHost{speaker.device});
        nearby::serveOwnSessions(made);
        return made.get();
    });
    Service& service = serve(box, SFPINPolicy{.pin = "7315"});
    tap();
    Session& session = open(thing, bluetoothIDOf(box));
    session.say("in the open");
    askForPIN(session);
    // The event is sent before the try has been answered. It must wait and go inside the secured
    // channel: the service sees it after "secured PIN", and the tap does not see its text.
    session.run([](SFSession& client) {
        client.tryPIN("7315");
        client.sendEvent({{.headerFields = {{"t", "planted secret"}}}});
    });
    EXPECT_NE(tapped.find("in the open"), tapped.npos);
    EXPECT_EQ(tapped.find("planted secret"), tapped.npos);

    // A plain message, well formed and with the number of the session, sent by the right device
    // over the connection it already uses. As the session is secured by now, the message must not
    // be delivered and must end the session on both sides.
    Bytes forged{static_cast<std::uint8_t>(nearby::Step::plain), 0, 0, 0, 1};
    append(forged, *nearby::Message{.kind = nearby::Message::Kind::event, .header = {{"t", "forged"}}}.write());
    thing.run([&] { wire.connections.send(bluetoothIDOf(box), 0, {nearby::frameType::toService, forged}); });
    world.settle();
    EXPECT_EQ(service.events,
              (Events{"began plain", "in the open", "secured PIN", "planted secret", "ended", "error -6754"}));
    EXPECT_EQ(session.events.back(), "error -6754");
}

TEST_F(SessionTest, AContactIsProvenByItsAccountOnBothSides) {
    // Two separate issuers, so that an account from the second can carry the same address as one
    // from the first.
    const TestAccounts accounts(world), forgers(world);
    // Signs the device in and stores its contacts, each with an identifier such as "bert" and a
    // matching address. conveyd is then restarted and given ten seconds, so that it starts with
    // the account and contacts in place.
    const auto person = [&](const std::string& name, const TestAccounts& issuer, const std::string& address,
                            const std::vector<std::string>& known) -> TestDevice& {
        TestDevice& device = addConveyd(name, {}, {addAccountAgentRows});
        issuer.signIn(device, {.name = address});
        for (const std::string& each : known)
            device.run([&] { *ContactStore().save({.identifier = each, .emailAddresses = {each + "@example.com"}}); });
        conveydOf(device).restart();
        world.advance(10s);
        return device;
    };
    TestDevice& ann = person("Ann", accounts, "ann@example.com", {"bert", "cleo"});
    TestDevice& bert = person("Bert", accounts, "bert@example.com", {"ann"});
    TestDevice& cleo = person("Cleo", accounts, "cleo@example.com", {});
    TestDevice& forger = person("Forger", forgers, "bert@example.com", {"ann"});
    Service& atBerts = serve(bert);
    std::list<Service*> others{&serve(cleo), &serve(forger), &serve(box)};

    // Succeeds because both sides agree: Ann asks for "bert" and has him as a contact, Bert knows
    // Ann, and their accounts come from the same issuer. The attempts below each break one of
    // these conditions.
    Session& session = open(ann, bert, "bert");
    session.say("password");
    EXPECT_EQ(session.events, Events{"contact"});
    EXPECT_EQ(session.client->info().contactIdentifier, "bert");
    EXPECT_EQ(open(ann, bert, "cleo").events, Events{"failed -6754"});  // another contact
    EXPECT_EQ(open(ann, cleo, "cleo").events, Events{"failed -6754"});  // Cleo does not know Ann
    EXPECT_EQ(open(ann, forger, "bert").events, Events{"failed -6754"});
    EXPECT_EQ(open(ann, box, "bert").events, Events{"failed -6754"});  // no account
    EXPECT_EQ(open(forger, bert, "ann").events, Events{"failed -6754"});
    // Checked after the failures as well: the attempt by the forger, and Ann's for the wrong
    // contact, left no trace at Bert's service.
    EXPECT_EQ(atBerts.events, (Events{"began contact", "password"}));

    const Contact blocked{.identifier = "ann", .emailAddresses = {"ann@example.com"}};
    bert.run([&] { *ContactStore().save(blocked, ContactStore::Blocked::yes); });
    // Blocking gives the same code as an unknown or false contact, so the caller cannot tell that
    // it was blocked.
    EXPECT_EQ(open(ann, bert, "bert").events, Events{"failed -6754"});
    for (const Service* other : others) EXPECT_TRUE(other->events.empty());
}

// The impostor's device sees all that arrives before it is judged itself.
TEST_F(SessionTest, WhoPosesAsAContactWithoutAnAccountLearnsNothing) {
    const TestAccounts accounts(world), forgers(world);
    TestDevice& ann = addConveyd("Ann", {}, {addAccountAgentRows});
    accounts.signIn(ann, {.name = "ann@example.com"});
    conveydOf(ann).restart();
    world.advance(10s);

    const TestAccounts::Person bert{.name = "bert@example.com"};
    std::vector<std::string> learnt;
    // The forger comes first for a reason: learnt is not cleared between rounds, so it must still
    // be empty when the forger's round is checked.
    for (const auto& [name, issuer, learns] :
         {std::tuple{"Forger", &forgers, false}, {"Account holder", &accounts, true}}) {
        SCOPED_TRACE(name);
        const nearby::SessionHost::Account account{issuer->identityOf(bert), issuer->validationRecordOf(bert)};
        TestDevice& impostor = addDevice(name);
        TestProgram& thing = impostor.client();
        thing.run([&] {
            nearby::SessionHost host{impostor.device};
            // This host shows Bert's identity from the given issuer, accepts every account and
            // writes down what it is shown. It gives no verdict, so the session cannot succeed in
            // either round; what differs is whether Ann's name and record get that far.
            host.ownAccount = [account] { return account; };
            host.isAccount = [](const auto&) { return true; };
            host.judgeAccount = [&](const CertificateChain& chain, const Bytes& record, auto, const auto&) {
                learnt = {chain.at(0).commonName().value_or(""), toHex(record)};
            };
            nearby::serveOwnSessions(std::make_shared<nearby::Sessions>(
                Program::current().mainQueue, nearby::Connections::Options{.ownIdentifier = bluetoothIDOf(impostor)},
                host));
        });
        serve(thing);
        const Session& session = open(ann, impostor, "bert");
        // Longer than the ten seconds that an activation is given, so a session without a verdict
        // has failed by now. Just one entry may be there, and the code is left open.
        world.advance(15s);
        EXPECT_EQ(!learnt.empty(), learns);
        EXPECT_EQ(session.events.size(), 1u);
        EXPECT_TRUE(session.events[0].starts_with("failed"));
    }
}

}  // namespace
