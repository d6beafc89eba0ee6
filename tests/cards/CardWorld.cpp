/*
 * Raises cards on a simulated phone, leaves them in each way there is, and checks that nothing of
 * them stays. addWithCards() wraps the cards' makers so that each controller made is noted in
 * controllers_, and watchPages() adds the pages that those present. The list holds weak pointers,
 * so what can still be locked after a card has ended is being kept by something else. expectEnd()
 * joins the steps: raise, walk, leave, count the endings, look for leftovers.
 */
#include "tests/cards/CardWorld.h"

#include "Cardstage/common/AppDelegate.h"
#include "platform/plinthos/HomeFacts.h"
#include "platform/sensors/SystemFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/testing/RecordedMetrics.h"
#include "platform/wifi/KnownNetworks.h"
#include "tools/cli/ScriptedTerminal.h"

namespace {

constexpr Duration rising = 500ms;

// Strings become a number and all other kinds become text: {"name": "Ada", "count": 3} gives -7
// and "text". The three keys set first are there even if the user info lacks them.
Dictionary withWrongKinds(const Dictionary& userInfo) {
    Dictionary wrong{{"deviceIdentifier", 7}, {"name", 7}, {"testParams", Dictionary()}};
    for (const auto& [key, value] : userInfo) wrong[key] = value.to<std::string>() ? Value(-7) : Value("text");
    return wrong;
}

}  // namespace

// phone is declared after cards_ and controllers_, because addWithCards() reads both while phone
// is being initialised.
CardWorld::CardWorld(ui::CardClasses cards, std::uint64_t seed, const Profile& profile, std::vector<AddRows> more)
    : AgentWorld(seed), cards_(std::move(cards)), phone(addWithCards("Phone", profile, std::move(more))) {}

AgentDevice& CardWorld::addWithCards(const std::string& name, const Profile& profile, std::vector<AddRows> more) {
    std::vector<ui::CardClasses> watched;
    // Each maker shares ownership of the list, so it can still note a controller whatever becomes
    // of this object.
    for (const ui::CardClasses::Row& row : cards_.rows())
        watched.push_back({{row.name, [make = row.make, controllers = controllers_] {
                                const auto controller = make();
                                controllers->push_back(controller);
                                return controller;
                            }}});
    AgentDevice& added = addAgents(name, profile, std::move(more));
    added.device.install(builtManifest(AppDelegate::service),
                         [cards = ui::CardClasses::joined(watched)] { AppDelegate::run(cards); });
    added.device.setFact(facts::holdCards, false);
    return added;
}

std::shared_ptr<TestAlert> CardWorld::raise(const std::string& className, Dictionary userInfo) {
    const auto alert = screen.raise({AppDelegate::service, className}, std::move(userInfo));
    world.advance(rising);
    watchPages();
    return alert;
}

// Looks before it waits, and in whole steps: a limit of 250 ms gives up at 300.
testing::AssertionResult CardWorld::waitFor(std::string_view textOrPage, Duration limit) {
    constexpr Duration step = 100ms;
    for (Duration waited{}; !screen.shows(textOrPage); waited += step) {
        if (waited >= limit) return testing::AssertionFailure() << "no \"" << textOrPage << "\" in\n" << screen.text();
        world.advance(step);
    }
    watchPages();
    return testing::AssertionSuccess();
}

std::string CardWorld::textOf(std::string_view outlet) { return screen.element(outlet).properties.get("text", ""); }

// Appends what the terminal has put out since the last call. The reference is to the stored text,
// which grows with later calls.
const std::string& CardWorld::saidBy(const SimulatedThing& thing) {
    return said_[thing.terminal] += thing.terminal->takeOutput();
}

// After "shows the PIN 0417" the words "shows the PIN " give "0417", as text, so the leading zero
// stays. Words not said give an empty string; digits that end the text are taken to its end.
std::string CardWorld::numberAfter(const SimulatedThing& thing, std::string_view words) {
    const std::string& said = saidBy(thing);
    const std::size_t found = said.rfind(words);
    if (found == std::string::npos) return {};
    const std::size_t start = found + words.size();
    return said.substr(start, said.find_first_not_of("0123456789", start) - start);
}

std::vector<std::string> CardWorld::openedURLs() {
    std::vector<std::string> opened;
    *screen.perform([&](plinthos::ViewerRequests& home, kondu::Reply<Error> done) {
        home.openedURLs([&opened, done](std::vector<std::string> urls, const Error& error) {
            opened = std::move(urls);
            done(error);
        });
    });
    return opened;
}

std::vector<Dictionary> CardWorld::usageRecords(std::string_view category) {
    std::vector<Dictionary> records = RecordedMetrics(phone.device.folder).lines(metrics::dashboardFile);
    std::erase_if(records, [&](const Dictionary& record) { return record.get("_cat", "") != category; });
    return records;
}

void CardWorld::connectWiFi(TestDevice& device) {
    device.run([] { *WiFiAddKnownNetwork("Cabin", wifiKey); });
    device.setFact(facts::wifiNetwork, "Cabin");
}

void CardWorld::watchPages() {
    std::erase_if(*controllers_, [](const auto& controller) { return controller.expired(); });
    // Goes by index, since push_back() may move the list, and so that pages added on the way are
    // visited too: if A presents B and B holds C, one pass finds both. The search before adding
    // keeps a page from being counted twice.
    for (std::size_t index = 0; index < controllers_->size(); ++index) {
        const auto controller = (*controllers_)[index].lock();
        for (const auto& further : {controller->presentedViewController(), controller->childViewController()})
            if (further &&
                std::ranges::none_of(*controllers_, [&](const auto& each) { return each.lock() == further; }))
                controllers_->push_back(further);
    }
}

std::size_t CardWorld::controllersAlive() {
    watchPages();
    return controllers_->size();
}

std::vector<std::string> CardWorld::leftovers() {
    std::vector<std::string> left;
    for (const Dictionary& alert : screen.alerts()) left.push_back("alert " + alert.get("class", ""));
    for (const auto& layer : screen.look().layers)
        for (const std::string& reason : layer.info.awakeReasons) left.push_back("awake for " + reason);
    if (const std::size_t alive = controllersAlive()) left.push_back(formatText("%d controllers", alive));
    return left;
}

// A page may lack the button or ignore the gesture, so results are dropped here and expectEnd()
// judges by the alert.
void CardWorld::leave(WayOut way) {
    switch (way) {
        case WayOut::closeButton: std::ignore = screen.tap("Close"); break;
        case WayOut::tapBeside: std::ignore = screen.tapBeside(); break;
        case WayOut::swipe: std::ignore = screen.drag(380), std::ignore = screen.drop(2000); break;
        case WayOut::homeButton: std::ignore = screen.pressHomeButton(); break;
        case WayOut::lock:
            phone.device.setFact(facts::uiLocked, true);
            world.advance(1s);
            phone.device.setFact(facts::uiLocked, false);
    }
    world.advance(3s);
}

// An empty ends means that either outcome will do. A card that is still up is then locked away, so
// that each call finishes with one "invalidated" and no leftovers.
void CardWorld::expectEnd(const std::string& className, const Dictionary& userInfo, const Task& walk, WayOut way,
                          std::optional<bool> ends) {
    SCOPED_TRACE(formatText("%s, way %d, with %@", className, static_cast<int>(way), userInfo));
    const auto alert = raise(className, userInfo);
    if (walk) walk();
    // Notes the pages that the walk has opened while they are still there to be found.
    watchPages();
    leave(way);
    if (ends) {
        EXPECT_EQ(alert->hasEnded(), *ends) << screen.text();
    }
    if (!alert->hasEnded()) leave(WayOut::lock);

    EXPECT_EQ(std::ranges::count(alert->events, "invalidated"), 1) << testing::PrintToString(alert->events);
    EXPECT_THAT(leftovers(), testing::IsEmpty());
}

void CardWorld::expectEveryWayOut(const WaysOut& card) {
    for (const WayOut way : {WayOut::closeButton, WayOut::tapBeside, WayOut::swipe, WayOut::homeButton, WayOut::lock}) {
        expectEnd(card.className, card.userInfo, card.walk, way, !card.ignored.contains(way));
        // A walk needs its own user info, so only cards without one get the two further runs: 15
        // in all instead of 5.
        if (card.walk) continue;
        expectEnd(card.className, {}, {}, way, {});
        expectEnd(card.className, withWrongKinds(card.userInfo), {}, way, {});
    }
}
