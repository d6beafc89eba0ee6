#include "Daemon/auto-unlock-keys/SDAutoUnlockWiFiManager.h"

#include <gmock/gmock.h>

#include "platform/settings/DeviceClasses.h"
#include "platform/settings/RadioFacts.h"
#include "platform/testing/Seeds.h"
#include "platform/testing/TestWorld.h"
#include "platform/wifi/TestPeerRadio.h"

namespace {

using Answer = wifi::TestPeerRadio::Answer;
using testing::ElementsAre;
using Texts = std::vector<std::string>;

struct Air {
    int refusal = 0, startError = 0;
    wifi::PeerRadio::Network network = 1;
    bool linked = false, answering = false;
    int overlaps = 0;
    std::function<void(int)> lose;
    wifi::TestPeerRadio::Fate fate = [](Answer) { return 1s; };
};

// Answers at once. A measurement gives the number that its link was started with.
struct InstantRadio final : wifi::PeerRadio {
    explicit InstantRadio(Air& air) : air(air) {}

    int ZPLKDeviceStartNetwork(const Dictionary& linkInfo, LinkHandlers handlers) override {
        if (air.refusal) return air.refusal;
        air.overlaps += std::exchange(air.linked, true);
        air.lose = handlers.lost;
        number = linkInfo.get("number", 0.0);
        handlers.started(air.network, air.startError);
        return 0;
    }
    int ZPLKDeviceStopNetwork(Network, std::function<void(int)> stopped) override {
        air.linked = false;
        stopped(0);
        return 0;
    }
    void startAnsweringPeers(const wifi::RangingPeer&) override { air.answering = true; }
    void stopAnsweringPeers() override { air.answering = false; }
    void measurePeers(const wifi::RangingPeer&, Duration, RangingCompletion completion) override {
        completion(wifi::RangingResults{wifi::Measurement{.distance = number}});
    }

    Air& air;
    double number = 0;
};

struct LinkWorld {
    using Request = std::shared_ptr<SDAutoUnlockWiFiRequest>;
    enum class Role { initiator, responder, declines };

    explicit LinkWorld(std::uint64_t seed = 0) : world(seed) {
        *applyDeviceClass(desk.device, "computer");
        program.run([&] {
            const auto makeRadio = [this](std::shared_ptr<Queue> queue) {
                return std::make_unique<wifi::TestPeerRadio>(queue, std::make_unique<InstantRadio>(air),
                                                             [this](Answer answer) { return air.fate(answer); });
            };
            program.program().publish<SDAutoUnlockWiFiManager>(std::make_shared<SDAutoUnlockWiFiManager>(makeRadio));
        });
    }
    ~LinkWorld() { air.lose = nullptr; }

    // Notes what it hears under its number.
    Request make(int number, Role role = Role::initiator) {
        Texts& notes = heard[number];
        const Request request = program.run([] { return std::make_shared<SDAutoUnlockWiFiRequest>(); });
        request->zplkInfo = Dictionary{{"number", number}};
        request->rangingIntiator = role == Role::initiator;
        request->queueAvailableHandler = [&notes, role](const auto& start) {
            notes.push_back("offered");
            start(role != Role::declines);
        };
        request->zplkStartedHandler = [&notes](int error) { notes.push_back("started " + std::to_string(error)); };
        request->peerFoundHandler = [&notes](bool found) { notes.push_back(found ? "found" : "not found"); };
        request->rangingStartedHandler = [&notes] { notes.push_back("ranging"); };
        request->rangingCompletedHandler = [&notes, own = request.get()](const auto& results, const Error&) {
            EXPECT_EQ(own->wifiRangingResults(), results);
            notes.push_back("measured " + std::to_string(int(std::get<wifi::Measurement>(results.at(0)).distance)));
        };
        request->setInvalidationHandler([&notes] { notes.push_back("invalidated"); });
        return request;
    }

    Request activate(Request request) {
        program.run([&] { request->activateWithCompletion([&](const Error& error) { refusal = error; }); });
        world.settle();
        return request;
    }

    void invalidate(const Request& request) {
        program.run([&] { request->invalidate(); });
        world.settle();
    }

    Air air;
    std::map<int, Texts> heard;
    Error refusal;
    TestWorld world;
    TestDevice& desk = world.addDevice("desk");
    TestProgram& program = desk.client();
};

struct WiFiRequests : testing::Test, LinkWorld {};

TEST_F(WiFiRequests, AreServedOneAtATimeAndHearTheirEventsInOrder) {
    const Request first = activate(make(1)), withdrawn = activate(make(2));
    activate(make(3, Role::declines));
    activate(activate(make(4, Role::responder)));
    invalidate(withdrawn);
    world.advance(5s);
    EXPECT_FALSE(air.answering);
    EXPECT_TRUE(heard[3].empty());

    invalidate(first);
    invalidate(first);
    EXPECT_TRUE(air.answering) << "before the link is up";
    world.advance(5s);
    program.run([&] { air.lose(posix::connectionReset); });
    world.advance(5s);

    EXPECT_THAT(heard[1], ElementsAre("offered", "started 0", "found", "ranging", "measured 1", "invalidated"));
    EXPECT_THAT(heard[2], ElementsAre("invalidated"));
    EXPECT_THAT(heard[3], ElementsAre("offered", "invalidated"));
    EXPECT_THAT(heard[4], ElementsAre("offered", "started 0", "invalidated"));
    EXPECT_FALSE(air.linked || air.answering || refusal);
}

TEST_F(WiFiRequests, OneWithoutLinkInformationIsRefused) {
    const Request request = make(1);
    request->zplkInfo.reset();
    activate(request);
    EXPECT_EQ(refusal, posixError(posix::invalidArgument, "Activate failed with invalid parameters"));
    EXPECT_THAT(heard[1], ElementsAre("invalidated"));
}

TEST(WiFiRequestsThatFail, AreToldWhyAndMakeWayAtOnce) {
    const std::pair<const char*, std::function<void(LinkWorld&)>> cases[] = {
        {"started 19", [](LinkWorld& link) { link.desk.setFact(facts::wifi, false); }},
        {"started 16", [](LinkWorld& link) { link.air.refusal = 16; }},
        {"started 50", [](LinkWorld& link) { link.air.startError = 50; }},
        {"started 5", [](LinkWorld& link) { link.air.network = wifi::PeerRadio::noNetwork; }},
    };
    for (const auto& [wanted, spoil] : cases) {
        LinkWorld link;
        spoil(link);
        const auto request = link.activate(link.make(1));
        link.activate(link.make(2, LinkWorld::Role::declines));
        link.world.advance(5s);
        link.invalidate(request);
        EXPECT_THAT(link.heard[1], ElementsAre("offered", wanted, "invalidated"));
        EXPECT_THAT(link.heard[2], ElementsAre("offered", "invalidated"));
    }
}

TEST(WiFiRequestsThatAreCancelled, KeepTheLinkUntilItsStartIsAnsweredOrOverdue) {
    struct Case {
        std::optional<Duration> answerAfter;
        int startError;
        Duration cancelAt, freeAt;
    };
    for (const Case& c : {Case{8s, 0, 2s, 8s}, {8s, 50, 2s, 8s}, {{}, 0, 2s, 30s}, {{}, 0, 31s, 31s}}) {
        LinkWorld link;
        link.air.fate = [&](Answer) { return c.answerAfter; };
        link.air.startError = c.startError;
        const Instant begin = link.world.engine.now();
        const auto request = link.activate(link.make(1));
        link.activate(link.make(2, LinkWorld::Role::declines));
        link.world.advance(c.cancelAt);
        link.invalidate(request);
        EXPECT_THAT(link.heard[1], ElementsAre("offered", "invalidated"));
        EXPECT_TRUE(link.world.advanceUntil([&] { return !link.heard[2].empty(); }, 60s));
        EXPECT_EQ(link.world.engine.now() - begin, c.freeAt);
    }
}

TEST(WiFiRequestsInAnyOrder, NoneHearsAnothersAnswerAndTheNextAlwaysGetsItsTurn) {
    const Seeds seeds(60);
    std::set<std::size_t> secondsEnds;
    for (std::uint64_t seed = seeds.first; seed <= seeds.last; ++seed) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        Random random(seed);
        const auto someTime = [&] { return std::chrono::milliseconds(random.below(random.below(3) ? 4000 : 45000)); };
        LinkWorld link(seed);
        link.air.fate = [&](Answer) { return random.below(5) ? std::optional<Duration>(someTime()) : std::nullopt; };

        const auto first = link.activate(link.make(1)), second = link.activate(link.make(2));
        link.activate(link.make(3, LinkWorld::Role::declines));
        link.world.advance(someTime());
        if (random.below(2)) link.program.run([&] { link.air.lose(posix::connectionReset); });
        link.invalidate(first);
        ASSERT_TRUE(link.world.advanceUntil([&] { return !link.heard[2].empty(); }, 31s));
        link.world.advance(someTime());
        EXPECT_NE(link.heard[2].back(), "invalidated") << "by the loss of the link before";
        link.invalidate(second);
        const std::size_t heardByThen = link.heard[2].size();
        link.world.advance(100s);

        for (const int number : {1, 2}) {
            Texts wanted{"offered", "started 0", "found", "ranging", "measured " + std::to_string(number)};
            wanted.resize(link.heard[number].size() - 1);
            wanted.push_back("invalidated");
            EXPECT_EQ(link.heard[number], wanted);
        }
        EXPECT_EQ(link.heard[2].size(), heardByThen);
        EXPECT_THAT(link.heard[3], ElementsAre("offered", "invalidated"));
        EXPECT_FALSE(link.air.overlaps || link.air.linked);
        secondsEnds.insert(heardByThen);
    }
    if (seeds.enoughForAllEnds) {
        EXPECT_THAT(secondsEnds, ElementsAre(2, 5, 6));  // while starting, while ranging, after the measurement
    }
}

}  // namespace
