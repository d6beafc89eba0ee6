/*
 * Drives a simulated phone with random alerts, input, crashes and misfortunes, and checks that
 * each alert still ends in a permitted way. play() takes 30 random steps, lets the world calm
 * down, judges the alerts whose requester still lives, and then compares the leftovers with those
 * of an undisturbed world. The seed decides the whole run, so a failing seed can be played again.
 * The test adds up the ends over many seeds to see that each permitted one really occurs.
 */
#include <map>
#include <random>

#include "platform/plinthos/HomeFacts.h"
#include "platform/testing/Misfortunes.h"
#include "platform/testing/Seeds.h"
#include "platform/testing/TestDisk.h"
#include "platform/values/Text.h"
#include "tests/screen/SpecimenWorld.h"

namespace {

// Requests, input, crashes and misfortunes in an order that the seed decides, most of them while earlier ones are under
// way.
class AlertsInAnyOrder : SpecimenWorld {
public:
    explicit AlertsInAnyOrder(std::uint64_t seed) : SpecimenWorld(seed), random_(seed) {}

    void play(std::map<std::string, int>& ends) {
        for (int steps = 0; steps < 30; ++steps) step();
        // From here on nothing more goes wrong. Misfortunes must stop and the screen must be on
        // before the waiting, or an alert could still be held up when it is judged.
        misfortunes_.endAll();
        phone.setFact(facts::screenOn, true);
        world.advance(2min);
        *screen.perform(&plinthos::ViewerRequests::closeWindow);
        world.advance(2min);

        for (const auto& [requester, life, alert, takenBack] : raised_) {
            // An alert is judged only in the process that raised it. A requester that has ended
            // hears nothing more, and a changed start count means that a new process runs under
            // the same name.
            if (requester->starts() != life || !requester->running()) continue;
            std::string heard = join(alert->events, ", ");
            if (takenBack) {
                // Once its owner has invalidated it, an alert may report nothing further, so its
                // events must equal those noted at that moment.
                EXPECT_EQ(alert->events, *takenBack);
                heard = "taken back";
            }
            ++ends[heard];
            EXPECT_THAT(allowedEnds, testing::Contains(heard));
        }
        // The index here is the number that raise() put into the card's name, which ties a log
        // line to its alert.
        for (std::size_t number = 0; number < raised_.size(); ++number)
            EXPECT_LE(phone.log->count(formatText("card %d: disappeared", number)), 1);
        // Worked out once, in a world that has taken no steps, and then used for every seed.
        static const Texts inAKindWorld = AlertsInAnyOrder(0).afterwards();
        EXPECT_EQ(afterwards(), inAKindWorld);
    }

    static inline const Texts allowedEnds{"activated, deactivated, invalidated", "activated, invalidated with an error",
                                          "invalidated with an error", "invalidated", "taken back"};

private:
    struct Raised {
        TestProgram* requester;
        // The requester's start count when the alert was raised.
        int life;
        std::shared_ptr<TestAlert> alert;
        std::optional<Texts> takenBack;  // what had been heard by then
    };

    // What is left, and how the next card lives.
    Texts afterwards() {
        // The leftovers are collected before a fresh alert is raised, because that alert changes
        // the layout and starts the cards again.
        Texts left = layout();
        for (const Dictionary& alert : screen.alerts()) left.push_back(alert.get("class", ""));
        left.push_back(specimen.running() ? "a card holds its transaction" : "the cards have ended");
        phone.setFact(facts::uiLocked, false);
        const auto alert = raisePlain({{"stacking", true}});
        world.advance(1s);
        const std::string shown = join(layout(), ", ") + screen.text();
        EXPECT_EQ(screen.tap("Done").error(), Error());
        world.advance(1min);
        return {join(left, ", "), shown, join(alert->events, ", "), join(layout(), ", ") + screen.text()};
    }

    void step() {
        // The shares of sixteen weigh the steps: raising takes six of them (10 to 15), misfortunes
        // three, and the rest one each. A crash step kills at most every second time, so about one
        // step in 32.
        switch (random_() % 16) {
            case 0: return setWithoutSettling(facts::screenOn, random_() % 3 != 0);
            case 1: return setWithoutSettling(facts::uiLocked, random_() % 2 == 0);
            case 2: return takeOneBack();
            case 3: return void(screen.tap("Done").error());
            case 4: return void(screen.drag(40).error());
            case 5: return world.advance(random_() % 20 * 1s);
            case 6: return crash(random_() % 2 ? specimen : screen.home);
            case 7 ... 9: return misfortunes_.strike();
            default: return raise();
        }
    }

    void raise() {
        // Repeated entries weigh the draw: stacking comes up twice in six, silent and broken once
        // each.
        static constexpr const char* flags[] = {"", "", "stacking", "stacking", "silent", "broken"};
        const Dictionary userInfo{{"name", formatText("card %d", raised_.size())}, {flags[random_() % 6], true}};
        TestProgram* requester = requesters_[random_() % 2];
        const auto alert = std::make_shared<TestAlert>();
        requester->run([&] {
            alert->handle = PLSRemoteAlertHandle::newHandleWithDefinition({specimenCards, "PlainCard"}, {userInfo});
            if (!alert->handle) return;
            // The observer is added before the activation so that it hears the very first event.
            alert->handle->addObserver(alert);
            alert->handle->activateWithContext();
        });
        if (!alert->handle) return;
        // raised_ shares the alert and would keep its handle beyond the requester's life; the
        // subscription kept by the requester lets go of it.
        requester->keep(Subscription([alert] { alert->handle.reset(); }));
        raised_.push_back({requester, requester->starts(), alert});
    }

    void takeOneBack() {
        if (raised_.empty()) return;
        Raised& raised = raised_[random_() % raised_.size()];
        if (!raised.alert->handle) return;
        raised.requester->run([&] {
            raised.alert->handle->invalidate();
            // Noted in the same run as the invalidation, before later events can come in. An alert
            // that has already ended keeps its ordinary end.
            if (!raised.alert->hasEnded()) raised.takenBack = raised.alert->events;
        });
    }

    void setWithoutSettling(const FactInfo& fact, bool value) {
        phone.run([&] {
            const testDisk::Spared spared;
            *Facts().set(fact, value);
        });
    }

    void crash(TestProgram& program) {
        if (program.running() && random_() % 2) program.kill();
    }

    std::mt19937_64 random_;
    // The initialisers use screen, which belongs to the base class and is therefore complete by
    // now.
    TestProgram* const requesters_[2]{&screen.addRequester("one"), &screen.addRequester("two")};
    std::vector<Raised> raised_;
    Misfortunes misfortunes_{world, {facts::screenTopic, facts::homeTopic}};
};

TEST(AnyOrder, EachAlertEndsOnceAndLeavesNothingBehind) {
    const Seeds seeds(30);
    std::map<std::string, int> ends;
    // Stops at the first failing seed, whose number the trace then names.
    for (std::uint64_t seed = seeds.first; seed <= seeds.last && !HasFailure(); ++seed) {
        SCOPED_TRACE(formatText("seed %d", seed));
        AlertsInAnyOrder(seed).play(ends);
    }
    // A short run may miss a rare end by chance, so the check that each one occurs needs enough
    // seeds.
    if (!seeds.enoughForAllEnds) return;
    for (const std::string& end : AlertsInAnyOrder::allowedEnds) EXPECT_GT(ends[end], 0) << end;
}

}  // namespace
