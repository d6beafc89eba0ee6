#pragma once

#include "Cardstage/R417Setup/R417SetupMainController.h"
#include "platform/testing/RecordedMetrics.h"
#include "platform/values/Files.h"
#include "platform/values/Json.h"
#include "tests/cards/CardWorld.h"

// A phone with an account and a network, for the speakers that are brought near it.
struct SpeakerWorld : CardWorld {
    static constexpr const char* speakerCard = "R417SetupMainController";

    explicit SpeakerWorld(std::uint64_t seed = 0)
        : CardWorld(speakerSetupCards(), seed, {.account = "ada@example.com"}) {
        connectWiFi(phone.device);
    }

    // The card rises for it, though another has had one before.
    SimulatedThing bringSpeaker(const std::string& name, Arguments arguments = {}) {
        phone.turnScreenOffAndOn();
        arguments.insert(arguments.begin(), {"speaker", "--name", name, "--save", (folder.path() / name).native()});
        return simulate(phone, arguments);
    }
    Dictionary savedBy(const std::string& name) const {
        const Result<Bytes> text = readFile(folder.path() / name);
        return text ? *json::readDictionary(asText(*text)) : Dictionary();
    }

    // Raises the card in a test mode, or with test flags, and presses its button.
    void startTest(int mode, const std::string& flags = "") {
        raise(speakerCard, {{"deviceIdentifier", formatText("00000000-0000-0000-0000-0000000000%02X", mode)},
                            {"testParams", flags},
                            {"osVersion", 11}});
        press("Set Up");
        world.advance(1s);
    }
    void endCard() {
        phone.device.post("com.velmar.sharing.ProxCard.dismiss");
        world.advance(2s);
        EXPECT_THAT(screen.alerts(), testing::IsEmpty());
    }
    void press(std::string_view button) {
        ASSERT_TRUE(waitFor(button));
        world.advance(1s);  // the start page's button comes in late
        ASSERT_TRUE(screen.tap(button)) << button << "\n" << screen.text();
    }
    // Presses these buttons one after the other, each when its page has come.
    void walk(std::initializer_list<std::pair<const char*, const char*>> pagesAndButtons) {
        for (const auto& [page, button] : pagesAndButtons) {
            SCOPED_TRACE(page);
            ASSERT_TRUE(waitFor(page));
            press(button);
        }
    }
    void typeCodeOf(const SimulatedThing& speaker) {
        ASSERT_TRUE(waitFor("VexaPasscode"));
        world.advance(1s);
        ASSERT_TRUE(screen.type(numberAfter(speaker, "says the code ")));
    }
    std::vector<std::pair<std::string, Dictionary>> metricsEvents() {  // of the cards
        std::vector<std::pair<std::string, Dictionary>> events;
        for (const Dictionary& line : RecordedMetrics(phone.device.folder).lines(metrics::eventsFile))
            if (line.get("event", "").starts_with("com.velmar.sharing.HomeSetup"))
                events.emplace_back(line.get("event", ""), line.get("fields", Dictionary()));
        return events;
    }

    TemporaryFolder folder;
};
