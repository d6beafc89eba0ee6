/*
 * Checks the order of turns with five pieces from three addresses: a letter marks a piece running
 * on the work queue, a dot its follow-up on the main queue.
 */
#include "Daemon/flicket/receiver/WorkByAddress.h"

#include <gtest/gtest.h>

#include "platform/testing/TestWorld.h"

TEST(WorkByAddress, AddressesTakeTurnsAndNoneBeginsBeforeTheMainQueueIsDoneWithTheLast) {
    std::string order;
    TestWorld world;
    world.addDevice().run([&] {
        for (const std::string address : {"a", "a", "a", "b", "c"})
            Program::current().shared<WorkByAddress>()->add(address, [&order, address] {
                order += address;
                return address == "c" ? Task() : Task([&order] { order += "."; });
            });
    });
    world.settle();
    // "c" answers an empty Task and so leaves no dot; the turn then wraps round to the two pieces
    // left for "a".
    EXPECT_EQ(order, "a.b.ca.a.");
}
