/*
 * Drives the wallet app with seeded random moves and checks what must hold whatever their order.
 * One test mixes tickets, cards, payments, removals and device trouble, then compares what the app
 * shows with a second wallet that got just the acknowledged changes, undisturbed. The other feeds
 * life cycle events and links straight to the delegate, while the home program may be stalled, and
 * reads the results from the log. Both collect the outcomes they met, so that with enough seeds
 * they also prove that the rare ones occurred.
 */
#include <random>

#include "platform/passes/PassLibrary.h"
#include "platform/plinthos/HomeFacts.h"
#include "platform/plinthos/PlinthosServices.h"
#include "platform/testing/Misfortunes.h"
#include "platform/testing/Seeds.h"
#include "tests/wallet/WalletWorld.h"
#include "wallet/ticketra/TKQAppDelegate.h"
#include "wallet/ticketra/TKQApplication.h"

namespace {

// The test gives the delegate its events itself, so that the home process can be late meanwhile.
struct SeededWallet : WalletWorld {
    explicit SeededWallet(std::uint64_t seed) : WalletWorld(seed), random(seed) {
        phone.setFact(facts::faceRecognition, true);
        // The fetch launches the app in the background, so that tell finds a delegate and the
        // initial state is true.
        send({ApplicationEvent::Kind::fetch});
    }

    void tell(const std::function<void(TKQAppDelegate&)>& event) {
        ticketra.run([&] { event(*static_cast<TKQApplication&>(Application::current()).delegate); });
    }

    // Turns a change of state into delegate callbacks: background to active gives
    // willEnterForeground and didBecomeActive, active to background gives willResignActive and
    // didEnterBackground. Links that came while the app was not active have to wait, so activation
    // makes all links so far routable.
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

    // Stalls or resumes the home program's main queue, and on resuming names what the held-back
    // work meets. After one activation during the stall, with the app still active, it "arrives
    // late"; after two it "arrives in a new period"; if the app is no longer active it "arrives
    // while inactive".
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
        // The remaining value, 7, has no case and ends here. The stored text is the whole log line
        // to expect, made unique by the count of links, and the link itself is cut out of it from
        // "wallet:" on.
        links.push_back(formatText("didn't understand URL wallet://link-%d", links.size()));
        tell([&](TKQAppDelegate& app) { app.applicationOpenURL(links.back().substr(links.back().find("wallet:"))); });
        if (state == ApplicationState::active) routable = links.size();
    }

    void expectAllInOrder() {
        setHomeLate(false);
        // A release may be put off for the grace period, so the counts are compared when it has
        // passed.
        world.advance(WalletLocationAssertionGracePeriod);
        // Taken minus released must be 1 in an active app and 0 otherwise, so a forgotten release
        // and a double take both show.
        const int held = state == ApplicationState::active;
        for (const std::string thing : {"in-use assertion is ", "Button 2 is ", "suppression is "})
            EXPECT_EQ(phone.log->count(thing + "taken") - phone.log->count(thing + "released"), held) << thing;
        EXPECT_EQ(phone.log->count("ramping is allowed") - phone.log->count("ramping is no longer"), held);

        std::vector<std::string> routed;
        for (const LogEntry& entry : phone.log->entries())
            if (entry.text.starts_with("didn't understand")) routed.push_back(entry.text);
        // Comparing whole lists catches a lost, a repeated and a reordered link. Links told since
        // the app was last active must still be absent from the log.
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

// What the app shows, with the balance and the payments of each card.
std::vector<std::string> shownBy(WalletWorld& wallet) {
    wallet.bringToFront();
    wallet.world.advance(1min);
    std::vector<std::string> all{wallet.top()};
    for (const WalletPass& pass : wallet.phone.run([] { return *WalletStore().passes(); })) {
        all.push_back(pass.localizedDescription + " " + pass.balance);
        // The identifier opens the pass but is not put into the list, because the two wallets to
        // be compared may have given the same card different ones.
        wallet.open("wallet://pass/" + pass.uniqueID);
        all.push_back(wallet.top());
    }
    return all;
}

// Programs add, use and remove passes while misfortunes befall the phone. What was acknowledged is kept by the test
// too.
struct UnluckyWallet : WalletWorld {
    struct Card {
        std::string uniqueID, name;
        int balance;
    };

    explicit UnluckyWallet(std::uint64_t seed) : WalletWorld(seed), random(seed) {}

    void step(std::set<std::string>& ends) {
        const auto note = [&](const char* what, const Result<void>& result) {
            ends.insert(std::string(what) + (result ? " succeeds" : " fails"));
            return bool(result);
        };
        const std::string name = formatText("Pass %d", random.below(8));
        Card* const card = cards.empty() ? nullptr : &cards[random.below(cards.size())];
        // Of 14 equal chances, two add a ticket, two add a card, three pay, one removes, three
        // open, leave or wait, and three bring a misfortune. Just an acknowledged result changes
        // tickets and cards, so a change that was reported as failed must not show up later.
        switch (random.below(14)) {
            case 0 ... 1:
                // A set, since the same ticket added twice must be shown once; cards of one name
                // remain separate.
                if (note("a ticket", addTicketNamed(name))) tickets.insert(name);
                return;
            case 2 ... 3: {
                const auto added = phone.run([&] { return WalletStore().addPass(name, transit, "100"); });
                if (note("a card", added.error())) cards.push_back({added->uniqueID, name, 100});
                return;
            }
            case 4 ... 6:
                if (card && note("a payment", pay(*card))) --card->balance;
                return;
            case 7:
                if (!card || !note("a removal", phone.run([&] { return WalletStore().removePass(card->uniqueID); })))
                    return;
                return void(cards.erase(cards.begin() + (card - cards.data())));
            case 8: return bringToFront();
            case 9: return random.below(2) ? void(screen.pressHomeButton().error()) : ticketra.kill();
            case 10: return world.advance(random.below(60) * 1s);
            default: return misfortunes.strike();
        }
    }

    Result<void> addTicketNamed(const std::string& name) {
        const WalletPass pass = *WalletPass::fromData(toBytes(formatText(R"({"description": "%s"})", name)));
        // Starts as failed, so that no answer within settle counts as a failure. The callback
        // shares ownership because it may still come after this function has returned.
        const auto status = std::make_shared<PassLibrary::AddStatus>(PassLibrary::AddStatus::failed);
        phone.run([&] {
            Program::current().shared<PassLibrary>()->addPasses({pass}, [status](auto answer) { *status = answer; });
        });
        world.settle();
        return *status == PassLibrary::AddStatus::added ? Error() : posixError(posix::inputOutput);
    }

    Result<void> pay(const Card& card) {
        WalletPaymentTransaction transaction;
        // A fresh number for each attempt, also after a failure, keeps two payments from being
        // taken for one.
        transaction.identifier = transaction.serviceIdentifier = std::to_string(++payments);
        transaction.passUniqueID = card.uniqueID;
        transaction.amount = "1";
        transaction.currencyCode = "USD";
        return phone.run([&] { return WalletStore().addTransaction(transaction); });
    }

    static constexpr WalletPass::Kind transit = WalletPass::Kind::transit;
    Random random;
    std::set<std::string> tickets;
    std::vector<Card> cards;
    int payments = 0;
    Misfortunes misfortunes{world, {facts::homeTopic, facts::paymentTopic, facts::screenTopic}};
};

TEST(AnyOrder, TheWalletHoldsWhatItHasAcknowledgedAsIfNothingHadHappened) {
    const Seeds seeds(20);
    std::set<std::string> ends;
    for (std::uint64_t seed = seeds.first; seed <= seeds.last; ++seed) {
        SCOPED_TRACE(formatText("seed %d", seed));
        UnluckyWallet run(seed);
        for (int step = 0; step < 50; ++step) run.step(ends);
        run.misfortunes.endAll();
        run.phone.setFact(facts::screenOn, true);
        run.phone.setFact(facts::uiLocked, false);
        run.world.advance(2min);  // until what could not be started is, and late presses have come to it

        UnluckyWallet kind(0);
        // The set yields names in alphabetical order, not in the order of the run, so the shown
        // order must not depend on when a ticket was added.
        for (const std::string& name : run.tickets) *kind.addTicketNamed(name);
        // A copy, because the identifier is replaced by the one from the second wallet.
        for (auto card : run.cards) {
            card.uniqueID = kind.addCard(card.name, run.transit, "100");
            // Repeats the payments one by one: a balance of 97 takes three of them. With 50 steps
            // it cannot fall below 50.
            for (int paid = card.balance; paid < 100; ++paid) *kind.pay(card);
        }
        EXPECT_EQ(shownBy(run), shownBy(kind));
    }
    if (seeds.enoughForAllEnds) {
        // Four kinds of change, each of which succeeds and fails at least once.
        EXPECT_EQ(ends.size(), 8u) << testing::PrintToString(ends);
    }
}

TEST(AnyOrder, EachLinkIsRoutedOnceAndAnInactiveAppHoldsNothing) {
    const Seeds seeds(12);
    std::set<std::string> ends;
    for (std::uint64_t seed = seeds.first; seed <= seeds.last; ++seed) {
        SCOPED_TRACE(formatText("seed %d", seed));
        SeededWallet run(seed);
        // State, links and stall carry over from round to round, so a link can wait across a
        // check.
        for (int round = 0; round < 5; ++round) {
            for (int move = 0; move < 12; ++move) run.makeAMove();
            run.expectAllInOrder();
        }
        ends.merge(run.ends);
    }
    if (seeds.enoughForAllEnds) {
        // Three ends come from setHomeLate and the fourth from the expired task.
        EXPECT_EQ(ends.size(), 4u) << testing::PrintToString(ends);
    }
}

}  // namespace
