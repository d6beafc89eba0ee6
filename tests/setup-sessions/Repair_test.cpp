/*
 * Repairs a speaker whose stored key for a network is out of date, both by the agents on their own
 * and through a session that repair() drives. The speaker's problems come from a fact set on its
 * device, are read back as the state of a notify name, and have to be 0 after a repair. The later
 * tests turn to devices of other accounts: the speaker must refuse a stranger's requests, and the
 * phone must not hand one its network settings.
 */
#include "platform/launch/NotifyName.h"
#include "platform/sensors/SystemFacts.h"
#include "platform/settings/FollowUpFacts.h"
#include "platform/values/Text.h"
#include "platform/wifi/KnownNetworks.h"
#include "tests/setup-sessions/SessionWorld.h"
#include "vuvidir/SFDeviceRepair.h"
#include "vuvidir/SFService.h"

namespace {

struct RealRepair : testing::Test, SessionWorld {
    RealRepair() {
        // The phone knows the same network under another key, so finding cabinKey here later shows
        // that a repair delivered it.
        speaker.app.run([] { *WiFiAddKnownNetwork("Cabin", oldKey); });
    }

    std::uint64_t problems() {
        return speaker.app.run([] { return NotifyName(kSFProblemsName).state(); });
    }
    Dictionary knownNetwork() {
        return speaker.app.run([] { return *WiFiCopyNetworkInfo({{kWiFiInfoName, "Cabin"}}); });
    }
    std::string knownKey() { return knownNetwork().get(kWiFiInfoKey, ""); }

    // What the session says, an error with its status.
    std::string repair(AgentDevice& from, const Uuid& peer) {
        std::vector<std::string> heard;
        TestProgram& app = appOn(from.device);
        app.run([&] {
            SFDeviceRepairSession& session = *keepInProgram(SFDeviceRepairProviderCreate()->makeSession());
            session.peerDevice.identifier = peer;
            session.progressHandler = [&](std::uint32_t event, const Dictionary& info) {
                heard.push_back(std::to_string(event));
                // A code directly follows its event: "30 301000" is event 30 with an error of
                // status 301000.
                if (const auto error = unarchive<Error>(info.at("eo"))) heard.push_back(std::to_string(error->code));
            };
            session.activate();
        });
        world.advance(1min);
        app.kill();
        return join(heard, " ");
    }

    static inline const std::string oldKey = std::string(64, '0');
    AgentDevice& speaker = addAgents("Speaker", {"audio-accessory", kim});
    // Declared after speaker, since members are initialised in that order and this reads its
    // device.
    const Uuid speakerID = bluetoothIDOf(speaker.device);
};

TEST_F(RealRepair, APhoneOfTheAccountRepairsWithoutACard) {
    speaker.device.setFact(facts::followUpItems, Array{"x-wifi"});
    // Without a problem at the start, the 0 below would prove nothing.
    ASSERT_EQ(problems(), 0x11u);
    setDistance(phone.device, speaker.device, 0.3);
    world.advance(10s);
    EXPECT_EQ(problems(), 0u);
    EXPECT_EQ(knownKey(), cabinKey);
    EXPECT_THAT(phone.takeCards(), testing::IsEmpty());
    EXPECT_THAT(phone.device.log->text(), testing::HasSubstr("Repair completed"));
    EXPECT_THAT(stateOf(speaker.device), testing::Not(testing::HasSubstr("Advertising an action")));
}

TEST_F(RealRepair, TheStepsFollowTheProblemsAndAPrivateKeyStaysPrivate) {
    phone.device.setPreference("saRepairSilent", 0);
    phone.app.run([] { *WiFiAddKnownNetwork("Cabin", cabinKey, WiFiShareMode::keptPrivate); });
    setDistance(phone.device, speaker.device, 0.3);
    // The ends stay the same, 35 70 at the start and 96 20 at the finish; the items decide what
    // lies between, from 200 220 230 to nothing for x-hw.
    const std::pair<Array, std::string> cases[] = {
        {{"x-wifi", "x-nimbrel", "x-dwellora"}, "35 70 200 220 230 96 20"},
        {Array(1, "x-trovel"), "35 70 220 96 20"},
        {Array(1, "x-hw"), "35 70 96 20"},
    };
    for (const auto& [items, heard] : cases) {
        speaker.device.setFact(facts::followUpItems, items);
        EXPECT_EQ(repair(phone, speakerID), heard);
        EXPECT_EQ(problems(), 0u);
    }
    // The share mode has to reach the speaker along with the key, from the entry that the phone
    // was given above.
    EXPECT_EQ(knownNetwork().get(kWiFiInfoShareMode, 0), 2);

    // With the phone on no network the session fails before it gets to 35.
    phone.device.setFact(facts::wifiNetwork, "");
    EXPECT_EQ(repair(phone, speakerID), "30 301000");
}

TEST_F(RealRepair, NeitherEndDealsWithAStranger) {
    speaker.device.setFact(facts::followUpItems, Array{"x-wifi"});
    AgentDevice& stranger = addPhone("Stranger", "lee@example.com");
    setDistance(stranger.device, speaker.device, 0.3);
    EXPECT_EQ(repair(stranger, speakerID), "35 30 -6754");

    using Verb = setup::Request::Verb;
    const Dictionary finish = recordFields::encode(
        setup::Request{Verb::finish, setup::Kind::repair, 0, {}, setup::Settings{.network = "Cabin", .key = cabinKey}});
    const Dictionary begin = recordFields::encode(setup::Request{Verb::step, setup::Kind::repair, 35});
    // Each request goes in a session of its own, so finish, which carries a key, is tried without
    // a begin before it and must be refused by itself.
    for (const Dictionary& request : {begin, finish})
        EXPECT_THAT(sendRaw(stranger.device, speakerID, setup::repairService, {request}),
                    testing::ElementsAre(kSFStatusNotProven));
    EXPECT_EQ(problems(), 0x11u);
    EXPECT_EQ(knownKey(), oldKey);

    // A service that would take anything is not given the phone's network.
    setDistance(stranger.device, phone.device, 0.3);
    std::vector<Dictionary> requests;
    stranger.app.run([&] {
        SFService& service = *stranger.app.keep(std::make_unique<SFService>());
        service.identifier = setup::repairService;
        service.receivedRequestHandler = [&](const auto&, const auto&, const Dictionary& request, auto respond) {
            requests.push_back(request);
            // Status 0 to everything, so the error below has to come from the phone's end.
            respond(0, {}, {});
        };
        service.activateWithCompletion({});
    });
    EXPECT_EQ(repair(phone, bluetoothIDOf(stranger.device)), "35 30 -6754");
    // There is one matcher, so exactly one request may arrive, and it must not carry the settings.
    EXPECT_THAT(requests,
                testing::ElementsAre(testing::Truly([](const auto& each) { return !each.contains("settings"); })));
}

TEST_F(RealRepair, APairedDeviceOfAnotherAccountIsAStrangerToo) {
    AgentDevice& watch = addAgents("Watch", {"watch"});
    watch.device.setPreference("saRepairEnabled", 1);
    setDistance(phone.device, watch.device, 0.3);
    // The pairing must have worked, or the refusal could be put down to its absence.
    ASSERT_EQ(pair(phone.device, watch.device), Error());
    EXPECT_EQ(repair(phone, bluetoothIDOf(watch.device)), "35 30 -6754");
}

}  // namespace
