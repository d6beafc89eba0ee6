#include <gtest/gtest.h>

#include "platform/testing/TestDisk.h"
#include "tests/neighbourhood/TestCorrespondent.h"
#include "tests/neighbourhood/TestNeighbourhood.h"

namespace {

TEST(FullDisk, ASendThatTimedOutMeanwhileIsReportedOnceAlsoIfCourierdDies) {
    TestNeighbourhood hood;
    TestDevice &phone = hood.addDevice("Phone", {.account = "ann"}), &desk = hood.addDevice("Desk", {.account = "ann"});
    TestCorrespondent sender(phone);
    hood.cut(desk);
    ASSERT_TRUE(sender.send("text", {sender.destinationOf(desk)}, {{QDNSendMessageOptionTimeoutKey, 60.0}}));
    hood.world.advance(1s);
    {
        const testDisk::Trouble full(phone.folder);
        hood.world.advance(2min);
        EXPECT_EQ(sender.take(TestCorrespondent::Event::Kind::report), std::vector<std::string>{"timed out"});
        hood.courierOf(phone).kill();
    }
    hood.world.advance(2min);
    EXPECT_EQ(sender.take(TestCorrespondent::Event::Kind::report), std::vector<std::string>());
}

}  // namespace
