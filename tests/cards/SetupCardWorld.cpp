/*
 * Brings simulated devices to a phone that has an account and a network, and walks its setup cards
 * through their pages. Each device saves what it receives under its own name in one temporary
 * folder, and savedBy and isSetUp read it from there, so tests judge by what arrived and not by
 * what the card says.
 */
#include "tests/cards/SetupCardWorld.h"

#include <algorithm>

#include "platform/values/Json.h"

SetupCardWorld::SetupCardWorld(ui::CardClasses cards, std::uint64_t seed)
    : CardWorld(std::move(cards), seed, {.account = kim}) {
    connectWiFi(phone.device);
}

// The arguments start with the kind, which also serves as the name if none is given: {"tv-box"}
// becomes tv-box --name tv-box --save <folder>/tv-box. Two devices of one name would share a file.
SimulatedThing SetupCardWorld::bring(Arguments arguments) {
    const auto given = std::ranges::find(arguments, "--name");
    const std::string name = given == arguments.end() ? arguments.front() : *std::next(given);
    if (given == arguments.end()) arguments.insert(arguments.end(), {"--name", name});
    arguments.insert(arguments.end(), {"--save", (folder_.path() / name).native()});
    return simulate(phone, arguments);
}

Dictionary SetupCardWorld::savedBy(const SimulatedThing& thing) const {
    // The file's name is the device's name, from which the identifier is computed again to find
    // the match.
    for (const auto& file : std::filesystem::directory_iterator(folder_.path()))
        if (things::identifierOf(file.path().filename().native()) == thing.identifier)
            return *json::readDictionary(asText(*readFile(file.path())));
    return {};
}

bool SetupCardWorld::isSetUp(const SimulatedThing& thing, std::string_view home, std::string_view room) const {
    const Dictionary saved = savedBy(thing);
    return saved.get("account", "") == kim && saved.get("network", "") == "Cabin" && saved.get("key", "") == wifiKey &&
           saved.get("home", "") == home && saved.get("room", "") == room;
}

// An empty row keeps the picker's own selection. A failed ASSERT leaves only this function, so the
// caller still goes on.
void SetupCardWorld::choose(std::string_view pickerPage, std::string_view row) {
    ASSERT_TRUE(waitFor(pickerPage));
    if (!row.empty()) {
        ASSERT_TRUE(screen.tap(row)) << screen.text();
    }
    ASSERT_TRUE(screen.tap("chooseButton")) << screen.text();
}

void SetupCardWorld::proveCode(const SimulatedThing& thing, std::string_view startButton) {
    ASSERT_TRUE(waitFor(startButton));
    ASSERT_TRUE(screen.tap(startButton));
    ASSERT_TRUE(waitFor("Enter the code"));
    ASSERT_TRUE(screen.type(codeOf(thing)));
}

void SetupCardWorld::setUp(const SimulatedThing& thing, std::string_view startButton) {
    proveCode(thing, startButton);
    choose("HomePickerUI", "");
    choose("RoomPickerUI", "");
}

std::set<std::string> SetupCardWorld::awakeReasons() {
    std::set<std::string> reasons;
    for (const auto& layer : screen.look().layers)
        reasons.insert(layer.info.awakeReasons.begin(), layer.info.awakeReasons.end());
    return reasons;
}
