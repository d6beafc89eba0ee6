#pragma once

#include "tests/setup-agents/RemoteWorld.h"

// The TV boxes of a seeded run, and the user who gives them passwords and types on them. A card's helper picks the
// password of the site that its card named, however late.
class RemoteActors {
public:
    static constexpr const char* picker = "PasswordPickerMainController";

    RemoteActors(RemoteWorld& world, Random& random, std::map<std::string, int>& counts);

    void move();
    void look();
    void takeAllAway();
    void expectNothingLeft();  // once the boxes have been gone for long enough

private:
    struct Card {
        RemoteWorld::Helper helper;
        std::string site;  // empty: it has opened a prompt
    };

    bool oneIn(std::uint64_t count) { return random_.below(count) == 0; }
    void changeBoxes();
    void serveAPrompt();  // as far as the seed says
    void useAHelper();
    void type();
    void pick(Card& card);
    void retire(const std::string& name);

    RemoteWorld& world_;
    Random& random_;
    std::map<std::string, int>& counts_;
    const SimulatedThing remote_;
    TestDevice& ownBox_;
    std::map<std::string, TalkingThing> boxes_;  // each asks for the site of its name
    std::vector<Card> helpers_;
    std::optional<RemoteWorld::Field> field_;
    std::vector<RemoteWorld::Keyboard> keyboards_;
};
