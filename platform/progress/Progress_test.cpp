/*
 * Checks how a child's units feed its parent's fraction, how cancelling a parent reaches its
 * child, and how publishing, unpublishing and destruction change the published list.
 */
#include "platform/progress/Progress.h"

#include <gtest/gtest.h>

#include "platform/testing/TestWorld.h"

TEST(Progress, ChildrenCountByTheirWeightAndAreCancelledWithTheirParent) {
    const auto parent = std::make_shared<Progress>(100), child = std::make_shared<Progress>(4);
    parent->addChild(child, 80);
    std::vector<double> seen;
    Subscription observing = parent->observe([&] { seen.push_back(parent->fractionCompleted()); });
    // 20 of 100 gives 0.2. One of the child's 4 units is a quarter of its weight of 80, so 0.4.
    // Nine of 4 counts as a full child, so 20 + 80 gives 1.0.
    parent->setCompletedUnitCount(20);
    child->setCompletedUnitCount(1);
    child->setCompletedUnitCount(9);
    EXPECT_EQ(seen, (std::vector{0.2, 0.4, 1.0}));

    int cancellations = 0;
    child->setCancellationHandler([&] { ++cancellations; });
    parent->cancel();
    child->cancel();
    EXPECT_EQ(cancellations, 1);
    parent->setCancellationHandler([&] { ++cancellations; });
    EXPECT_EQ(cancellations, 2);
}

TEST(Progress, IsListedFromItsPublicationUntilItIsUnpublishedOrGone) {
    TestWorld world;
    world.addDevice().run([] {
        auto first = std::make_shared<Progress>(), second = std::make_shared<Progress>();
        first->publish({.folder = "/a"});
        second->publish({.sessionID = "s"});
        // Publishing again replaces the subject and moves the entry behind the second one.
        first->publish({.folder = "/b"});
        EXPECT_EQ(Progress::allPublished(), (std::vector{second, first}));
        EXPECT_EQ(first->subject()->folder, "/b");
        first->unpublish();
        second.reset();
        EXPECT_TRUE(Progress::allPublished().empty());
    });
}
