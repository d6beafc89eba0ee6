/*
 * Tests SDNearbyAgent in a simulated neighbourhood: what it advertises, which devices it counts as
 * its account's own, its proximity thresholds, and its alerts and state reports. A test changes
 * facts, preferences or distances, lets simulated time pass, and reads the outcome from the ether,
 * the agent's state text, the recorded metrics or a handler. Where a test walks through a table,
 * the rows build on the state left by those before them, so they can be neither reordered nor run
 * alone.
 */
#include <gmock/gmock.h>

#include "Daemon/metrics/MetricIdentifiers.h"
#include "Daemon/metrics/ProximityRecords.h"
#include "Daemon/nearby/OwnAdvertisements.h"
#include "Daemon/nearby/RemoteDiagnostics.h"
#include "platform/alerts/UserAlerts.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/sensors/SystemFacts.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/testing/RecordedMetrics.h"
#include "tests/nearby/NearbyWorld.h"
#include "vuvidir/SFCoordinatedAlertRequest.h"
#include "vuvidir/nearby/AdvertisementFields.h"

namespace {

using testing::HasSubstr;
using testing::Not;

struct Agent : testing::Test, NearbyWorld {
    // The fields of all advertisements in the ether, run together without a separator. An empty
    // text stands for silence.
    std::string onAir() {
        std::string text;
        for (const Bytes& bytes : ether.advertisements()) text += adField::show(adField::decode(bytes));
        return text;
    }
};

TEST_F(Agent, NearbyInfoFollowsFlagsScreenAndAccount) {
    TestDevice& phone = addConveyd("Phone");
    // The mask says which bits change and the flags give their new values, so flags outside the
    // mask have no effect: 0xFF with mask 0x01 switches on bit 0 alone.
    const auto update = [&](std::uint32_t flags, std::uint32_t mask) {
        withAgent(phone, [&](SDNearbyAgent& agent) { agent.unlockUpdateAdvertising(flags, mask); });
    };
    const auto unlocking = [&](bool active) {
        withAgent(phone, [&](auto& agent) { agent.setAutoUnlockActive(active); });
    };
    // The flags add up over the rows. By "more" they are 0x2F; "done" writes 0x10 under mask 0x3D,
    // which clears bits 0, 2, 3 and 5, sets bit 4 and leaves bit 1, so 0x12 remains and shows as
    // uw=1. "always" clears bit 1, and 0x10 alone still keeps the advertisement up, which 0x20
    // alone did not. "none" clears the rest.
    const struct {
        const char* name;
        Task act;
        std::string fields, interval;
    } steps[] = {
        {"no account", [] {}, ""},
        {"signed in", [&] { phone.setFact(facts::accountName, kim); }, "activity=7", "1.0"},
        {"busy", [&] { phone.setFact(facts::activityLevel, 9); }, "activity=9", "1.0"},
        {"screen off", [&] { phone.setFact(facts::activityLevel, 0), phone.setFact(facts::screenOn, false); }, ""},
        {"a rate alone", [&] { update(0x20, 0x20); }, ""},
        {"enabled", [&] { update(0xFF, 0x01); }, "activity=3 ue=1", "0.3"},
        {"more", [&] { update(0x0E, 0x0E); }, "activity=3 ue=1 uw=1 wl=1", "0.1"},
        {"unlocking", [&] { unlocking(true); }, ""},
        {"done", [&] { unlocking(false), update(0x10, 0x3D); }, "activity=3 uw=1", "1.0"},
        {"always", [&] { update(0, 0x02); }, "activity=3", "1.0"},
        {"none", [&] { update(0, 0x3F); }, ""},
        {"a watch in use", [&] { phone.setFact(facts::deviceClass, "watch"), phone.setFact(facts::screenOn, true); },
         ""},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(step.name);
        step.act();
        EXPECT_EQ(onAir(), step.fields);
        // Rows that expect silence name no interval, so there is nothing to look for in the state
        // text.
        if (!step.fields.empty()) {
            EXPECT_THAT(stateOf(phone), HasSubstr("nearby info every " + step.interval + " s: " + step.fields));
        }
    }
}

TEST_F(Agent, CallsBeforeItsActivationWaitInOrderForItsQueue) {
    // This feature makes no object. Its make function is just a place from which to call the agent
    // while conveyd is still being put together.
    const auto early = [](CoreRegistry& registry) {
        registry.features.push_back({.name = "early", .make = [] {
                                         SDNearbyAgent::sharedNearbyAgent()->unlockUpdateAdvertising(0x03, 0x03);
                                         SDNearbyAgent::sharedNearbyAgent()->unlockUpdateAdvertising(0, 0x01);
                                         return nullptr;
                                     }});
    };
    TestDevice& phone = addConveyd("Phone", {}, {early});
    // The phone has already started once without this preference, so the restart plays the early
    // calls again with it set.
    phone.setPreference("highPriorityQueue", true);
    conveydOf(phone).restart();
    world.settle();
    // The first call sets bits 0 and 1 and the second clears bit 0, which leaves uw. Played in
    // reverse, both bits would remain and ue=1 would show as well.
    EXPECT_EQ(onAir(), "activity=7 uw=1");
}

TEST_F(Agent, DeviceSetsHaveEachChangeBeforeItIsAnnounced) {
    TestDevice& phone = addConveyd("Phone", {.account = kim});
    // These hold what the agent answered during the latest notification, not what it would answer
    // now. A notification sent ahead of its change would therefore leave an old set here and fail
    // the test.
    std::set<Uuid> sharing, boxes;
    int accountChanges = 0;
    withAgent(phone, [&](SDNearbyAgent& agent) {
        EXPECT_THAT(agent.qdnBluetoothDeviceIDsForSharing(), testing::IsEmpty());
        // Published in the daemon's program so that the subscription outlives this block; the
        // observer must still be there for all the changes below.
        Program::current().publish<Subscription>(std::make_shared<Subscription>(
            NotificationCenter::current()->observe("", &agent, [&](const Notification& note) {
                accountChanges += note.name == SDNotificationNameQDNAccountsChanged;
                sharing = agent.qdnBluetoothDeviceIDsForSharing();
                boxes = agent.qdnBluetoothDeviceIDsForTelvanes();
            })));
    });
    TestDevice &desk = addDevice("Desk", {.account = kim}), &box = addDevice("Box", {.account = kim});
    addDevice("Stranger", {.account = "sam@example.com"});
    // The box joins as an ordinary device of the account and counts as a Telvane only by its model
    // code, so it has to be in both sets.
    box.setFact(facts::modelCode, "Telvane5,3");
    EXPECT_EQ(sharing, (std::set{bluetoothIDOf(desk), bluetoothIDOf(box)}));
    EXPECT_EQ(boxes, std::set{bluetoothIDOf(box)});
    EXPECT_THAT(stateOf(phone, "qdn"), testing::AllOf(HasSubstr(bluetoothIDOf(box).text()), Not(HasSubstr("Clients"))));

    box.setFact(facts::accountName, "sam@example.com");
    EXPECT_EQ(sharing, std::set{bluetoothIDOf(desk)});
    // Another device leaving the account changes the sets without counting as a change of
    // accounts. Signing the phone itself out does count, once, and empties the set.
    EXPECT_EQ(accountChanges, 0);
    phone.setFact(facts::accountName, "");
    EXPECT_EQ(sharing, std::set<Uuid>());
    EXPECT_EQ(accountChanges, 1);

    const auto remember = [&](const char* qdnIdentifier, Uuid identifier) {
        withAgent(phone, [&](SDNearbyAgent& agent) { agent.qdnAddCachedQDNIdentifier(qdnIdentifier, {identifier}); });
    };
    remember("old", {{1}});
    // The first identifier is remembered 901 s before the second. By then its entry no longer
    // gives a name, while the fresh one does.
    world.advance(901s);
    remember("new", {{2}});
    withAgent(phone, [](SDNearbyAgent& agent) {
        EXPECT_EQ(agent.knownDevices.describe({.identifier = {{1}}}).qdnIdentifier, "");
        EXPECT_EQ(agent.knownDevices.describe({.identifier = {{2}}}).qdnIdentifier, "new");
    });
}

TEST_F(Agent, TheMostSpecificEntryOfTheProximityTableWins) {
    using Type = SDNearbyAgent::ProximityType;
    TestDevice& phone = addConveyd("Phone");
    const SFDevice buds{.model = "Buds1,1"}, other{.model = "Other"};
    withAgent(phone, [&](SDNearbyAgent& agent) {
        EXPECT_EQ(agent.bleProximityRSSIThreshold("kb"), -60);
        // A name or type without a threshold gives 0 and not an error.
        EXPECT_EQ(agent.bleProximityRSSIThreshold("unknown"), 0);
        EXPECT_EQ(agent.bleProximityRSSIThresholdForType(Type::status, buds), -50);
        EXPECT_EQ(agent.bleProximityRSSIThresholdForType(Type{2}, buds), 0);
    });
    // The first entry would win with -1, but it names another model for the phone itself. Of the
    // rest, -30 asks for the peer's model, -35 for the phone's own and -40 for neither. The string
    // is no entry at all and must not disturb the others.
    const Array entries{Dictionary{{"rssi", -1}, {"model", "Another1,1"}, {"peerModel", "Buds1,1"}},
                        Dictionary{{"rssi", -30}, {"peerModel", "Buds1,1"}}, Dictionary{{"rssi", -40}},
                        Dictionary{{"rssi", -35}, {"model", "Linux1,1"}}, "nonsense"};
    phone.setPreference("proximityTable",
                        Dictionary{{"ppEn", entries}, {"action5", Dictionary{{"rssi", -70}}}, {"kb", 3}});
    withAgent(phone, [&](SDNearbyAgent& agent) {
        // For the buds three entries fit, and the peer's model outranks the phone's own: -30. For
        // the other device the entry with the peer's model drops out, and the phone's own model
        // beats the general entry: -35.
        EXPECT_EQ(agent.bleProximityRSSIThresholdForType(Type::pairing, buds), -30);
        EXPECT_EQ(agent.bleProximityRSSIThresholdForType(Type::pairing, other), -35);
        // The preference gives "kb" a plain number where a dictionary belongs, so the built-in
        // value stays.
        EXPECT_EQ(agent.bleProximityRSSIThreshold("kb"), -60);
        // Reaching the threshold is enough: -70 meets the -70 of action5. Action 6 has no entry in
        // the table, and even -46 is too weak for it.
        EXPECT_TRUE(agent.bleProximityEstimatorForActionType(5, other)->update(-70));
        EXPECT_FALSE(agent.bleProximityEstimatorForActionType(6, other)->update(-46));
    });
}

TEST_F(Agent, TheBusiestOwnDeviceAlerts) {
    TestDevice& phone = addConveyd("Phone", {.account = kim});
    // Its 14 is above every level the phone has below, so the phone would lose each comparison if
    // a device outside the account took part.
    addThing("Stranger", bluetooth::Kind::nearbyInfo).say({{"activity", 14}});
    TestProgram& app = appOn(phone);
    TestDevice* desk = nullptr;
    // An `others` of -1 marks the cases that are decided without a scan. Booleans left out are
    // false. With Desk near, two others are counted; with Desk out of reach one remains, although
    // no other device of the account is there. Desk is created in the second row and moved in the
    // sixth.
    const struct {
        const char* name;
        Task prepare;
        std::uint32_t type;
        int level, others;
        bool best, phoneCall, veryActive;
    } cases[] = {
        {"alone", [] {}, 1, 0, -1, true},
        {"equals", [&] { desk = &addConveyd("Desk", {.account = kim}); }, 1, 7, 2, true},
        {"the other is busier", [&] { phone.setFact(facts::screenOn, false); }, 3, 3, 2, false},
        {"a call", [] {}, 2, 0, -1, true, true},
        {"forced", [&] { phone.setPreference("caForce", true); }, 1, 3, 2, true},
        {"out of reach", [&] { phone.setPreference("caForce", {}), setDistance(phone, *desk, 50); }, 1, 3, 1, true},
        {"very active", [&] { phone.setFact(facts::activityLevel, 11); }, 1, 11, -1, true, false, true},
        {"switched off", [&] { phone.setPreference("caEnabled", false); }, 2, 1, -1, true},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        each.prepare();
        std::vector<bool> answers;
        auto& request = *app.keep(app.run([] { return std::make_unique<SFCoordinatedAlertRequest>(); }));
        app.run([&] {
            request.alertType = each.type;
            request.completionHandler = [&](bool best, Error error) {
                EXPECT_FALSE(error);
                answers.push_back(best);
            };
            request.start();
        });
        world.advance(999ms);
        // Without a scan the answer is there within 999 ms; with one it must still be pending
        // then.
        EXPECT_EQ(answers.empty(), each.others >= 0);
        world.advance(1min);
        // Compares the whole list, so a second call of the completion handler within the minute
        // would fail too.
        EXPECT_EQ(answers, std::vector{each.best});
        EXPECT_EQ(ether.scannerCount(), 0u);

        const auto records =
            RecordedMetrics(phone.folder).records<QMTSharingCoordinatedAlertResult>(metricID::coordinatedAlertResult);
        // The metrics of earlier cases stay in the folder, so the first case expects 1 record and
        // the eighth 8: one for each request.
        ASSERT_EQ(records.size(), std::size_t(&each - cases + 1));
        const Dictionary wanted{
            {"eventType", each.type}, {"activityLevel", each.level},         {"otherDevices", each.others},
            {"bestIsMe", each.best},  {"skipScanPhoneCall", each.phoneCall}, {"skipScanVeryActive", each.veryActive}};
        EXPECT_EQ(records.back().description(), wanted.description());
    }
}

TEST_F(Agent, TheLeashAlertComesOnceForEachAbsenceAndGoesWithIt) {
    // Stands in for the system's alerts. Shown and withdrawn alerts go into one list, so that
    // their order can be checked.
    struct Alerts final : UserAlerts {
        Result<void> show(const UserAlert& alert, UserAlert::Answered) override {
            return seen.push_back(alert.message), Result<void>();
        }
        void withdraw(std::string_view) override { seen.push_back("withdrawn"); }
        std::vector<std::string> seen;
    };
    const auto alerts = std::make_shared<Alerts>();
    // Published while conveyd is being put together, so that its features find this object instead
    // of another.
    TestDevice& phone =
        addConveyd("Phone", {}, {[=](CoreRegistry&) { Program::current().publish<UserAlerts>(alerts); }});
    TestDevice& watch = addDevice("Watch", {.deviceClass = "watch"});
    ASSERT_FALSE(pair(phone, watch));
    // One absence: away for the given time, then back. The list is taken after the return, so a
    // withdrawal is part of the result, and it is emptied for the next absence.
    const auto leaveFor = [&](Duration time) {
        setDistance(phone, watch, 50);
        world.advance(time);
        setDistance(phone, watch, 1);
        return std::exchange(alerts->seen, {});
    };
    EXPECT_THAT(leaveFor(1min), testing::IsEmpty());
    phone.setPreference("leashEnabled", true);
    // Neither absence of 9 s is long enough. Coming back has to start the count anew, or the
    // second would bring the total to 18 s and raise the alert.
    EXPECT_THAT(leaveFor(9s), testing::IsEmpty());
    EXPECT_THAT(leaveFor(9s), testing::IsEmpty());
    // A whole hour brings one alert and no repeats, and the return withdraws it.
    EXPECT_THAT(leaveFor(1h), testing::ElementsAre("Watch is no longer near.", "withdrawn"));
}

TEST_F(Agent, OnlyAnInternalBuildShowsItsStateAndOnlyToOwnDevices) {
    TestDevice& phone = addConveyd("Phone", {.account = kim});
    // Asks from a new program on the given device. The result is "refused" for an error, the state
    // text for a response, and empty if neither came within the 20 s, so a missing answer cannot
    // pass as a refusal.
    const auto askFrom = [&](TestDevice& device) {
        std::string answer;
        TestProgram& tool = device.client();
        auto& link = *tool.keep(tool.run([] { return std::make_unique<AffinorLinkClient>(); }));
        tool.run([&] { link.activateWithCompletion([](const Error&) {}); });
        world.settle();
        tool.run([&] {
            link.sendRequestID(SDRequestIDStateDump, {}, idOf(phone), {}, [&](auto response, auto, const Error& error) {
                answer = error ? "refused" : response->get("state", "");
            });
        });
        world.advance(20s);
        return answer;
    };
    TestDevice &desk = addDevice("Desk", {.account = kim}),
               &stranger = addDevice("Other", {.account = "sam@example.com"});
    EXPECT_EQ(askFrom(desk), "refused");
    // The fact is changed while conveyd runs, here and again below, so the daemon has to look at
    // it for each request and not just at its start.
    phone.setFact(facts::internalBuild, true);
    EXPECT_THAT(askFrom(desk), HasSubstr("Advertising nearby info"));
    // Asked while the phone still is an internal build, so only the account can be the reason for
    // the refusal.
    EXPECT_EQ(askFrom(stranger), "refused");
    phone.setFact(facts::internalBuild, false);
    EXPECT_EQ(askFrom(desk), "refused");
}

}  // namespace
