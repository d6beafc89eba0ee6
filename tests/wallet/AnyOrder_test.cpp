#include <random>

#include "platform/plinthos/PlinthosServices.h"
#include "platform/testing/Seeds.h"
#include "tests/wallet/WalletWorld.h"
#include "wallet/ticketra/TKQAppDelegate.h"
#include "wallet/ticketra/TKQApplication.h"

namespace {

// The test gives the delegate its events itself, so that the home process can be late meanwhile.
struct SeededWallet : WalletWorld {
    explicit SeededWallet(std::uint64_t seed) : WalletWorld(seed), random(seed) {
        phone.setFact(facts::faceRecognition, true);
        send({ApplicationEvent::Kind::fetch});
    }

    void tell(const std::function<void(TKQAppDelegate&)>& event) {
        ticketra.run([&] { event(*static_cast<TKQApplication&>(Application::current()).delegate); });
    }

    void moveTo(ApplicationState next) {
        using enum ApplicationState;
        const ApplicationState before = std::exchange(state, next);
        if (before == next) return;
        if (before == background) tell(&TKQAppDelegate::applicationWillEnterForeground);
        if (before == active) tell(&TKQAppDelegate::applicationWillResignActive);
        if (next == active) tell(&TKQAppDelegate::applicationDidBecomeActive);
        if (next == background) tell(&TKQAppDelegate::applicationDidEnterBackground);
        if (next == active) routable = links.size();
        if (next == active && homeIsLate) ++activationsWhileLate;
    }

    void setHomeLate(bool late) {
        if (std::exchange(homeIsLate, late) == late) return;
        late ? screen.home.program().mainQueue->suspend() : screen.home.program().mainQueue->resume();
        if (!late && activationsWhileLate > 0)
            ends.insert(state != ApplicationState::active ? "arrives while inactive"
                        : activationsWhileLate > 1        ? "arrives in a new period"
                                                          : "arrives late");
        activationsWhileLate = 0;
    }

    void makeAMove() {
        switch (random() % 8) {
            case 0:
            case 1: return moveTo(ApplicationState::active);
            case 2: return moveTo(ApplicationState::inactive);
            case 3: return moveTo(ApplicationState::background);
            case 4: return setHomeLate(!homeIsLate);
            case 5: return world.advance(random() % 4 ? 300ms : 31s);
            case 6: addTicket(formatText(R"({"description": "%d"})", random() % 4)); return;
        }
        links.push_back(formatText("didn't understand URL wallet://link-%d", links.size()));
        tell([&](TKQAppDelegate& app) { app.applicationOpenURL(links.back().substr(links.back().find("wallet:"))); });
        if (state == ApplicationState::active) routable = links.size();
    }

    void expectAllInOrder() {
        setHomeLate(false);
        world.advance(WalletLocationAssertionGracePeriod);
        const int held = state == ApplicationState::active;
        for (const std::string thing : {"in-use assertion is ", "Button 2 is ", "suppression is "})
            EXPECT_EQ(phone.log->count(thing + "taken") - phone.log->count(thing + "released"), held) << thing;
        EXPECT_EQ(phone.log->count("ramping is allowed") - phone.log->count("ramping is no longer"), held);

        std::vector<std::string> routed;
        for (const LogEntry& entry : phone.log->entries())
            if (entry.text.starts_with("didn't understand")) routed.push_back(entry.text);
        EXPECT_EQ(routed, std::vector(links.begin(), links.begin() + routable));
        if (phone.log->contains("has expired")) ends.insert("the task expires");
    }

    std::mt19937_64 random;
    ApplicationState state = ApplicationState::background;
    bool homeIsLate = false;
    int activationsWhileLate = 0;
    std::vector<std::string> links;
    std::size_t routable = 0;
    std::set<std::string> ends;
};

TEST(AnyOrder, EachLinkIsRoutedOnceAndAnInactiveAppHoldsNothing) {
    const Seeds seeds(12);
    std::set<std::string> ends;
    for (std::uint64_t seed = seeds.first; seed <= seeds.last; ++seed) {
        SCOPED_TRACE(formatText("seed %d", seed));
        SeededWallet run(seed);
        for (int round = 0; round < 5; ++round) {
            for (int move = 0; move < 12; ++move) run.makeAMove();
            run.expectAllInOrder();
        }
        ends.merge(run.ends);
    }
    if (seeds.enoughForAllEnds) EXPECT_EQ(ends.size(), 4u) << testing::PrintToString(ends);
}

}  // namespace
