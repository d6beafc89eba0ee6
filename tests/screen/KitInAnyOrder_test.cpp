/*
 * Plays random sequences of user, requester and system actions on a card and checks that whatever
 * the order, each alert ends properly and no view controller is left behind. For each seed, play()
 * builds a fresh world, serves RestlessCard from a program, runs thirty weighted steps, then
 * clears the screen and compares the counts. The cards report to a Record that is shared by all
 * seeds, so the test can finally ask whether the expected kinds of ending came up at all.
 */
#include <random>

#include "Cardstage/kit/CSGBaseMainController.h"
#include "Cardstage/kit/ResultPage.h"
#include "Cardstage/kit/StartPage.h"
#include "platform/testing/Seeds.h"
#include "platform/ui/AlertController.h"
#include "tests/screen/SpecimenWorld.h"

namespace {

// Holds controllers weakly, so that recording one does not keep it alive and spoil the check for
// leaks. The controllers are emptied after each seed, while the counts go on adding up.
struct Record {
    std::vector<std::weak_ptr<ui::ViewController>> controllers;
    std::map<int, int> reasons;
    int appearances = 0, dismissals = 0;
};

// Changes its page, and asks a question, whenever it is told to.
class RestlessCard final : public CSGBaseMainController {
public:
    explicit RestlessCard(Record& record)
        : CSGBaseMainController({.pagebook = "Specimen", .name = "Restless"}), record_(record) {}

    // Goes back and forth: if the result page is already on top it returns to the first page,
    // otherwise it shows the result. This relies on pageNamed() handing back the page it made
    // before under "Done". Without a navigation controller there is nothing to change.
    void changePage() {
        if (!vcNav) return;
        const auto result = pageNamed<ResultPage>("Done", std::vector<ResultRow>());
        record_.controllers.push_back(result);
        CSGTransitionToViewController(vcNav,
                                      vcNav->topViewController() == result ? vcNav->viewControllers()[0] : result);
    }

    // The question stays until a later step taps "Leave", so other steps can hit the card while it
    // is open.
    void ask() {
        if (!vcNav) return;
        const auto question =
            ui::makeAlert("Leave?", "", {{"Leave", guard([this] { dismiss(CSGDismissReasonFinished); })}});
        record_.controllers.push_back(question);
        vcNav->presentViewController(question, ui::Animated::yes);
    }

private:
    std::shared_ptr<ui::ViewController> firstPage() override { return newPage<StartPage>(ui::Pagebook::startPage); }
    // Counts one appearance, which a single willDismiss() must match by the end of the seed.
    void start() override {
        setIdleTimerDisabled(true);
        ++record_.appearances;
        record_.controllers.insert(record_.controllers.end(), {vcNav, vcNav->topViewController()});
    }
    void willDismiss(CSGDismissReason reason) override { ++record_.reasons[reason], ++record_.dismissals; }

    Record& record_;
};

// The seed feeds both the world and the choice of steps, so a failing seed can be played again in
// the same order.
void play(std::uint64_t seed, Record& record) {
    // Follows the newest card made, and is declared before the world because the installed program
    // writes to it.
    std::weak_ptr<RestlessCard> card;
    SpecimenWorld place(seed);
    TestProgram& program = place.phone.install({.identifier = "cards", .services = {"cards"}}, [&] {
        ui::Bundle::setMain("specimen");
        const auto make = [&] {
            const auto made = std::make_shared<RestlessCard>(record);
            record.controllers.push_back(card = made);
            return made;
        };
        *Program::current().shared<Subscription>() = ui::serveCards("cards", {{"Restless", make}});
    });
    TestScreen& user = place.screen;
    TestProgram* requesters[] = {&user.requester(), &user.addRequester("com.example.second")};
    std::vector<std::pair<TestProgram*, std::shared_ptr<TestAlert>>> alerts;
    std::set<const TestAlert*> takenBack;
    std::mt19937_64 random(seed);

    // Does nothing when the card is already gone. The strong pointer lives only for the call, so
    // it does not prolong the card's life.
    const auto inCard = [&](void (RestlessCard::*operation)()) {
        program.run([&] {
            if (const auto shown = card.lock()) (*shown.*operation)();
        });
    };
    const auto raise = [&] {
        TestProgram* requester = requesters[random() % 2];
        alerts.emplace_back(requester, user.raise(*requester, {"cards", "Restless"}, {}));
    };
    // Needs at least one alert, which the raise() ahead of the loop provides. An alert taken back
    // by its own handle hears no "invalidated", so it is noted, but only if it has not ended
    // before; hasEnded() must therefore be asked ahead of invalidate().
    const auto takeBack = [&] {
        const auto& chosen = alerts[random() % alerts.size()];
        if (!chosen.second->hasEnded()) takenBack.insert(chosen.second.get());
        chosen.first->run([&] { chosen.second->handle->invalidate(); });
    };
    const auto flip = [&](const Fact<bool>& fact) { place.phone.setFact(fact, !Facts(place.phone.device).get(fact)); };
    // The weights add up to 25, so a drag comes up in about 6 of 25 turns and a raise in 3.
    // Results are dropped because a step may find nothing to act on. The last step flips the
    // screen twice and so leaves it as it was, while the lock stays flipped.
    const std::pair<int, Task> steps[] = {
        {3, raise},
        {1, takeBack},
        {6, [&] { (void)user.drag(static_cast<double>(random() % 500)); }},
        {4, [&] { (void)user.drop(static_cast<double>(random() % 1000)); }},
        {5, [&] { inCard(&RestlessCard::changePage); }},
        {1, [&] { inCard(&RestlessCard::ask); }},
        {2, [&] { (void)user.tap(random() % 2 ? "Leave" : "Close"); }},
        {1, [&] { (void)user.pressHomeButton(); }},
        {1, [&] { flip(facts::uiLocked); }},
        {1, [&] { flip(facts::screenOn), place.world.advance(100ms), flip(facts::screenOn); }},
    };
    std::vector<Task> weighted;
    for (const auto& [weight, step] : steps) weighted.insert(weighted.end(), weight, step);

    raise();
    for (int turn = 0; turn < 30; ++turn) {
        weighted[random() % weighted.size()]();
        // Waits 0 to 400ms, so a step can fall into the middle of what the one before it set
        // going.
        place.world.advance(random() % 5 * 100ms);
    }
    // One press for each alert ever raised, a second apart, so that cards still waiting in line
    // get their turn and are ended too.
    for (std::size_t left = alerts.size(); left > 0; --left, place.world.advance(1s)) (void)user.pressHomeButton();

    for (const auto& [requester, alert] : alerts) {
        const auto isEnd = [](const std::string& event) { return event.starts_with("invalidated"); };
        // The expected count is the negated bool: 1 for an alert that ended by itself, 0 for one
        // taken back.
        EXPECT_EQ(std::ranges::count_if(alert->events, isEnd), !takenBack.contains(alert.get()));
        EXPECT_FALSE(alert->error);
    }
    EXPECT_EQ(record.dismissals, record.appearances);
    EXPECT_TRUE(user.look().layers.empty());
    // Empties the list for the next seed. A weak pointer that has not expired means something
    // still holds that controller.
    for (const auto& controller : std::exchange(record.controllers, {})) EXPECT_TRUE(controller.expired());
}

TEST(KitInAnyOrder, EachCardEndsOnceAndLeavesNoController) {
    const Seeds seeds(25);
    Record record;
    // Stops at the first failing seed, so the trace names the one to replay.
    for (std::uint64_t seed = seeds.first; seed <= seeds.last && !HasFailure(); ++seed) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        play(seed, record);
    }
    // A short run of seeds may miss some endings by chance, so these are demanded only when enough
    // seeds were played.
    if (!seeds.enoughForAllEnds) return;
    for (const int reason : {4, 5, 8, 19, 21}) EXPECT_GT(record.reasons[reason], 0) << "no card ended with " << reason;
}

}  // namespace
