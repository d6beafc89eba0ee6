/*
 * Tests the launcher together with the programs' lines in a simulated world that has its own
 * clock, so hours pass without waiting. A test installs programs on a device, runs code inside
 * them with run(), moves the world with settle() or advance(), and then checks answers, start
 * times and exit statuses. Clients note what happens to them in Call records, and most services
 * answer through echo().
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <csignal>

#include "platform/kondu/LauncherLine.h"
#include "platform/launch/LaunchEvents.h"
#include "platform/launch/Supervisor.h"
#include "platform/queues/Signals.h"
#include "platform/queues/ThreadShortage.h"
#include "platform/testing/TestWorld.h"

namespace {

using kondu::LauncherLine;
using Texts = std::vector<std::string>;

// Answers a client's first bytes with themselves and hangs up, inside a transaction.
void echo(std::unique_ptr<Stream> accepted, const kondu::Peer&) {
    Stream& stream = *keepInProgram(std::move(accepted));
    // The transaction that came with the waiting client ends when this function returns, so the
    // conversation needs its own to keep the program from ending before the answer is out.
    auto& transaction = keepInProgram(LauncherLine::current()->beginTransaction());
    stream.received = [&](std::string_view text) {
        stream.write(toBytes(text));
        stream.finish();
        transaction.cancel();
        return text.size();
    };
    stream.ended = [] {};
    stream.closed = [](const Error&) {};
    stream.start(Program::current().mainQueue);
}

// The subscription is kept for the program's life, since dropping it would end the listening.
void serveEcho() { keepInProgram(*LauncherLine::current()->listen("echo", echo)); }

// `ended` covers a normal end of the stream as well as an error, while `refused` is set by the
// launcher's refusal alone.
struct Call {
    std::string answer;
    bool ended = false, refused = false;
};

class LauncherTest : public testing::Test {
protected:
    // Starts a call and returns its record, which the stream's handlers fill in later. A service
    // name also gets a refusal handler; an endpoint has none, so its failure shows as an ended
    // call without an answer.
    Call& call(TestProgram& client, std::variant<std::string, Endpoint> target = "echo") {
        Call& call = calls.emplace_back();
        client.run([&] {
            const auto line = LauncherLine::current();
            Stream& stream = *keepInProgram(target.index() == 0
                                                ? line->connect(std::get<0>(target), [&call] { call.refused = true; })
                                                : line->connect(std::get<1>(target)));
            stream.received = [&call](std::string_view text) {
                call.answer += text;
                return text.size();
            };
            stream.ended = [&call] { call.ended = true; };
            stream.closed = [&call](const Error&) { call.ended = true; };
            stream.start(Program::current().mainQueue);
            stream.write(toBytes("hello"));
        });
        return call;
    }
    Call& settledCall(TestProgram& client, std::variant<std::string, Endpoint> target = "echo") {
        Call& made = call(client, std::move(target));
        world.settle();
        return made;
    }
    double seconds() { return toSeconds(world.engine.now() - begin); }

    // A list, because handlers and tests hold references to its elements while further calls are
    // added.
    std::list<Call> calls;
    Texts story;
    std::vector<double> startTimes;
    // Declared after the records above and therefore destroyed before them, so handlers in the
    // world do not outlive what they write to.
    TestWorld world;
    const Instant begin = world.engine.now();
    TestDevice& phone = world.addDevice();
    TestProgram& app = phone.client({.identifier = "app"});
};

// Installing alone starts nothing; the first call does. The service listens after 5 s, so the
// client is still waiting at 4 s and has its answer at 5 s. The idle timeout of 1 s does not end
// the service meanwhile, as the waiting client holds a transaction, hence a single start.
TEST_F(LauncherTest, startsAServiceForItsFirstClientWhoWaitsUntilItListens) {
    TestProgram& service = phone.install({.identifier = "service", .services = {"echo"}, .idleTimeout = 1s},
                                         [] { Program::current().mainQueue->after(5s, serveEcho); });
    world.settle();
    EXPECT_FALSE(service.running());

    const Call& early = call(app);
    world.advance(4s);
    EXPECT_FALSE(early.ended);
    world.advance(1s);
    EXPECT_EQ(early.answer, "hello");
    EXPECT_FALSE(early.refused);
    EXPECT_EQ(service.starts(), 1);

    const Call& unknown = settledCall(app, "nothing");
    EXPECT_TRUE(unknown.refused && unknown.ended);
}

// The app's manifest lists no service, so it may not listen at all. The service may, but serveEcho
// has taken the name already, so its second attempt finds it in use.
TEST_F(LauncherTest, onlyTheManifestGivesANameAndOnlyOnce) {
    TestProgram& service = phone.install({.identifier = "service", .services = {"echo"}}, serveEcho);
    const auto listen = [] { return LauncherLine::current()->listen("echo", echo).error().code; };
    EXPECT_EQ(app.run(listen), posix::notPermitted);
    EXPECT_EQ(service.run(listen), posix::addressInUse);
}

// The first caller has a manifest and the second has none. The listener must see the rights of the
// former, and for the latter an empty bundle, no entitlements and no sandbox, yet a token of its
// own.
TEST_F(LauncherTest, tellsTheServiceWhoCalls) {
    const auto peers = std::make_shared<std::vector<kondu::Peer>>();
    phone.install({.identifier = "service", .services = {"echo"}}, [peers] {
        keepInProgram(*LauncherLine::current()->listen("echo", [peers](auto, auto peer) { peers->push_back(peer); }));
    });
    TestProgram& boxed = phone.client(
        {.identifier = "boxed", .entitlements = {{"level", 3}}, .sandboxed = true, .deniedOperations = {"post"}});
    settledCall(boxed);
    settledCall(phone.client());

    ASSERT_EQ(peers->size(), 2u);
    const kondu::Peer &first = peers->front(), &nobody = peers->back();
    EXPECT_EQ(first.bundle, "boxed");
    EXPECT_EQ(first.entitlements.get("level", 0), 3);
    EXPECT_TRUE(first.sandboxed && first.isDenied("post"));
    EXPECT_EQ(first.auditToken(), boxed.peer().auditToken());
    EXPECT_TRUE(nobody.bundle.empty() && nobody.entitlements.empty() && !nobody.sandboxed);
    EXPECT_NE(nobody.auditToken(), first.auditToken());
}

TEST_F(LauncherTest, anEndpointLastsAsLongAsItsListenerAndItsOwner) {
    TestProgram& owner = phone.client();
    const auto listen = [&]() -> auto& {
        // The result holds the listening subscription, so it is kept in the owner until that
        // restarts.
        return owner.keep(owner.run([] { return LauncherLine::current()->listen(echo); }));
    };
    auto& cancelled = listen();
    const Endpoint endpoint = listen().endpoint;
    cancelled.listening.cancel();

    // Cancelling one anonymous listener must leave the other in service. After the restart the
    // remaining endpoint fails too, because its listener went with the owner's earlier life.
    EXPECT_EQ(settledCall(app, endpoint).answer, "hello");
    const Call& toCancelled = settledCall(app, cancelled.endpoint);
    owner.restart();
    for (const Call& failed : {toCancelled, settledCall(app, endpoint)})
        EXPECT_TRUE(failed.ended && failed.answer.empty());
}

TEST_F(LauncherTest, restartsByHowTheLifeEnded) {
    struct Case {
        const char* name;
        Duration life;
        int status;
        std::vector<double> starts;
    };
    // Early failures wait 1, 2, 4, 8, 16 and 32 s and then 60 s each time, so the starts run 0, 1,
    // 3, 7 up to 63, 123 and 183. A failure after 10 s of life brings no delay, nor does status 0
    // after 2 s. With status 0 at once, two restarts are immediate and the next ones wait 1 and 2
    // s.
    const Case cases[] = {
        {"early failures", 0s, 1, {0, 1, 3, 7, 15, 31, 63, 123, 183}},
        {"late failures", 10s, 1, {0, 10, 20, 30}},
        {"status 0", 2s, 0, {0, 2, 4, 6, 8}},
        {"status 0 in a loop", 0s, 0, {0, 0, 0, 1, 3}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        // The world's clock runs on from case to case, so start times are measured from the
        // beginning of each.
        const double before = seconds();
        TestDevice& device = world.addDevice();
        device.install({.identifier = "daemon", .keepAlive = true}, [&] {
            startTimes.push_back(seconds() - before);
            Program::current().mainQueue->after(c.life, [&] { Program::current().exit(c.status); });
        });
        world.advance(fromSeconds(c.starts.back()));
        EXPECT_EQ(std::exchange(startTimes, {}), c.starts);
        // Without this the daemon would go on restarting during the next case and add its starts
        // to that list, through references to variables that are gone.
        device.stop();
    }
}

// Covers four reasons to start: loading, being kept alive, a notify name and a waiting client.
// None may be forgotten when the first attempt fails.
TEST_F(LauncherTest, triesAgainIfTheSystemHasNoProcessAtFirst) {
    TestDevice& device = world.addDevice();
    std::optional<ThreadShortage> shortage(device.device);
    const TestProgram* programs[] = {&device.install({.identifier = "loaded", .runAtLoad = true}),
                                     &device.install({.identifier = "kept", .keepAlive = true}),
                                     &device.install({.identifier = "woken", .notifyNames = {"wake"}})};
    device.install({.identifier = "service", .services = {"echo"}}, serveEcho);
    device.post("wake");
    const Call& waiting = settledCall(device.client());
    EXPECT_FALSE(waiting.ended);
    // The first pass finds nothing running, ends the shortage and gives the launcher a second to
    // try again. The second pass finds all three running; its own reset has nothing left to end.
    for (const bool isLater : {false, true}) {
        for (const TestProgram* program : programs)
            EXPECT_EQ(program->running(), isLater) << program->manifest.identifier;
        shortage.reset();
        world.advance(1s);
    }
    EXPECT_EQ(waiting.answer, "hello");
}

TEST_F(LauncherTest, aCrashHandsWaitingClientsToTheNextLifeAfterTheDelay) {
    // This service never listens by itself, so its client stays unconfirmed and survives the kill.
    TestProgram& service = phone.install({.identifier = "service", .services = {"echo"}});
    const Call& waiting = settledCall(app);
    service.kill();
    // This client comes while the service is down and must not shorten the delay: nothing runs at
    // 999 ms, and the new life begins at 1 s. Both clients are then served there, hence two
    // hellos.
    const Call& later = call(app);
    world.advance(999ms);
    EXPECT_FALSE(service.running() || waiting.ended);
    world.advance(1ms);
    ASSERT_TRUE(service.running());
    service.run(serveEcho);
    world.settle();
    EXPECT_EQ(waiting.answer + later.answer, "hellohello");

    service.kill();
    // Nobody is waiting any more and the manifest does not keep the service alive, so even an hour
    // brings no new start.
    world.advance(1h);
    EXPECT_FALSE(service.running()) << "confirmed clients are not delivered again";
}

TEST_F(LauncherTest, turnsClientsAwayBeyondTheBound) {
    phone.install({.identifier = "deaf", .services = {"echo"}});
    // The loop makes waitingMax + 1 calls to a service that never listens. The bound itself is
    // still allowed, so exactly one call ends.
    for (std::size_t count = 0; count <= launch::Supervisor::waitingMax; ++count) call(app);
    world.settle();
    EXPECT_EQ(std::ranges::count(calls, true, &Call::ended), 1);
}

TEST_F(LauncherTest, endsAnIdleProgramOnlyWithoutTransactionsAndTellsItFirst) {
    TestProgram& service = phone.install({.identifier = "service", .idleTimeout = 10s}, [&] {
        keepInProgram(LauncherLine::current()->onTerminationImminent([&] { story.push_back("imminent"); }));
    });
    Subscription transaction = service.run([] { return LauncherLine::current()->beginTransaction(); });
    // Much longer than the timeout of 10 s, yet the open transaction holds the program. Idle time
    // counts from the cancel: 9 s later it still runs, and at 10 s it is told and exits with 0.
    world.advance(63s);
    transaction.cancel();
    world.advance(9s);
    EXPECT_TRUE(service.running() && story.empty());
    world.advance(1s);
    EXPECT_EQ(story, Texts{"imminent"});
    EXPECT_EQ(service.exitStatuses(), std::vector{0});
}

TEST_F(LauncherTest, stopAnnouncesThenSendsTermThenKill) {
    TestProgram& plain = phone.install({.identifier = "plain", .keepAlive = true});
    TestProgram& stubborn = phone.install({.identifier = "stubborn", .runAtLoad = true}, [&] {
        Program& program = Program::current();
        // Notes the time of both the announcement and SIGTERM. The handler does not exit, so only
        // SIGKILL can end this program.
        const Task note = [&] { startTimes.push_back(seconds()); };
        keepInProgram(LauncherLine::current()->onTerminationImminent(note));
        keepInProgram(program.shared<Signals>()->handle(SIGTERM, program.mainQueue, note));
    });
    world.settle();
    phone.stop();
    // The announcement comes at 0 s, SIGTERM at 3 s and SIGKILL at 6 s. The plain program has no
    // handler, so SIGTERM ends it with 128 + 15 = 143, while the stubborn one reports 128 + 9 =
    // 137.
    EXPECT_EQ(startTimes, (std::vector<double>{0, 3}));
    EXPECT_EQ(seconds(), 6);
    EXPECT_EQ(plain.exitStatuses(), std::vector{128 + SIGTERM});
    EXPECT_EQ(stubborn.exitStatuses(), std::vector{128 + SIGKILL});
}

TEST_F(LauncherTest, aNotifyNameStartsAProgramAndReachesIt) {
    TestProgram& agent = phone.install({.identifier = "agent", .notifyNames = {"wake"}, .idleTimeout = 5s}, [&] {
        // The handler comes a second after the start, so the event that caused the start has to
        // wait for it.
        Program::current().mainQueue->after(1s, [&] {
            keepInProgram(handleLaunchEvents(Program::current().mainQueue,
                                             [&](const LaunchEvent& event) { story.push_back(event.name); }));
        });
    });
    phone.post("other");
    EXPECT_FALSE(agent.running());
    phone.post("wake");
    // Long enough for the idle timeout of 5 s to end the agent. The single entry and single exit
    // show that the event came once and did not start the agent again.
    world.advance(1min);
    EXPECT_EQ(story, Texts{"wake"});
    EXPECT_EQ(agent.exitStatuses(), std::vector{0});
}

TEST(LauncherOrders, aServiceThatEndsWheneverItIsIdleLosesNoClient) {
    // Each seed gives the world another order of events, to catch a client that arrives just as
    // the service agrees to end.
    for (std::uint64_t seed = 1; seed <= 30; ++seed) {
        SCOPED_TRACE(seed);
        int answers = 0;
        // Declared before the world because streams in it call this function by reference.
        std::function<void(int)> callAgain;
        TestWorld world(seed);
        TestDevice& phone = world.addDevice();
        TestProgram& service = phone.install({.identifier = "service", .services = {"echo"}}, [] {
            serveEcho();
            LauncherLine::current()->endWhenIdle();
        });
        callAgain = [&](int left) {
            Stream& stream = *keepInProgram(LauncherLine::current()->connect("echo"));
            stream.received = [&, left](std::string_view text) {
                // One byte is sent and echoed, so a call counts once. The next call starts from
                // inside the answer, while the service is about to become idle.
                ++answers;
                if (left > 1) callAgain(left - 1);
                return text.size();
            };
            stream.ended = [] {};
            stream.closed = [](const Error&) {};
            stream.start(Program::current().mainQueue);
            stream.write(toBytes("x"));
        };
        for (int client = 0; client < 2; ++client) phone.client().run([&] { callAgain(10); });
        world.settle();
        // Two clients with chains of ten calls make 20 answers. More than one start proves that
        // the service really ended in between.
        EXPECT_EQ(answers, 20);
        EXPECT_GT(service.starts(), 1);
        EXPECT_FALSE(service.running());
    }
}

}  // namespace
