#include <gtest/gtest.h>

#include "platform/testing/TestDisk.h"
#include "tests/neighbourhood/TestCorrespondent.h"
#include "tests/neighbourhood/TestNeighbourhood.h"

namespace {

using Kind = TestCorrespondent::Event::Kind;
using Texts = std::vector<std::string>;

TEST(FullDisk, ASendWaitsForRoomInOrderWhetherItsProgramLivesOrNot) {
    TestNeighbourhood hood;
    TestDevice &phone = hood.addDevice("Phone", {.account = "ann"}), &desk = hood.addDevice("Desk", {.account = "ann"});
    TestCorrespondent sender(phone), receiver(desk);
    const std::string large(5000, '.');  // is written before it goes on
    for (const auto& [folder, refusal] :
         {std::pair(phone.folder, "not stored"), std::pair(hood.ether.stateFolder, "no space")})
        for (const bool ends : {false, true}) {
            SCOPED_TRACE(folder.native() + (ends ? ", ends" : ""));
            auto full = std::make_unique<testDisk::Trouble>(folder, testDisk::Trouble::full, 0, 1);  // one failure
            const auto send = [&](const std::string& text, const Dictionary& options = {}) {
                ASSERT_TRUE(sender.send(text, {sender.destinationOf(desk)}, options));
            };
            send("1" + large);
            send("now", {{QDNSendMessageOptionFireAndForgetKey, true}});
            send("2");
            EXPECT_EQ(sender.take(Kind::report), Texts{refusal});
            EXPECT_EQ(receiver.take(Kind::message), Texts());
            if (ends) sender.program.kill();
            full.reset();
            hood.world.advance(20s);
            sender.program.start();
            EXPECT_EQ(receiver.take(Kind::message), (Texts{"1" + large, "2"}));
            EXPECT_EQ(sender.take(Kind::report), (Texts{"sent", "sent"}));
        }
}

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
        EXPECT_EQ(sender.take(Kind::report), Texts{"timed out"});
        hood.courierOf(phone).kill();
    }
    hood.world.advance(2min);
    EXPECT_EQ(sender.take(Kind::report), Texts());
}

}  // namespace
