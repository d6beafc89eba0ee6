#include <random>

#include "Cardstage/QRASetup/QRASetupMainController.h"
#include "Cardstage/Repair/RepairMainController.h"
#include "Cardstage/TelvaneSetup/TelvaneSetupMainController.h"
#include "platform/settings/FollowUpFacts.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/testing/Misfortunes.h"
#include "platform/testing/Seeds.h"
#include "platform/wifi/KnownNetworks.h"
#include "tests/cards/SetupCardWorld.h"

namespace {

// What a card deals with, as its test sees it.
struct Peer {
    Uuid identifier;
    std::function<void(double metres)> move;
    std::function<bool()> hasSettings;
    std::function<std::string()> code;
};

struct Kind {
    const char *card, *startButton, *success;
    Peer (*bring)(SetupCardWorld& w);
};

Peer bringThing(SetupCardWorld& w, const char* kind) {
    const SimulatedThing thing = w.bring({kind});
    return {thing.identifier, [&w, thing](double metres) { w.moveThing(thing, w.phone, metres); },
            [&w, thing] { return !w.savedBy(thing).empty(); }, [&w, thing] { return w.codeOf(thing); }};
}

Peer bringSpeaker(SetupCardWorld& w) {
    AgentDevice& speaker = w.addAgents("Speaker", {"audio-accessory", SetupCardWorld::kim});
    speaker.device.setFact(facts::followUpItems, Array{"x-wifi"});
    const auto move = [&w, &speaker](double metres) { w.setDistance(w.phone.device, speaker.device, metres); };
    move(0.3);
    const auto knowsNetwork = [&speaker] {
        return speaker.app.run([] { return bool(WiFiCopyNetworkInfo({{kWiFiInfoName, "Cabin"}})); });
    };
    return {SetupCardWorld::bluetoothIDOf(speaker.device), move, knowsNetwork, [] { return ""; }};
}

const Kind kinds[] = {
    {"TelvaneSetupMainController", "Set Up", "The TV box is ready", [](auto& w) { return bringThing(w, "tv-box"); }},
    {"QRASetupMainController", "Connect", "Home audio is ready", [](auto& w) { return bringThing(w, "home-audio"); }},
    {"RepairMainController", "Repair", "The speaker works again", bringSpeaker},
};

// Whatever happens, a card that shows success tells the truth, and it ends once and leaves nothing behind. Afterwards
// the next card does what it would have done.
TEST(SetupAnyOrder, SuccessIsTrueAndTheCardEndsOnce) {
    const Seeds seeds(30);
    std::set<std::pair<std::string, bool>> ends;
    for (std::uint64_t seed = seeds.first; seed <= seeds.last; ++seed) {
        const Kind& kind = kinds[seed % std::size(kinds)];
        SCOPED_TRACE(formatText("seed %llu, %s", seed, kind.card));
        SetupCardWorld w(ui::CardClasses::joined({tvBoxSetupCards(), homeAudioSetupCards(), repairCards()}), seed);
        w.phone.device.setPreference("saClientEnabled", 0);  // no card but this one
        w.phone.device.setPreference("saPasscodeRequired", 0);
        std::mt19937_64 random(seed);
        Misfortunes misfortunes{w.world, {facts::managedTopic, facts::radioTopic, facts::screenTopic}};
        const Peer peer = kind.bring(w);
        w.letSightingsCome();
        const auto alert = w.raise(kind.card, {{"deviceIdentifier", peer.identifier.text()}});

        const Task choose = [&] { std::ignore = w.screen.tap("chooseButton"); };
        const Task typeCode = [&] { std::ignore = w.screen.type(peer.code()); };
        const Task wait = [&] { w.world.advance(1ms * (random() % 4000)); };
        const Task often[] = {choose, typeCode, wait};
        const Task seldom[] = {
            [&] { std::ignore = w.screen.type("0000"); },
            [&] { std::ignore = w.screen.drag(60); },
            [&] { std::ignore = w.screen.drop(); },
            [&] { std::ignore = w.screen.tapBeside(); },
            [&] { peer.move(random() % 2 ? 100 : 0.3); },
            [&] { std::ignore = w.screen.tap("Close"); },
            [&] { misfortunes.strike(); },
            [&] { misfortunes.strike(); },
        };
        if (random() % 4 == 0) peer.move(100);
        std::ignore = w.screen.tap(kind.startButton);
        bool succeeded = false;
        for (int step = 0; step < 40 && !alert->hasEnded(); ++step) {
            (random() % 12 ? often[random() % std::size(often)] : seldom[random() % std::size(seldom)])();
            w.world.advance(1ms * (random() % 400));
            if (!w.screen.shows(kind.success)) continue;
            succeeded = true;
            ASSERT_TRUE(peer.hasSettings());
        }
        misfortunes.endAll();
        std::ignore = w.screen.drop();
        w.world.advance(1min);
        std::ignore = w.screen.tap("Close");
        w.world.advance(2s);

        if (misfortunes.counts["power cut"] == 0)
            EXPECT_EQ(std::ranges::count(alert->events, "invalidated"), 1) << testing::PrintToString(alert->events);
        EXPECT_EQ(w.controllersAlive(), 0u);

        if (!peer.hasSettings()) {
            peer.move(0.3);
            w.letSightingsCome();
            w.raise(kind.card, {{"deviceIdentifier", peer.identifier.text()}});
            std::ignore = w.screen.tap(kind.startButton);
            for (int step = 0; step < 60 && !w.screen.shows(kind.success); ++step) {
                often[step % std::size(often)]();
                w.world.advance(1s);
            }
            EXPECT_TRUE(w.screen.shows(kind.success)) << w.screen.text();
            EXPECT_TRUE(peer.hasSettings());
        }
        ends.emplace(kind.card, succeeded);
    }
    if (seeds.enoughForAllEnds) {
        EXPECT_EQ(ends.size(), 2 * std::size(kinds)) << testing::PrintToString(ends);
    }
}

}  // namespace
