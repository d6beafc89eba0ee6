#pragma once

#include <gmock/gmock.h>

#include "platform/settings/ScreenFacts.h"
#include "tests/screen/TestScreen.h"
#include "tests/specimen/Specimen.h"

using Texts = std::vector<std::string>;

// A phone with the home process and the specimen.
struct SpecimenWorld {
    explicit SpecimenWorld(std::uint64_t seed = 0, TestScreen::Display display = TestScreen::Display::no)
        : world(seed), screen(phone, display) {}

    std::shared_ptr<TestAlert> raisePlain(Dictionary flags = {}) {
        return screen.raise({specimenCards, "PlainCard"}, std::move(flags));
    }

    // What the specimen has logged since the last call.
    Texts takeEvents() {
        world.settle();
        Texts events;
        for (const LogEntry& entry : phone.log->entries())
            if (entry.category == "specimen") events.push_back(entry.text);
        return {events.begin() + std::exchange(eventsTaken, events.size()), events.end()};
    }

    Texts layout() { return textsIn(Facts(phone.device).value(facts::displayLayout)); }

    std::size_t eventsTaken = 0;
    TestWorld world;
    TestDevice& phone = world.addDevice();
    TestScreen screen;
    TestProgram& specimen = phone.install(builtManifest(specimenIdentifier), startSpecimen);
};
