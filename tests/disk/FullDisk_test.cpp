#include <gtest/gtest.h>

#include "platform/push/PXSConnection.h"
#include "platform/settings/RadioFacts.h"
#include "tests/disk/TestDisk.h"
#include "tests/neighbourhood/TestCorrespondent.h"
#include "tests/neighbourhood/TestNeighbourhood.h"

namespace {

using Texts = std::vector<std::string>;
using Kind = TestCorrespondent::Event::Kind;

struct FullDisk : testing::Test, TestNeighbourhood {
    static Path courierOf(const TestDevice& device) { return device.device.libraryFolder() / "Courier"; }

    TestDevice& phone = addDevice("Phone", {.account = "ann@example.com"});
    TestDevice& desk = addDevice("Desk", {.account = "ann@example.com"});
};

TEST_F(FullDisk, MessagesArriveAndAreReportedOnceThereIsRoomAgain) {
    TestCorrespondent sender(phone), receiver(desk);
    for (const Path& folder : {courierOf(phone), courierOf(desk), ether.stateFolder}) {
        SCOPED_TRACE(folder);
        desk.setFact(facts::wifi, false);
        for (const char* text : {"1", "2"})
            ASSERT_TRUE(sender.send(text, {sender.destinationOf(desk)}, {{QDNSendMessageOptionTimeoutKey, 60.0}}));
        world.advance(1s);
        {
            const testDisk::Full full(folder);
            desk.setFact(facts::wifi, true);
            world.advance(15s);
        }
        world.advance(2min);
        EXPECT_EQ(receiver.take(Kind::message), (Texts{"1", "2"}));
        EXPECT_EQ(sender.take(Kind::report), (Texts{"sent", "sent"}));
    }
}

// The first push finds the disk full just after it was heard.
struct Hearer final : PXSConnectionDelegate {
    Hearer(Texts& heard, const Task& heardFirst) : heard(heard), heardFirst(heardFirst) {
        connection.setDelegate(this);
        connection.setEnabledTopics({"albums"});
    }
    void didReceivePublicToken(PXSConnection&, const std::string&) override {}
    void didReceiveIncomingMessage(PXSConnection&, const PXSIncomingMessage& message) override {
        heard.push_back(message.userInfo.get("r", ""));
        if (heard.size() == 1) heardFirst();
    }

    Texts& heard;
    const Task& heardFirst;
    PXSConnection connection{PXSEnvironmentProduction, "port", Program::current().mainQueue};
};

TEST_F(FullDisk, APortGetsItsNextPushOnceThereIsRoomAgain) {
    Texts heard;
    std::optional<testDisk::Full> full;
    const Task fill = [&] { full.emplace(courierOf(phone)); };
    phone
        .install({.identifier = "lumend", .notifyNames = {"port"}},
                 [&] { Program::current().publish<Hearer>(std::make_shared<Hearer>(heard, fill)); })
        .start();
    const auto push = [&](const char* text) { ether.pushToAccount("ann@example.com", "albums", {{"r", text}}); };
    push("1");
    world.advance(15s);
    ASSERT_TRUE(full);
    push("2");
    world.advance(15s);
    full.reset();
    world.advance(15s);
    push("3");
    world.advance(1s);
    EXPECT_EQ(heard, (Texts{"1", "2", "3"}));
}

}  // namespace
