#include "Daemon/auto-unlock/SDAutoUnlockNotificationsManager.h"

#include <gtest/gtest.h>

#include "Daemon/core/TestConveyd.h"

namespace {

struct CountingObserver final : SDAutoUnlockNotificationsObserver {
    void suggestionNotificationTimedOut() override { ++timeOuts; }
    int timeOuts = 0;
};

TEST(NotificationsManager, TellsEachLivingObserverOnceOfATimeOut) {
    const auto staying = std::make_shared<CountingObserver>(), removed = std::make_shared<CountingObserver>();
    TestWorld world;
    TestProgram& daemon = installConveyd(world.addDevice());
    daemon.run([&] {
        const auto manager = SDAutoUnlockNotificationsManager::sharedManager();
        for (const auto& observer : {staying, removed, staying, std::make_shared<CountingObserver>()})
            manager->addObserver(observer);
        manager->removeObserver(removed);
        manager->restartNotificationTimer(1s);
        manager->restartNotificationTimer(5s);
    });
    world.advance(4s);
    EXPECT_EQ(staying->timeOuts, 0);
    world.advance(60s);
    EXPECT_EQ(staying->timeOuts, 1);
    EXPECT_EQ(removed->timeOuts, 0);
}

}  // namespace
