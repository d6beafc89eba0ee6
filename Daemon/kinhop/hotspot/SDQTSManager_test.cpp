#include "Daemon/kinhop/hotspot/SDQTSManager.h"

#include <gtest/gtest.h>

#include "platform/settings/DynamicStore.h"
#include "platform/testing/TestWorld.h"

namespace {

TEST(QTSManagers, KnowTheHostsFromTheStartAndTellOnlyOfChanges) {
    int changes = 0;
    TestWorld world;
    TestProgram& program = world.addDevice().client();
    const auto publish = [&](int hosts, int usbHosts) {
        const Dictionary counts{{"Current", hosts}, {"Type", Dictionary{{"USB-Ethernet", usbHosts}}}};
        program.run([&] { *DynamicStore().set(kTetherlineKey, Dictionary{{"State", 1023}, {"Hosts", counts}}); });
        world.settle();
    };
    publish(1, 1);
    SDQTSManager& manager = *program.keep(
        program.run([&] { return std::make_unique<SDQTSManager>(Program::current().mainQueue, [&] { ++changes; }); }));
    EXPECT_EQ(program.run([&] { return manager.getState(); }), (SDQTSManager::State{1023, 0, 1}));
    EXPECT_TRUE(program.run([&] { return manager.hostIsOnlyUSBEthernet(); }));

    publish(1, 0);
    EXPECT_EQ(changes, 0);
    publish(2, 1);
    EXPECT_EQ(changes, 1);
    EXPECT_FALSE(program.run([&] { return manager.hostIsOnlyUSBEthernet(); }));
}

}  // namespace
