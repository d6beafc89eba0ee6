/*
 * Checks what a phone learns from its paired watch: lock and wrist state, battery, dashboard
 * events and animation dates. Some tests change facts on the watch and let its own agents report
 * them; others send hand-made messages through send(). In both cases the clock must advance before
 * the result is read, mostly through known(), which puts the phone's whole view into one string.
 */
#include <gtest/gtest.h>

#include "Daemon/setup-agents/accessories/WatchMessage.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/keystore/DeviceLock.h"
#include "platform/kondu/Connection.h"
#include "platform/metrics/MetricsFile.h"
#include "platform/power/PowerFacts.h"
#include "platform/qdn/QDNService.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/LockFacts.h"
#include "platform/values/KPACK.h"
#include "tests/setup-agents/AgentWorld.h"
#include "vuvidir/SFPairedDeviceProtocols.h"

namespace {

struct PairedWatch : testing::Test, AgentWorld {
    // The passcode is set before pairing, so the first report already counts the watch as having
    // one. pair() returns an error, hence EXPECT_FALSE; the 20 seconds let the first state arrive.
    PairedWatch() {
        watch.device.run([] { *DeviceLock().setPasscode(asBytes("2580"), 1); });
        EXPECT_FALSE(pair(phone.device, watch.device));
        world.advance(20s);
    }

    // The lock state, the wrist state and each power source.
    std::string known() {
        // Asked inside conveyd, because the shared monitor is the one of the program that runs the
        // code. "1 1, Kim's 0.40" reads as lock state 1, wrist state 1 and a source at 40 percent;
        // without a watch it is "-1 0".
        std::string text = phone.conveyd.run([] {
            const auto monitor = SDStatusMonitor::sharedMonitor();
            return formatText("%d %d", monitor->pairedWatchLockState(), monitor->pairedWatchWristState());
        });
        for (const SFPowerSource& source : phone.accessoryPowerSources())
            text += formatText(", %s %.2f", source.name, source.chargeLevel);
        return text;
    }

    // Sends to the phone from any device. Bytes go out as they are, which allows broken messages,
    // and any other value is packed first.
    void send(AgentDevice& from, const Value& message) {
        const Bytes* bytes = message.as<Bytes>();
        from.conveyd.run([&] {
            *QDNService(WatchMessage::topic)
                 .sendProtobuf({bytes ? *bytes : *KPACKEncoderCreateData(message), 1},
                               {QDNCopyIDForDevice({.uniqueID = idOf(phone.device)})}, 300);
        });
        world.advance(1s);
    }

    AgentDevice& phone = addAgents("Phone");
    AgentDevice& watch = addAgents("Watch", {"watch"});
    // Refers into `phone` and so has to be declared after it.
    MemoryLog& log = *phone.device.log;
};

TEST_F(PairedWatch, ThePhoneFollowsItsWatchAndThenBothAreSilent) {
    EXPECT_EQ(known(), "0 3, Watch 1.00");
    watch.device.setFact(facts::lockState, facts::bagLocked);
    world.advance(1s);
    EXPECT_EQ(known(), "1 3, Watch 1.00");
    watch.device.setFact(facts::wrist, "undetected");
    world.advance(1s);
    EXPECT_EQ(known(), "1 1, Watch 1.00");
    watch.device.setFact(facts::batteryLevel, 40);
    watch.device.setFact(facts::deviceName, "Kim's");
    world.advance(1s);
    EXPECT_EQ(known(), "1 1, Kim's 0.40");

    // No fact changes from here on, so any update counted in the next ten minutes would be
    // needless talk between the two.
    log.clear();
    watch.device.log->clear();
    world.advance(10min);
    EXPECT_EQ(log.count("Sending state update") + watch.device.log->count("Sending state update"), 0);

    // Once the watch is out of reach the phone must drop what it knew, not go on showing old
    // values.
    cut(phone.device, watch.device);
    world.advance(4s);
    EXPECT_EQ(known(), "-1 0");
    joinAll();
    world.advance(12s);
    EXPECT_EQ(known(), "1 1, Kim's 0.40");

    phone.conveyd.restart();
    world.advance(17s);
    EXPECT_EQ(known(), "1 1, Kim's 0.40") << "it asks";
}

TEST_F(PairedWatch, OnlyTheActiveWatchCounts) {
    // Paired last, it becomes the one that counts. Lacking a passcode it reports lock state 3,
    // which also tells it apart from the first watch.
    AgentDevice& second = addAgents("Second", {"watch"});  // without a passcode
    second.device.setFact(facts::wrist, "off");
    ASSERT_FALSE(pair(phone.device, second.device));
    world.advance(20s);
    const std::string ofSecond = known();
    EXPECT_EQ(ofSecond, "3 2, Second 1.00");
    // Would change both the wrist state and the level if the phone listened to the first watch.
    send(watch, Dictionary{{"met", 1}, {"wst", 3}, {"pis", true}, {"pcl", 0.1}});
    EXPECT_EQ(known(), ofSecond);
}

TEST_F(PairedWatch, TheSecondCopyOfAnUpdateIsDroppedAndNonsenseChangesNothing) {
    // "pai" identifies an update. The levels differ on purpose, so that known() shows which copies
    // were taken.
    const auto update = [&](double level, int identifier) {
        send(watch, Dictionary{{"met", 4}, {"pis", true}, {"pcl", level}, {"pai", identifier}});
        return known();
    };
    EXPECT_EQ(update(0.5, 7), "0 3, Watch 0.50");
    EXPECT_EQ(update(0.6, 7), "0 3, Watch 0.50");
    // Taken again: dropping the second copy also forgets the identifier, so a third one counts as
    // new.
    EXPECT_EQ(update(0.7, 7), "0 3, Watch 0.70");
    // Twenty other identifiers push 7 out of the memory. Otherwise the next update with 7 would be
    // dropped as a second copy.
    for (int identifier = 100; identifier < 120; ++identifier) update(0.1, identifier);
    EXPECT_EQ(update(0.8, 7), "0 3, Watch 0.80") << "it remembers 20";

    Bytes cutShort = *KPACKEncoderCreateData(Dictionary{{"met", 1}, {"lst", 1}});
    cutShort.pop_back();
    // Many rows carry a value that would show if it were used: "lst" 1 would turn the leading 0
    // into 1, and "pcl" 0.2 would replace 0.80.
    const Value nonsense[] = {
        Bytes(),
        cutShort,
        Array{1},
        Dictionary{{"lst", 1}},
        Dictionary{{"met", 2}, {"lst", 1}},
        Dictionary{{"met", 4}, {"lst", 1}, {"pis", false}, {"pcl", 0.2}},
        Dictionary{{"met", 1}, {"lst", -2}, {"wst", "on"}, {"pis", true}, {"pcl", "full"}},
        Dictionary{{"met", 1}, {"lst", 1ll << 40}, {"wst", -1}, {"pis", true}, {"pcl", 1e9}},
        Dictionary{{"met", 5}, {"dae", Dictionary{{"dan", 3}}}},
    };
    for (const Value& message : nonsense) {
        send(watch, message);
        EXPECT_EQ(known(), "0 3, Watch 0.80") << message.description();
    }
}

TEST_F(PairedWatch, DashboardEntriesAreRecordedAndAnyProgramGetsTheLatestAnimationDate) {
    send(watch, Dictionary{{"met", 5}, {"dae", Dictionary{{"dan", "charged"}, {"dad", Dictionary{{"times", 2}}}}}});
    const Bytes events = *readFile(phone.device.folder / metrics::folderName / metrics::eventsFile);
    EXPECT_NE(asText(events).find(R"({"event":"charged","fields":{"times":2}})"), std::string_view::npos);

    // The later date is sent first, so the older one arriving afterwards must not replace it.
    for (const double seconds : {2e9, 1.5e9}) send(watch, Dictionary{{"met", 1}, {"pad", Date{seconds}}});
    std::optional<Date> date;
    TestProgram& anybody = phone.device.client();
    anybody.run([&] {
        // The reply may come after this lambda has returned, so the program keeps the connection
        // until then.
        anybody.keep(kondu::Connection::toService(kSFPairedDeviceServiceName, Program::current().mainQueue))
            ->remote<SFPairedDeviceDaemonInterface>()
            ->requestAnimationDateWithCompletion([&](std::optional<Date> latest, const Error&) { date = latest; });
    });
    world.settle();
    EXPECT_EQ(date, Date{2e9});
}

}  // namespace
