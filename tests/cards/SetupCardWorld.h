#pragma once

#include "platform/values/Files.h"
#include "tests/cards/CardWorld.h"

// A phone with an account and a network, whose setup cards are real, among new devices.
class SetupCardWorld : public CardWorld {
public:
    explicit SetupCardWorld(ui::CardClasses cards, std::uint64_t seed = 0);

    SimulatedThing bring(Arguments arguments);  // with --save, and named after its kind unless it has a name
    Dictionary savedBy(const SimulatedThing& thing) const;  // empty: nothing
    bool isSetUp(const SimulatedThing& thing, std::string_view home, std::string_view room) const;
    std::string codeOf(const SimulatedThing& thing) { return numberAfter(thing, "s the code "); }

    void choose(std::string_view pickerPage, std::string_view row);  // once it shows
    void proveCode(const SimulatedThing& thing,
                   std::string_view startButton);  // presses that button and types the code
    // The same, and takes the first home and room.
    void setUp(const SimulatedThing& thing, std::string_view startButton);

    std::set<std::string> awakeReasons();

private:
    const TemporaryFolder folder_;
};
