#pragma once

#include <gmock/gmock.h>

#include <set>

#include "platform/ui/RemoteAlertViewController.h"
#include "tests/setup-agents/AgentWorld.h"

enum class WayOut { closeButton, tapBeside, swipe, homeButton, lock };

struct WaysOut {
    std::string className;
    Dictionary userInfo;
    Task walk;                 // from the first page to the one that is to be left
    std::set<WayOut> ignored;  // these leave that page's card up
};

// A phone whose conveyd raises real cards, among the things of `air simulate`. Link `cards_testing`:
//
//     struct PINPair : testing::Test, CardWorld { PINPair() : CardWorld(pinPairCards()) {} };
class CardWorld : public AgentWorld {
public:
    explicit CardWorld(ui::CardClasses cards, std::uint64_t seed = 0, const Profile& profile = {},
                       std::vector<AddRows> more = {});

    // A further device with the same cards.
    AgentDevice& addWithCards(const std::string& name, const Profile& profile = {}, std::vector<AddRows> more = {});

    // Past conveyd. The card has risen when it returns, unless it takes its time.
    std::shared_ptr<TestAlert> raise(const std::string& className, Dictionary userInfo = {});

    // Lets time pass until the screen shows that page or text.
    testing::AssertionResult waitFor(std::string_view textOrPage, Duration limit = 60s);
    std::string textOf(std::string_view outlet);

    const std::string& saidBy(const SimulatedThing& thing);                        // all of it so far
    std::string numberAfter(const SimulatedThing& thing, std::string_view words);  // where it has last said them

    std::vector<std::string> openedURLs();                            // on the phone's screen, so far
    std::vector<Dictionary> usageRecords(std::string_view category);  // of its dashboard, by "_cat"
    static constexpr const char* wifiKey = "6b65792d6f662d7468652d636162696e6b65792d6f662d7468652d636162696e";
    void connectWiFi(TestDevice& device);  // to "Cabin", which it knows

    std::size_t controllersAlive();  // main controllers, and what they presented at a raise() or waitFor()
    // Names what cards that have ended still hold: alerts, controllers, and what keeps the screen awake.
    std::vector<std::string> leftovers();

    // Each way ends the alert once, unless it is ignored, and leaves no controller alive. Without a walk, the same
    // follows with an empty user info and with one of wrong kinds, where only the lock must end it.
    void expectEveryWayOut(const WaysOut& card);

private:
    using Controllers = std::vector<std::weak_ptr<ui::ViewController>>;

    void watchPages();
    void leave(WayOut way);
    void expectEnd(const std::string& className, const Dictionary& userInfo, const Task& walk, WayOut way,
                   std::optional<bool> ends);

    const ui::CardClasses cards_;
    const std::shared_ptr<Controllers> controllers_ = std::make_shared<Controllers>();
    std::map<std::shared_ptr<ScriptedTerminal>, std::string> said_;

public:
    AgentDevice& phone;
    TestScreen& screen = phone.screen;
};
