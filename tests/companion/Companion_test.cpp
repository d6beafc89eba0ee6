#include <gtest/gtest.h>

#include "Daemon/core/SDConnectionManager.h"
#include "Daemon/core/TestConveyd.h"
#include "Daemon/core/streams/SDServiceManager.h"
#include "Daemon/core/streams/SDStreamManager.h"
#include "Daemon/status/AccountChange.h"
#include "Daemon/status/StatusNames.h"
#include "VelmarIDAgent/TestAccounts.h"
#include "platform/dnssd/MemoryDiscovery.h"
#include "platform/net/MemoryNetwork.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/settings/AccountFacts.h"
#include "platform/testing/RecordedMetrics.h"
#include "vuvidir/Errors.h"
#include "vuvidir/SFCompanionServiceManager.h"

namespace {

using Texts = std::vector<std::string>;

struct Companion : testing::Test {
    // A device with an app, and all that the app has heard of its one stream.
    struct Side {
        TestDevice* device;
        std::shared_ptr<MemoryDiscovery::Host> discovery;
        TestProgram *daemon, *app;
        SFCompanionServiceManager* manager;
        SFCompanionStream* stream = nullptr;
        Texts events;
        Bytes received;
        std::optional<std::vector<Task>> untaken;  // set: the app has stopped reading

        void use(const SFCompanionServiceManager::StreamRef& opened) {
            events.push_back("open");
            stream = app->keep(opened).get();
            stream->closed = [this](const Error& error) { events.push_back(error ? "cut" : "closed"); };
            stream->received = [this](const Bytes& data, Task taken) {
                append(received, data);
                untaken ? untaken->push_back(std::move(taken)) : taken();
            };
        }
        void takeAll() {
            app->run([this] {
                const auto tasks = *std::exchange(untaken, std::nullopt);
                for (const Task& taken : tasks) taken();
            });
        }
    };

    Side& addSide(const std::string& name, const std::string& account) {
        TestDevice& device = world.addDevice(name);
        device.publishInEachProgram<Network>(network.host(name));
        const auto host = discovery.host(name);
        device.publishInEachProgram<ServiceDiscovery>(host);
        if (!account.empty()) accounts.signIn(device, {account});
        TestProgram& daemon = installConveyd(device, {addAccountAgentRows, addCompanionStreamRows});
        TestProgram& app = device.client({.identifier = "com.example.app"});
        const auto& manager = app.keep(app.run([] { return std::make_shared<SFCompanionServiceManager>(); }));
        world.settle();
        return sides.emplace_back(Side{&device, host, &daemon, &app, manager.get()});
    }
    Result<Dictionary> offer(Side& side) {
        Result<Dictionary> ticket = Dictionary();
        side.app->run([&] {
            side.manager->offerService(
                "notes", [&side](const auto& stream) { side.use(stream); }, [&](auto made) { ticket = made; });
        });
        world.advance(1s);
        return ticket;
    }
    void open(Side& side, const Dictionary& ticket) {
        side.app->run([&] {
            side.manager->openStream(
                ticket, [&side](const auto& stream) { stream ? side.use(*stream) : side.events.push_back("failed"); });
        });
        world.advance(SDStreamHandler::acceptLimit + 1s);
    }

    std::deque<Side> sides;
    TestWorld world;
    MemoryNetwork network{world.engine};
    MemoryDiscovery discovery;
    TestAccounts accounts{world};
    Side &phone = addSide("phone", "ann@example.com"), &desk = addSide("desk", "ann@example.com");
};

TEST_F(Companion, ASlowReaderSlowsTheWriterAndAClosedStreamOutlivesItsClient) {
    const Dictionary ticket = *offer(phone);
    open(desk, ticket);
    phone.untaken.emplace();
    const Bytes data = desk.device->device.random.bytes(7 << 20);
    desk.app->run(
        [&] { desk.stream->write(data, [&](const Error& error) { desk.events.push_back(error ? "lost" : "left"); }); });
    phone.app->run([&] { phone.stream->write(asBytes("hello")); });
    world.advance(1h);
    EXPECT_EQ(asText(desk.received), "hello");
    EXPECT_EQ(desk.events, Texts{"open"});
    EXPECT_LE(phone.received.size(), SFCompanionStreamEnd::unconfirmedMax);

    const auto log = std::make_shared<MemoryLog>(LogOptions{.showsPrivate = true});
    phone.daemon->program().publish<LogSink>(log);
    phone.daemon->run([] { NotificationCenter::current()->post(kStatusDebugInfoRequested); });
    desk.app->run([&] { desk.stream->close(); });
    world.advance(1s);
    EXPECT_TRUE(log->contains("Service: notes of com.example.app"));
    EXPECT_FALSE(log->contains(ticket.get("token", "")));
    desk.app->kill();
    world.advance(1s);

    phone.takeAll();
    world.advance(1s);
    EXPECT_TRUE(phone.received == data);
    EXPECT_EQ(phone.events, (Texts{"open", "closed"}));
    EXPECT_EQ(network.connectionsOpen(), 0);
    const Dictionary reported = RecordedMetrics(phone.device->folder).lines(metrics::dashboardFile).back();
    EXPECT_EQ(reported.get("_op", ""), "ConnectBack");
    EXPECT_EQ(reported.get("bytesTransferred", 0u), data.size() + 5);
}

TEST_F(Companion, ManySmallWritesWaitInTheClient) {
    open(desk, *offer(phone));
    phone.untaken.emplace();
    constexpr std::size_t clog = 6 << 20, count = 1100;
    std::size_t left = 0;
    desk.app->run([&] {
        desk.stream->write(Bytes(clog));
        for (std::size_t index = 0; index < count; ++index)
            desk.stream->write(asBytes("x"), [&](const Error& error) { left += !error; });
    });
    world.advance(1s);
    const auto log = std::make_shared<MemoryLog>(LogOptions{.showsPrivate = true});
    desk.daemon->program().publish<LogSink>(log);
    desk.daemon->run([] { NotificationCenter::current()->post(kStatusDebugInfoRequested); });
    world.advance(1s);
    EXPECT_TRUE(log->contains("Stream: notes"));
    EXPECT_FALSE(log->contains(std::to_string(clog + count) + " bytes")) << "the daemon holds them all";

    phone.takeAll();
    world.advance(1s);
    EXPECT_EQ(left, count);
    EXPECT_EQ(phone.received.size(), clog + count);
}

// An app may speak to the daemon without our client library, which waits.
TEST_F(Companion, AClientThatHandsOverTooMuchLosesItsStream) {
    struct ClientsEnd final : SFCompanionStreamEnd {
        void write(Bytes, kondu::Reply<Error> confirmed) override { confirmed({}); }
        void close(Error error) override { closings.push_back(error.code); }
        std::vector<std::int64_t> closings;
    };
    constexpr std::size_t sizeMax = SFCompanionStreamEnd::writeSizeMax,
                          total = 4 * SFCompanionStreamEnd::unconfirmedMax;
    const struct {
        const char* name;
        std::size_t size, writes;
    } cases[] = {
        {"a large write", sizeMax + 1, 1},
        {"many writes", sizeMax, total / sizeMax},
        {"many tiny writes", 1, total / SFCompanionStreamEnd::costOfWrite(1)},
    };
    const Dictionary ticket = *offer(phone);
    phone.untaken.emplace();
    const auto& connection = desk.app->keep(
        kondu::Connection::toService(std::string(kSFCompanionServiceName), desk.app->program().mainQueue));
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto clientsEnd = std::make_shared<ClientsEnd>();
        std::shared_ptr<SFCompanionStreamEnd> daemonsEnd;
        desk.app->run([&] {
            connection->remote<SFCompanionProtocol>()->createServiceManagerWithReply([&](auto manager, const Error&) {
                kondu::makeProxy<SFCompanionServiceManagerProtocol>(manager)->openStream(
                    ticket, clientsEnd, [&](auto opened, const Error&) { daemonsEnd = std::move(opened); });
            });
        });
        world.advance(1s);
        ASSERT_TRUE(daemonsEnd);
        // Fills the way, which else takes what is tiny as fast as it comes.
        const auto confirmed = std::make_shared<bool>(true);
        while (std::exchange(*confirmed, false)) {
            desk.app->run([&] { daemonsEnd->write(Bytes(sizeMax), [=](const Error&) { *confirmed = true; }); });
            world.advance(1s);
        }
        desk.app->run([&] {
            for (std::size_t count = 0; count < c.writes; ++count)
                daemonsEnd->write(Bytes(c.size), [](const Error&) {});
        });
        world.advance(1s);
        EXPECT_EQ(clientsEnd->closings, std::vector<std::int64_t>{posix::noBuffers});
        desk.app->run([&] { daemonsEnd = nullptr; });
    }
}

TEST_F(Companion, AServiceStaysThoughServiceDiscoveryFailsForAWhile) {
    const Dictionary ticket = *offer(phone);
    phone.discovery->fail(discoveryError::make(discoveryError::notRunning));
    world.advance(10s);
    phone.discovery->fail({});
    world.advance(4s);
    open(desk, ticket);
    EXPECT_EQ(phone.events, Texts{"open"});
    EXPECT_EQ(desk.events, Texts{"open"});
}

TEST_F(Companion, OneProgramLeavesRoomForTheOthers) {
    const Dictionary toPhone = *offer(phone), toTablet = *offer(addSide("tablet", "ann@example.com"));
    TestProgram& greedy = desk.device->client({.identifier = "greedy"});
    std::size_t offered = 0, opened = 0;
    greedy.run([&] {
        const auto& manager = greedy.keep(std::make_shared<SFCompanionServiceManager>());
        for (std::size_t count = 0; count < SDStreamManager::servicesMax; ++count)
            manager->offerService(
                std::to_string(count), [](const auto&) {}, [&](const auto& made) { offered += !!made; });
        for (std::size_t count = 0; count < SDStreamManager::connectionsMax; ++count)
            manager->openStream(toPhone, [&](const auto& stream) { opened += !!stream; });
    });
    world.advance(20s);
    EXPECT_EQ(offered, SDStreamManager::servicesPerProcessMax);
    EXPECT_EQ(opened, SDStreamHandler::perProcessMax);
    EXPECT_TRUE(offer(desk));
    open(desk, toTablet);
    EXPECT_EQ(desk.events, Texts{"open"});
}

TEST_F(Companion, OnlyTheSameAccountWithTheTokenGetsAStream) {
    Side &bob = addSide("bob", "bob@example.com"), &nobody = addSide("nobody", "");
    EXPECT_EQ(offer(nobody).error().code, kSFStatusNoAccount);
    const Dictionary ticket = *offer(phone);
    Dictionary guessed = ticket;
    guessed["token"] = std::string(64, '0');
    open(bob, ticket);
    open(nobody, ticket);
    open(desk, guessed);
    for (const Side* side : {&bob, &nobody, &desk}) EXPECT_EQ(side->events, Texts{"failed"});

    // Bob again, who now trusts any server; and enough silent strangers to fill every place.
    std::vector<std::unique_ptr<Stream>> strangers;
    std::vector<Subscription> attempts;
    std::size_t bytesForBob = 0;
    bob.app->run([&] {
        for (std::size_t count = 0; count <= SDStreamManager::connectionsMax; ++count)
            attempts.push_back(Network::current()->connect(
                {"phone", SDStreamManager::usualPort}, {}, SFMainQueue(),
                [&](Result<NetworkConnection> made) { strangers.push_back(std::move(made->stream)); }));
    });
    world.advance(1s);
    std::optional<SDCompanionStream> forged;
    bob.app->run([&] {
        forged.emplace(TlsStream::connect(std::move(strangers.back()),
                                          {.trust = [](const auto&) { return true; },
                                           .identity = [&] { return accounts.identityOf({"bob@example.com"}); }})
                           .stream);
        forged->start(SFMainQueue(), {[&] { return ++bytesForBob, false; }, {}, [](const Error&) {}});
        forged->send(SDCompanionStream::Type::request, ticket);
    });
    world.advance(1s);
    EXPECT_EQ(bytesForBob, 0u);
    EXPECT_EQ(phone.events, Texts{});

    open(desk, ticket);
    EXPECT_EQ(desk.events, (Texts{"failed", "open"}));
    bob.app->run([&] { forged.reset(), strangers.clear(), attempts.clear(); });

    phone.app->run([&] { phone.manager->withdrawService("notes"); });
    world.settle();
    open(desk, ticket);
    EXPECT_EQ(desk.events, (Texts{"failed", "open", "failed"}));
}

TEST_F(Companion, WhoeverTakesAServicesPlaceIsNotToldTheToken) {
    const Dictionary ticket = *offer(phone);
    phone.app->run([&] { phone.manager->withdrawService("notes"); });
    world.settle();

    TestProgram& impostor = *addSide("bob", "bob@example.com").app;
    int calls = 0, requests = 0;
    std::unique_ptr<SDCompanionStream> stream;
    Network::Listener listener;
    std::unique_ptr<Publication> publication;
    impostor.run([&] {
        const auto answer = [&](NetworkConnection connection) {
            ++calls;
            const TlsContext tls = *TlsContext::server(accounts.identityOf({"bob@example.com"}));
            stream = std::make_unique<SDCompanionStream>(TlsStream::accept(std::move(connection.stream), tls).stream);
            stream->start(SFMainQueue(), {[] { return true; }, [&](auto...) { ++requests; }, [](const Error&) {}});
        };
        listener = *Network::current()->listen(0, "", SFMainQueue(), answer);
        const ServiceInstance instance{ticket.get("name", ""), std::string(kSDCompanionServiceType), "local"};
        publication = *ServiceDiscovery::current()->publish(instance, listener.port, {}, 0, [](const Error&) {});
    });
    open(desk, ticket);
    EXPECT_EQ(desk.events, Texts{"failed"});
    EXPECT_EQ(std::pair(calls, requests), std::pair(1, 0));
    impostor.run([&] { stream = nullptr, listener = {}, publication = nullptr; });
}

TEST_F(Companion, EachEndHearsOnceHowItsStreamHasEnded) {
    const auto close = [](Side& side) { side.app->run([&] { side.stream->close(); }); };
    const Texts closed{"open", "closed"}, cut{"open", "cut"};
    const struct {
        const char* name;
        std::function<void(Side&)> happens;
        Texts there, atDesk;
    } cases[] = {
        {"one-closes", close, closed, closed},
        {"both-close", [&](Side& side) { close(side), close(desk); }, closed, closed},
        {"network", [&](Side&) { network.resetConnections("desk"); }, cut, cut},
        {"daemon", [](Side& side) { side.daemon->restart(); }, cut, cut},
        {"sign-out", [](Side& side) { side.device->setFact(facts::accountName, ""); }, cut, cut},
        {"client", [](Side& side) { side.app->kill(); }, {"open"}, cut},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Side& side = addSide(c.name, "ann@example.com");
        open(desk, *offer(side));
        c.happens(side);
        world.advance(20s);
        EXPECT_EQ(side.events, c.there);
        EXPECT_EQ(std::exchange(desk.events, {}), c.atDesk);
        EXPECT_EQ(network.connectionsOpen(), 0);
    }
}

struct CompanionEndpoint : testing::Test {
    void addRows(CoreRegistry& registry) {
        registry.companionObjects.push_back(
            {CompanionRow::Kind::unlockManager, [this](const CompanionRow::Request& request) {
                 finishers.push_back(request.finished);
                 const auto target = kondu::makeTarget(
                     [this](const kondu::Call& call) { notes.push_back(call.connection->peer().bundle); });
                 return CompanionRow::Object{target, [this] { notes.push_back("cleaned up"); }};
             }});
        keepInProgram(NotificationCenter::current()->observe(kStatusVelmarIDChanged, [this](const Notification& note) {
            notes.push_back(AccountChange::in(note).before + '>' + AccountChange::in(note).after);
        }));
    }
    Texts notesAfter(const std::function<void(SFCompanionProtocol&)>& call) {
        call(*connection.remote<SFCompanionProtocol>());
        world.advance(20s);
        return std::exchange(notes, {});
    }

    Texts notes;
    std::vector<Task> finishers;
    TestWorld world;
    TestDevice& phone = world.addDevice();
    TestProgram& daemon = installConveyd(phone, {[this](CoreRegistry& registry) { addRows(registry); }});
    TestProgram& app = phone.client({.identifier = "app"});
    kondu::Connection& connection =
        *app.keep(kondu::Connection::toService(std::string(kSFCompanionServiceName), app.program().mainQueue));
};

TEST_F(CompanionEndpoint, HandsOutSoManyObjectsAndCleansThemUpOnce) {
    const auto use = [this](const std::shared_ptr<kondu::Target>& object, const Error& error) {
        object ? object->receive({"anything"}) : notes.push_back(std::to_string(error.code));
    };
    EXPECT_EQ(notesAfter([&](auto& endpoint) { endpoint.createHotspotSessionForClientProxy(nullptr, use); }),
              Texts{"-6735"});
    const auto createUnlock = [&](SFCompanionProtocol& endpoint) { endpoint.createUnlockManagerWithReply(use); };
    for (std::size_t count = 0; count < SDConnectionManager::objectsOfAKindMax; ++count)
        EXPECT_EQ(notesAfter(createUnlock), Texts{"app"});
    EXPECT_EQ(notesAfter(createUnlock), Texts{"12"});
    finishers[0]();
    finishers[1]();
    EXPECT_EQ(notesAfter(createUnlock), Texts{"app"});
    EXPECT_EQ(notesAfter([&](auto&) { connection.invalidate(); }),
              Texts(SDConnectionManager::objectsOfAKindMax - 1, "cleaned up"));
}

TEST_F(CompanionEndpoint, ToldOfAnAccountItBelievesOnlyTheAccountStore) {
    const auto signedIn = [](SFCompanionProtocol& endpoint) { endpoint.velmarAccountSignedIn({}); };
    const auto signedOut = [](SFCompanionProtocol& endpoint) { endpoint.velmarAccountSignedOut({}); };
    const auto restart = [this](auto&) { daemon.restart(); };
    EXPECT_EQ(notesAfter(signedIn), Texts{});
    phone.setFact(facts::accountName, "ann");
    EXPECT_EQ(notesAfter(signedIn), Texts{">ann"});
    EXPECT_EQ(notesAfter(signedIn), Texts{});
    EXPECT_EQ(notesAfter(signedOut), Texts{});
    phone.setFact(facts::accountName, "bob");
    EXPECT_EQ(notesAfter(signedIn), Texts{"ann>bob"});
    EXPECT_EQ(notesAfter(restart), Texts{});
    EXPECT_EQ(notesAfter([&](auto&) { phone.setFact(facts::accountName, "cy"); }), Texts{"bob>cy"}) << "nobody tells";
    EXPECT_EQ(notesAfter(restart), Texts{}) << "or what was made for the new account would be deleted";
    phone.setFact(facts::accountName, "");
    EXPECT_EQ(notesAfter(restart), Texts{"cy>"}) << "the one that it has missed";
    EXPECT_EQ(notesAfter(restart), Texts{});
}

}  // namespace
