#include <gtest/gtest.h>

#include "platform/ether/Client.h"
#include "platform/ether/CourierMessages.h"
#include "platform/ether/PeerList.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/RadioFacts.h"
#include "tests/neighbourhood/TestCorrespondent.h"
#include "tests/neighbourhood/TestNeighbourhood.h"

namespace {

struct Courier : testing::Test, TestNeighbourhood {
    // "Desk near local, Sofa"
    static std::string peersOf(const TestDevice& device) {
        std::string text;
        for (const ether::KnownPeer& peer : ether::PeerList::read(device.device).peers)
            text +=
                (text.empty() ? "" : ", ") + peer.info.name + (peer.near ? " near" : "") + (peer.local ? " local" : "");
        return text;
    }

    TestDevice& phone = addDevice("Phone", {.account = "kim@example.com"});
};

TEST_F(Courier, RunsOnlyWhileTheDeviceHasAnAccountAndComesBackAfterACrash) {
    TestDevice& desk = addDevice("Desk");
    TestProgram& courier = courierOf(desk);
    EXPECT_EQ(courier.exitStatuses(), std::vector{0});
    EXPECT_TRUE(layout().find(idOf(desk)));

    desk.setFact(facts::accountName, "kim@example.com");
    EXPECT_EQ(peersOf(desk), "Phone near local");
    courier.kill();
    EXPECT_EQ(peersOf(phone), "Desk");
    world.advance(2s);
    EXPECT_EQ(peersOf(phone), "Desk near local");

    desk.setFact(facts::accountName, "");
    world.advance(1min);
    EXPECT_FALSE(courier.running());
    EXPECT_EQ(peersOf(phone) + peersOf(desk), "");
}

TEST_F(Courier, GetsMessagesAgainOnceACopyOfItsDeviceHasGone) {
    struct Copy {
        ether::Client client{ether::ServiceID::messages, Program::current().mainQueue, {.connected = [this] {
                                 client.send(ether::messages::Receive{});
                             }}};
    };
    TestDevice& desk = addDevice("Desk", {.account = "kim@example.com"});
    TestCorrespondent sender(phone), receiver(desk);
    TestProgram& copy = desk.client();
    copy.run([] { Program::current().publish<Copy>(std::make_shared<Copy>()); });
    world.advance(2s);
    copy.kill();
    ASSERT_TRUE(sender.send("hello", {sender.destinationOf(desk)}));
    EXPECT_EQ(receiver.take(TestCorrespondent::Event::Kind::message), std::vector<std::string>{"hello"});
}

TEST_F(Courier, FollowsDistancesRadiosAndCuts) {
    TestDevice& desk = addDevice("Desk", {.account = "kim@example.com"});
    addDevice("Stranger", {.account = "eve@example.com"});
    const std::pair<double, const char*> cases[] = {
        {30, "Desk near local"}, {31, "Desk local"}, {101, "Desk"}, {0, "Desk near local"}};
    for (const auto& [metres, expected] : cases) {
        setDistance(phone, desk, metres);
        EXPECT_EQ(peersOf(phone), expected) << metres;
    }
    desk.setFact(facts::bluetooth, false);
    EXPECT_EQ(peersOf(phone), "Desk local");
    cut(phone, desk);
    EXPECT_EQ(peersOf(phone), "Desk");
    EXPECT_TRUE(ether::PeerList::read(phone.device).online);
    cut(phone);
    EXPECT_FALSE(ether::PeerList::read(phone.device).online);
    joinAll();
    desk.setFact(facts::accountIdentifier, "another");
    EXPECT_EQ(peersOf(phone), "");
}

TEST_F(Courier, KeepsItsListWhenTheNeighbourhoodIsLostOrForgetsEverything) {
    TestDevice& desk = addDevice("Desk", {.account = "kim@example.com"});
    setDistance(phone, desk, 50);
    ether.setFailure(posixError(posix::connectionRefused));
    ether.kill();
    world.advance(1h);
    EXPECT_EQ(peersOf(phone), "Desk");
    ether.setFailure({});
    world.advance(30s);
    EXPECT_EQ(peersOf(phone), "Desk local");

    desk.stop();
    ether.loseState();
    world.advance(1s);
    phone.reboot();
    EXPECT_EQ(layout().residents.size(), 1u);
    EXPECT_EQ(peersOf(phone), "Desk");
}

}  // namespace
