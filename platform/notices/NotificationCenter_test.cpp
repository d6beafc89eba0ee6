#include "platform/notices/NotificationCenter.h"

#include <gtest/gtest.h>

#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/queues/VirtualEngine.h"

namespace {

struct Center : testing::Test {
    NotificationCenter::Handler note(char mark) {
        return [this, mark](const Notification&) { heard += mark; };
    }

    std::shared_ptr<NotificationCenter> center = std::make_shared<NotificationCenter>();
    std::string heard;
};

TEST_F(Center, MatchesByNameObjectOrBoth) {
    const Subscription observers[] = {center->observe("n", note('n')), center->observe("", this, note('o')),
                                      center->observe("n", this, note('b'))};
    center->post("n");
    center->post("other", this);
    center->post("n", this);
    EXPECT_EQ(heard, "nonob");
}

TEST_F(Center, ObserversMayChangeTheListMeanwhile) {
    Subscription first, second, added;
    first = center->observe("n", [&](const Notification&) {
        first.cancel();
        second.cancel();
        added = center->observe("n", note('a'));
        heard += '1';
    });
    second = center->observe("n", note('2'));
    const auto third = center->observe("n", note('3'));
    center->post("n");
    center->post("n");
    EXPECT_EQ(heard, "133a");
}

TEST_F(Center, AHopIsDroppedWhenItsSubscriptionHasEnded) {
    VirtualEngine engine;
    Device device(engine, {});
    Program program(device, "test");
    const auto kept = center->observeOn(program.mainQueue, "n", note('k'));
    auto ended = center->observeOn(program.mainQueue, "n", note('e'));
    center->post("n");
    ended.cancel();
    EXPECT_EQ(heard, "");
    engine.runUntilIdle();
    EXPECT_EQ(heard, "k");
}

}  // namespace
