/*
 * Tests two kinds of Network through the same calls: the one a program has without publishing any,
 * used over the loopback interface, and a simulated one with the hosts "phone" and "watch". The
 * tests go through reach(), which makes one attempt on the main queue and turns its outcome into
 * text, so that an expectation is either the remote host followed by its scope or an error code.
 */
#include "platform/net/Network.h"

#include <gtest/gtest.h>

#include "platform/net/MemoryNetwork.h"
#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/queues/ThreadEngine.h"
#include "platform/queues/VirtualEngine.h"

namespace {

// The address that was reached, or the error.
std::string reach(Program& program, const NetworkAddress& address, const NetworkRoute& route = {}) {
    const Semaphore done(program.engine);
    std::string outcome = "no answer";
    // Declared out here because the attempt lasts only as long as its subscription, which must
    // outlive the block that starts it.
    Subscription attempt;
    program.mainQueue->sync([&] {
        attempt = Network::current()->connect(address, route, program.mainQueue, [&](Result<NetworkConnection> made) {
            outcome = made ? made->remote.host + made->remote.scope : std::to_string(made.error().code);
            done.signal();
        });
    });
    done.wait(60s);
    // The handler refers to locals of this function, so after a timeout the attempt has to end on
    // its own queue before they go.
    program.mainQueue->sync([&] { attempt.cancel(); });
    return outcome;
}

TEST(SocketNetworks, ListenOnAnInterfaceAndFreeThePortAtOnce) {
    ThreadEngine engine;
    Device device(engine, {});
    Program program(device, "test");
    const auto queue = program.mainQueue;
    const auto network = queue->syncValue(Network::current);
    EXPECT_EQ(network->interfaceName(network->interfaceIndex("lo").value()), "lo");

    const Semaphore accepted(engine);
    auto listener = *network->listen(0, "lo", queue, [accepted](NetworkConnection incoming) {
        if (incoming.remote.host == "127.0.0.1") accepted.signal();
    });
    const NetworkAddress address{"127.0.0.1", listener.port};
    EXPECT_EQ(reach(program, address, {.requiredInterface = "lo"}), "127.0.0.1");
    EXPECT_TRUE(accepted.wait(60s));
    EXPECT_EQ(reach(program, address, {.forbiddenInterface = "lo"}), "51");
    EXPECT_EQ(network->listen(listener.port, "lo", queue, {}).error().code, posix::addressInUse);
    EXPECT_EQ(network->listen(0, "absent0", queue, {}).error().code, posix::addressNotAvailable);

    queue->sync([&] { listener.listening.cancel(); });
    EXPECT_EQ(reach(program, address), "61");
}

TEST(MemoryNetworks, ConnectOverTheLinksThatAreUpAndAllowed) {
    VirtualEngine engine;
    MemoryNetwork network(engine);
    Device device(engine, {});
    Program program(device, "test");
    program.publish<Network>(network.host("phone"));
    const auto onLink = *network.host("watch")->listen(1, "zplk0", program.mainQueue, [](NetworkConnection) {});
    const auto onAll = *network.host("watch")->listen(2, "", program.mainQueue, [](NetworkConnection) {});

    EXPECT_EQ(reach(program, {"watch.local.", 1}), "fe80::2zplk0");
    EXPECT_EQ(reach(program, {"fe80::2", 2, "3"}), "fe80::2zplk0");
    EXPECT_EQ(reach(program, {"watch", 2}), "192.0.2.2");
    // Port 1 is listened to on zplk0 alone, so the way over lan0 is refused, not unreachable.
    EXPECT_EQ(reach(program, {"watch", 1}, {.requiredInterface = "lan0"}), "61");
    EXPECT_EQ(reach(program, {"localhost", 2}), "61");
    network.setLinkUp("watch", "zplk0", false);
    EXPECT_EQ(reach(program, {"watch", 2}, {.forbiddenInterface = "lan0"}), "51");
    network.setRefusing("watch", true);
    EXPECT_EQ(reach(program, {"watch", 2}), "61");
}

}  // namespace
