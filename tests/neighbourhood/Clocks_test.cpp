#include <gtest/gtest.h>

#include "tests/neighbourhood/TestCorrespondent.h"
#include "tests/neighbourhood/TestNeighbourhood.h"

namespace {

TEST(Clocks, MessagesGoInTimeWhenTheirDevicesClockIsSet) {
    TestNeighbourhood hood;
    TestDevice &phone = hood.addDevice("Phone", {.account = "ann@example.com"}),
               &desk = hood.addDevice("Desk", {.account = "ann@example.com"});
    TestCorrespondent sender(phone), receiver(desk);
    for (const double ahead : {0, 3600, 0, -3600, 0}) {
        SCOPED_TRACE(ahead);
        phone.clock.setAhead(ahead);
        ASSERT_TRUE(sender.send("text", {sender.destinationOf(desk)}, {{QDNSendMessageOptionTimeoutKey, 60.0}}));
        EXPECT_EQ(sender.take(TestCorrespondent::Event::Kind::report), std::vector<std::string>{"sent"});
    }
}

TEST(Clocks, ReportsAndReceiptsOfATimeWhenTheClockWasWrongAreNotTooOldAfterwards) {
    TestNeighbourhood hood;
    TestDevice &phone = hood.addDevice("Phone", {.account = "ann@example.com"}),
               &desk = hood.addDevice("Desk", {.account = "ann@example.com"});
    TestCorrespondent sender(phone), receiver(desk);
    phone.clock.setAhead(-365 * Date::secondsPerDay);
    const Subscription unread = receiver.program.run([] { return QDNService::holdDelivery(); });
    ASSERT_TRUE(
        sender.send("text", {sender.destinationOf(desk)}, {{QDNSendMessageOptionWantsClientAcknowledgementKey, true}}));
    sender.program.kill();
    hood.world.advance(1s);
    phone.clock.setAhead(0);
    hood.world.advance(1min);
    sender.program.start();
    EXPECT_EQ(sender.take(TestCorrespondent::Event::Kind::report), std::vector<std::string>{"sent"});
    receiver.program.kill();
    receiver.program.start();
    EXPECT_EQ(sender.take(TestCorrespondent::Event::Kind::receipt), std::vector<std::string>{"receipt"});
}

}  // namespace
