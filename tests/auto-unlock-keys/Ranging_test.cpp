#include <gmock/gmock.h>

#include "Daemon/auto-unlock-keys/SDAutoUnlockWiFiRequest.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/ether/Client.h"
#include "platform/ether/TapMessages.h"
#include "platform/settings/RadioFacts.h"
#include "platform/wifi/LinkInformation.h"
#include "platform/wifi/RangingMessages.h"
#include "tests/neighbourhood/TestNeighbourhood.h"

namespace {

namespace ranging = ether::ranging;
using testing::ElementsAre;
using Texts = std::vector<std::string>;

const SecureBytes rangingKey(64, 0x5a);

// One device's request for a link to another.
struct End {
    enum class Role { measures, measuresAsDriver, answers };

    End(TestProgram& program, TestProgram& peer, Role role, const SecureBytes& key = rangingKey) : program(program) {
        const Dictionary info = *peer.run([] { return SDStatusMonitor::sharedMonitor()->zplkInfo(); });
        const Bytes address = info.get(kZPLKMacAddressKey, Bytes());
        wifi::RangingPeer form = wifi::SecurePeer{address, key};
        if (role == Role::measuresAsDriver)
            form = Dictionary{{kRangingStationMacKey, address}, {kRangingKeyKey, Bytes(key.begin(), key.end())}};

        request = program.run([] { return std::make_shared<SDAutoUnlockWiFiRequest>(); });
        request->zplkInfo = info;
        request->rangingIntiator = role != Role::answers;
        request->setRangingPeer({form, address});
        request->queueAvailableHandler = [](const auto& start) { start(true); };
        request->zplkStartedHandler = [this](int error) { heard.push_back("started " + std::to_string(error)); };
        request->rangingCompletedHandler = [this](const wifi::RangingResults& results, const Error& error) {
            heard.push_back(error ? "error " + std::to_string(error.code) : textOf(results.at(0)));
        };
        request->setInvalidationHandler([this] { heard.push_back("ended"); });
        program.run([&] { request->activateWithCompletion({}); });
        program.device.world.settle();
    }

    ~End() {
        program.run([&] { request->invalidate(); });
        program.device.world.settle();
    }

    static std::string textOf(const wifi::RangingResult& result) {
        if (const auto* measured = std::get_if<wifi::Measurement>(&result))
            return formatText("%.2f %s", measured->distance, measured->shouldUnlock ? "YES" : "NO");
        const Dictionary& entries = std::get<Dictionary>(result);
        return formatText("%.2f status %d", entries.get(kRangingDistanceKey, -1.0), entries.get(kRangingStatusKey, -1));
    }

    TestProgram& program;
    std::shared_ptr<SDAutoUnlockWiFiRequest> request;
    Texts heard;
};

struct Ranging : testing::Test, TestNeighbourhood {
    using enum End::Role;

    // A channel that says what the test likes, and hands on what it hears.
    ether::Client& rawEnd(TestProgram& program, const TestProgram& peer,
                          std::function<void(const ether::Frame&)> heard) {
        ether::Client& client = *program.keep(program.run([&] {
            return std::make_unique<ether::Client>(ether::ServiceID::ranging, program.program().mainQueue,
                                                   ether::Client::Handlers{.received = heard});
        }));
        world.settle();
        program.run([&] { client.send(ranging::Start{wifi::linkAddressOf(idOf(peer.device))}); });
        world.settle();
        return client;
    }

    TestProgram& desk = addDevice("Desk", {"computer"}).client();
    TestProgram& watch = addDevice("Watch", {"watch"}).client();
};

TEST_F(Ranging, GivesTheDistanceAndNeverShowsTheKey) {
    std::vector<Bytes> tapped;
    ether::Client& tap = *desk.keep(desk.run([&] {
        const auto note = [&](const ether::Frame& frame) {
            if (const auto carried = frame.as<ether::tap::Carried>()) tapped.push_back(carried->payload.value());
        };
        return std::make_unique<ether::Client>(ether::ServiceID::tap, desk.program().mainQueue,
                                               ether::Client::Handlers{.received = note});
    }));
    world.settle();
    desk.run([&] { tap.send(ether::tap::Listen{true}); });

    const std::tuple<double, End::Role, const char*> cases[] = {{1, measures, "1.00 YES"},
                                                                {2.99, measures, "2.99 YES"},
                                                                {3, measures, "3.00 NO"},
                                                                {7, measuresAsDriver, "7.00 status 0"}};
    for (const auto& [metres, role, wanted] : cases) {
        setDistance(desk.device, watch.device, metres);
        const End initiator(desk, watch, role), responder(watch, desk, answers);
        EXPECT_THAT(initiator.heard, ElementsAre("started 0", wanted));
        EXPECT_THAT(responder.heard, ElementsAre("started 0"));
    }
    EXPECT_EQ(std::set(tapped.begin(), tapped.end()).size(), 8u) << "a new question and a new answer each time";
    for (const Bytes& payload : tapped) EXPECT_THAT(toHex(payload), testing::Not(testing::HasSubstr("5a5a5a5a")));
}

TEST_F(Ranging, AnotherKeyGivesNoDistance) {
    const End initiator(desk, watch, measures), responder(watch, desk, answers, SecureBytes(64, 1));
    world.advance(14900ms);
    EXPECT_THAT(initiator.heard, ElementsAre("started 0"));
    world.advance(100ms);
    EXPECT_THAT(initiator.heard, ElementsAre("started 0", "error 60"));
    EXPECT_EQ(initiator.request->wifiRangingError().code, 60);
}

TEST_F(Ranging, AsksUntilItIsAnsweredButTakesNoOldAnswerAndNoClaimedDistance) {
    setDistance(desk.device, watch.device, 9);
    Bytes challenge, proof;
    int questions = 0;
    for (const char* wanted : {"9.00 NO", "error 60"}) {
        ether::Client& responder = rawEnd(watch, desk, [&](const ether::Frame& frame) {
            if (const auto question = frame.as<ranging::Question>()) ++questions, challenge = question->challenge;
        });
        const End initiator(desk, watch, measures);
        world.advance(1s);
        if (proof.empty()) proof = ranging::proofOf(rangingKey, challenge, idOf(desk.device), idOf(watch.device));
        watch.run([&] { responder.send(ranging::Answer{proof, 0.5}); });
        world.advance(15s);
        EXPECT_THAT(initiator.heard, ElementsAre("started 0", wanted));
        EXPECT_GT(std::exchange(questions, 0), 1);
    }
}

TEST_F(Ranging, ANearDeviceThatPassesTheQuestionOnGainsNothing) {
    TestProgram& relay = addDevice("Relay", {"phone"}).client();
    setDistance(desk.device, watch.device, 25);
    ether::Client *toDesk = nullptr, *toWatch = nullptr;
    int answersPassed = 0;
    toDesk = &rawEnd(relay, desk, [&](const ether::Frame& frame) {
        if (const auto question = frame.as<ranging::Question>()) toWatch->send(*question);
    });
    toWatch = &rawEnd(relay, watch, [&](const ether::Frame& frame) {
        if (const auto answer = frame.as<ranging::Answer>()) answersPassed += toDesk->send(*answer);
    });

    const End responder(watch, relay, answers), initiator(desk, relay, measures);
    world.advance(15s);
    EXPECT_GT(answersPassed, 0);
    EXPECT_THAT(initiator.heard, ElementsAre("started 0", "error 60"));
}

TEST_F(Ranging, TheLinkWaitsForANearPeerAndEndsWithEitherSide) {
    const std::pair<const char*, Task> ends[] = {
        {"goes far", [&] { setDistance(desk.device, watch.device, 31); }},
        {"loses its Wi-Fi", [&] { watch.device.setFact(facts::wifi, false); }},
        {"dies", [&] { watch.restart(); }},
    };
    for (const auto& [name, end] : ends) {
        SCOPED_TRACE(name);
        watch.device.setFact(facts::wifi, true);
        setDistance(desk.device, watch.device, 31);
        const End initiator(desk, watch, measures), responder(watch, desk, answers);
        EXPECT_TRUE(initiator.heard.empty());
        setDistance(desk.device, watch.device, 2);
        end();
        world.settle();
        EXPECT_THAT(initiator.heard, ElementsAre("started 0", "2.00 YES", "ended"));
    }

    const End waiting(desk, watch, measures);
    desk.device.setFact(facts::wifi, false);
    EXPECT_THAT(waiting.heard, ElementsAre("started 50"));
    EXPECT_FALSE(desk.run([] { return SDStatusMonitor::sharedMonitor()->zplkInfo(); }));
}

}  // namespace
