#include "platform/followup/FollowUps.h"

#include <gtest/gtest.h>

#include "platform/launch/NotifyName.h"
#include "platform/testing/TestWorld.h"

namespace {

TEST(FollowUps, AnItemIsAddedOnceAndEachChangeIsAnnounced) {
    int changes = 0;
    std::vector<std::string> pending;
    TestWorld world;
    TestDevice& phone = world.addDevice();
    TestProgram& app = phone.client();
    app.keep(app.run(
        [&] { return NotifyName(kNudgewellItemsChangedName).observe(app.program().mainQueue, [&] { ++changes; }); }));

    phone.setFact(facts::followUpItems, Array{"x-wifi"});
    for (int round = 0; round < 2; ++round) {
        app.run([] { *QDPFollowUpController().postFollowUpWithContext(QDPFollowUpContext::contextForStateRepair()); });
        world.settle();
    }
    app.run([&] {
        NWLFollowUpController().pendingFollowUpItemsWithCompletion([&](const auto& items) {
            for (const NWLFollowUpItem& item : *items) pending.push_back(item.uniqueIdentifier);
        });
    });
    world.settle();

    EXPECT_EQ(changes, 2);
    EXPECT_EQ(pending, (std::vector<std::string>{"x-wifi", "x-qdp"}));
}

}  // namespace
