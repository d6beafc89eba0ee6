/*
 * Checks that the stored list outlasts a reboot, that a damaged file is left as it is, that
 * observers hear of real changes only, and that a client does not take an unreadable list for an
 * empty one. Programs of one simulated device share the list through its disk.
 */
#include "platform/bluetooth/PairedThings.h"

#include <gtest/gtest.h>

#include "platform/bluetooth/BrambleBluetoothClient.h"
#include "platform/testing/TestDisk.h"
#include "platform/testing/TestWorld.h"

namespace bluetooth {
namespace {

TEST(PairedThingsList, LastsAndTellsTheOtherProgramsOfRealChanges) {
    int changes = 0;
    TestWorld world;
    TestDevice& phone = world.addDevice();
    TestProgram& observer = phone.client();
    observer.run([&] { observer.keep(PairedThings().observe(Program::current().mainQueue, [&] { ++changes; })); });
    const auto add = [&](const PairedThing& thing) {
        phone.run([&] { *PairedThings().add(thing); });
        world.settle();
    };

    PairedThing buds{{{1}}, "Buds", {1, 2, 3, 4, 5, 6}, 8194, 1}, box{{{2}}, "Box"};
    add(buds);
    add(box);
    // Four adds make three changes, as this one leaves the list as it was.
    add(box);
    buds.tags = {"left"};
    add(buds);
    EXPECT_EQ(changes, 3);

    phone.reboot();
    // Buds stays first although it was added again last, since its entry is replaced in place.
    EXPECT_EQ(PairedThings(phone.device).all(), (std::vector{buds, box}));
    phone.run([&] { *PairedThings().remove(buds.identifier); });
    EXPECT_EQ(PairedThings(phone.device).find(buds.identifier), std::nullopt);
    EXPECT_EQ(PairedThings(phone.device).find(box.identifier), box);

    const Path file = phone.device.libraryFolder() / "Bluetooth/paired";
    *replaceFile(file, asBytes("damaged"));
    // An add that cannot read the list fails instead of starting a new one.
    EXPECT_FALSE(PairedThings(phone.device).add(buds));
    EXPECT_EQ(asText(*readFile(file)), "damaged");
}

TEST(PairedThingsList, AClientHearsOfNoEndThatIsNone) {
    std::vector<std::string> heard;
    TestWorld world;
    TestDevice& phone = world.addDevice();
    TestProgram& program = phone.client();
    const PairedThing buds{{{1}}, "Buds"}, box{{{2}}, "Box"}, pen{{{3}}, "Pen"};
    *PairedThings(phone.device).add(buds);
    program.run([&] {
        const auto client = program.keep(std::make_shared<BrambleBluetoothClient>(Program::current().mainQueue));
        client->devicePairedHandler = [&](const PairedThing& thing) { heard.push_back("paired " + thing.name); };
        client->deviceUnpairedHandler = [&](const PairedThing& thing) { heard.push_back("unpaired " + thing.name); };
        client->activate();
    });
    world.settle();
    {
        // While the folder is unreadable, the client cannot load the list after the change. Taking
        // that for an empty list would report Buds as unpaired. The add itself is spared the
        // trouble, so Box is due once the list can be read again.
        const testDisk::Trouble passing(phone.device.libraryFolder() / "Bluetooth", testDisk::Trouble::unreadable);
        phone.run([&] {
            const testDisk::Spared spared;
            *PairedThings().add(box);
        });
        world.settle();
    }
    phone.run([&] { *PairedThings().add(pen); });
    world.settle();
    EXPECT_EQ(heard, (std::vector<std::string>{"paired Buds", "paired Box", "paired Pen"}));
}

}  // namespace
}  // namespace bluetooth
