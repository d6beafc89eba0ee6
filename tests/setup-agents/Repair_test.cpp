/*
 * Tests how a device that needs mending publishes its problems and how a phone nearby repairs the
 * devices of its own account. A fake provider stands in for both ends: it notes what the agents
 * ask for and keeps the progress handler of whichever end was activated last. A test changes facts
 * or brings things near, plays the outcome through report(), and then compares the published flags
 * or the noted calls.
 */
#include <gmock/gmock.h>

#include "platform/launch/NotifyName.h"
#include "platform/sensors/HealthFacts.h"
#include "platform/sensors/SystemFacts.h"
#include "platform/settings/FollowUpFacts.h"
#include "platform/settings/ManagedFacts.h"
#include "tests/setup-agents/AgentWorld.h"
#include "vuvidir/SFDeviceRepair.h"

namespace {

using Texts = std::vector<std::string>;

// Notes what is asked of both ends, and lets the test report their progress.
struct FakeRepairs final : SFDeviceRepairProvider {
    struct Service final : SFDeviceRepairService {
        explicit Service(FakeRepairs& all) : all(all) {}
        void setProblemFlags(std::uint64_t flags) override { all.offered = flags; }
        // The handler is copied at activation, so it has to be set before. Service and session
        // share one slot, and report() reaches the one that was activated last.
        void activate() override { all.progress = progressHandler; }
        // Notes the flags offered at this moment, which shows whether they were set to zero before
        // the service was stopped.
        void invalidateWithFlags(std::uint32_t) override { all.calls.push_back(formatText("stop at %d", all.offered)); }
        FakeRepairs& all;
    };
    struct Session final : SFDeviceRepairSession {
        explicit Session(FakeRepairs& all) : all(all) {}
        void activate() override {
            all.calls.push_back("repair " + peerDevice.name);
            all.progress = progressHandler;
        }
        void invalidate() override { all.calls.push_back("end"); }
        std::string qdnIdentifier() const override { return {}; }
        FakeRepairs& all;
    };

    std::unique_ptr<SFDeviceRepairService> makeService() override { return std::make_unique<Service>(*this); }
    std::unique_ptr<SFDeviceRepairSession> makeSession() override { return std::make_unique<Session>(*this); }

    std::uint64_t offered = 0;
    Texts calls;
    SFSetupProgressHandler progress;
};

struct Repair : testing::Test, AgentWorld {
    AgentDevice& add(const std::string& name, const Profile& profile) {
        // The row holds its own shared pointer to the fake, and publishes it inside the program
        // that runs the row.
        return addAgents(name, profile,
                         {[fake = fake](CoreRegistry&) { Program::current().publish<SFDeviceRepairProvider>(fake); }});
    }

    void report(AgentDevice& on, std::uint32_t event) {
        // Calls a copy of the handler, because the call may lead to another activate() that
        // assigns progress while the handler is still running.
        on.conveyd.run([&] { SFSetupProgressHandler(fake->progress)(event, {}); });
        world.settle();
    }

    // Reads the flags as another program sees them, through the state of the notify name, and
    // checks that the repair service was offered the same ones.
    std::uint64_t problemsOf(AgentDevice& speaker) {
        const std::uint64_t state = speaker.app.run([] { return NotifyName(kSFProblemsName).state(); });
        EXPECT_EQ(fake->offered, state);
        return state;
    }

    const std::shared_ptr<FakeRepairs> fake = std::make_shared<FakeRepairs>();
};

TEST_F(Repair, ProblemsFollowTheirSources) {
    AgentDevice& speaker = add("Speaker", {"audio-accessory"});
    speaker.device.setPreference("saQDP", true);
    const char* renew = "com.velmar.VAFollowUpIdentifier.RenewCredentials";
    struct Step {
        const FactInfo& fact;
        Value value;
        std::uint64_t problems;
    };
    // The steps build on each other, as a fact keeps its value until a later step changes it. With
    // the renewal item listed, data becoming available again takes 0x20007 to 0x7, so just 0x20000
    // goes. The hardware item's 0x100 outlasts the emptied list.
    const Step steps[] = {
        {facts::wifiHealth, 3, 0x10011},
        {facts::followUpItems, Array{"x-unknown", ""}, 0x10011},
        {facts::wifiHealth, 0, 0x11},
        {facts::wifiHealth, 1, 0},
        {facts::vpnError, "IPsec:21", 0x8001},
        {facts::vpnError, "IPsec:20", 0},
        {facts::cloudDataAvailable, false, 0x20001},
        {facts::followUpItems, Array{renew}, 0x20007},
        {facts::cloudDataAvailable, true, 0x7},
        {facts::storeAccount, false, 0x7},
        {facts::followUpItems, Array{renew, "x-hw"}, 0x103},
        {facts::followUpItems, Array{}, 0x101},
    };
    for (const Step& step : steps) {
        speaker.device.setFact(step.fact, step.value);
        EXPECT_EQ(problemsOf(speaker), step.problems) << step.fact.name << " " << step.value.description();
    }
    // The flags published by the last step are 0x101, but the state text names 0x100 alone; bit
    // 0x1 is set in each nonzero value of the table.
    EXPECT_THAT(stateOf(speaker.device), testing::HasSubstr("Problems: 0x100 < Hardware >, RepairService On"));
}

TEST_F(Repair, ARepairClearsAllProblemsAndAnAssertionHidesThem) {
    AgentDevice& speaker = add("Speaker", {"audio-accessory"});
    speaker.device.setFact(facts::followUpItems, Array{"x-wifi"});
    TestProgram& holder = speaker.holdAssertion(kSFAssertionPreventRepair);
    EXPECT_EQ(problemsOf(speaker), 0u);
    // The follow-up item had already raised problems, so the zero shows that they were withdrawn
    // before the service was stopped.
    EXPECT_EQ(fake->calls, Texts{"stop at 0"});
    holder.kill();
    EXPECT_EQ(problemsOf(speaker), 0x11u) << "the good Wi-Fi that it finds clears nothing";

    speaker.device.setFact(facts::wifiHealth, 3);
    report(speaker, SFSetupEventSetupFinished);
    EXPECT_EQ(problemsOf(speaker), 0u);
    EXPECT_EQ(Facts(speaker.device.device).get(facts::wifiHealth), 1);
}

TEST_F(Repair, OwnDevicesAreRepairedInTurnUntilOneFails) {
    AgentDevice& phone = add("Phone", {.account = kim});
    // A problem report is an action 10 sighting with the flags in it, sent by a thing of the same
    // account at distance 0.3.
    const auto bringNear = [&](const std::string& name, std::uint64_t problems) {
        TestThing speaker(addDevice(name, {.account = kim}), bluetooth::Kind::action, 300ms);
        setDistance(phone.device, speaker.device, 0.3);
        speaker.say({{"action", 10}, {"setup", true}, {"problems", problems}});
        letSightingsCome();
    };
    bringNear("First", 0x11);
    report(phone, SFSetupEventSetupFinished);
    bringNear("Second", 0x11);
    report(phone, SFSetupEventError);
    bringNear("Third", 0x11);
    // First ends well and Second with an error, and after that Third is not even begun. The
    // exchange also empties the list for the next part.
    EXPECT_EQ(std::exchange(fake->calls, {}), (Texts{"repair First", "end", "repair Second", "end"}));
    EXPECT_EQ(phone.takeCards(), Texts{});

    phone.device.setFact(facts::wifiNetwork, "Cabin");
    letSightingsCome();
    EXPECT_EQ(fake->calls.size(), 1u) << "with Wi-Fi it is worth another try";
    letSightingsCome();
    report(phone, SFSetupEventSetupFinished);
    // Differs from the flags used before by 0x10000, and that bit is enough to keep the phone from
    // trying: the two calls are the start and end of the repair before it.
    bringNear("Enterprise", 0x10011);
    EXPECT_EQ(fake->calls.size(), 2u) << "that needs the user";

    fake->calls.clear();
    phone.turnScreenOffAndOn();
    letSightingsCome();
    // Forbidding setup ends the running repair by itself; no progress was reported for it.
    phone.device.setFact(facts::setupAllowed, false);
    EXPECT_EQ(fake->calls, (Texts{"repair First", "end"}));
}

}  // namespace
