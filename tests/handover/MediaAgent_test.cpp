#include <gtest/gtest.h>

#include "Daemon/kinhop/SDMediaKinhopAgent.h"
#include "platform/settings/ScreenFacts.h"
#include "tests/nearby/NearbyWorld.h"

namespace {

struct MediaAgents : testing::Test, NearbyWorld {
    TestDevice& addLinked(const std::string& name, const std::string& deviceClass) {
        TestDevice& device = addConveyd(name, {deviceClass, kim});
        TestProgram& app = device.client();
        app.run([&] { app.keep(std::make_unique<AffinorLinkClient>())->activateWithCompletion({}); });
        return device;
    }
    bool says(const std::string& piece) {
        world.advance(5s);
        return daemon.run([&] { return agent.description(); }).find(piece) != std::string::npos;
    }

    TestDevice& phone = addConveyd("Phone", {"phone", kim});
    TestProgram& daemon = conveydOf(phone);
    SDMediaKinhopAgent& agent = *daemon.keep(daemon.run([] { return std::make_unique<SDMediaKinhopAgent>(); }));
};

TEST_F(MediaAgents, TriggerOnlyACloseSpeakerWhileTheScreenIsOn) {
    TestDevice &speaker = addLinked("Speaker", "audio-accessory"), &tablet = addLinked("Tablet", "tablet");
    agent.activate();
    EXPECT_TRUE(says("Device Discovery: off"));
    EXPECT_TRUE(phone.log->contains("### Failed to update"));

    phone.setPreference("mhEnabled", 1);
    daemon.run([&] { agent.prefsChanged(); });
    setDistance(phone, tablet, 0.05);
    EXPECT_TRUE(says("2 devices, 0 triggered"));
    setDistance(phone, speaker, 0.05);
    EXPECT_TRUE(says("2 devices, 1 triggered"));
    setDistance(phone, speaker, 1);
    EXPECT_TRUE(says("2 devices, 0 triggered"));

    setDistance(phone, speaker, 0.05);
    EXPECT_TRUE(says("1 triggered"));
    phone.setFact(facts::screenOn, false);
    EXPECT_TRUE(says("off, 0 devices, 0 triggered"));
    EXPECT_EQ(phone.log->count("Triggering not supported"), 2);
    EXPECT_EQ(phone.log->count("Untriggering"), 1);
}

TEST_F(MediaAgents, StayStoppedWhenInvalidatedWhileTheyStart) {
    phone.setPreference("mhEnabled", 1);
    agent.activate();
    agent.invalidate();
    EXPECT_TRUE(says("Companion Link: off\nDevice Discovery: off"));
    EXPECT_EQ(phone.log->count("CLink start"), 1);
}

}  // namespace
