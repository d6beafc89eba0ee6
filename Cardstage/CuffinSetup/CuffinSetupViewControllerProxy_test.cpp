#include "Cardstage/CuffinSetup/CuffinSetupViewControllerProxy.h"

#include "platform/apps/AppInstalls.h"
#include "platform/notices/DistributedCenter.h"
#include "platform/plinthos/HomeFacts.h"
#include "tests/cards/CardWorld.h"

namespace {

constexpr const char* watchCard = "CuffinSetupViewControllerProxy";
constexpr const char* pairingAddress = "watchsetup://?action=StartPairing";

struct WatchSetup : testing::Test, CardWorld {
    WatchSetup() : CardWorld(watchSetupCards()) {}

    void setInstalled(const char* app, bool installed) {
        phone.app.run([&] { *setAppInstalled(app, installed); });
        world.advance(100ms);
    }
    void setWatchAppInstalled(bool installed) { setInstalled("com.velmar.Zuzuza", installed); }

    // Each opening brings the app to the front, which this undoes.
    bool watchAppOpens() {
        world.advance(5s);
        const bool opened = screen.shows(pairingAddress);
        if (opened) *screen.pressHomeButton();
        return opened;
    }
};

TEST_F(WatchSetup, PairOpensTheAppAfterTheCard) {
    simulate(phone, {"new-watch", "--name", "Wrist"});
    ASSERT_TRUE(waitFor("Set up this watch"));
    EXPECT_EQ(textOf("nameLabel"), "Wrist");
    world.advance(1s);
    *screen.tap("Pair");
    EXPECT_FALSE(screen.shows(pairingAddress));
    EXPECT_TRUE(watchAppOpens());
    EXPECT_EQ(controllersAlive(), 0u);
}

TEST_F(WatchSetup, ARemovedAppIsRestoredAtTheSecondTry) {
    setWatchAppInstalled(false);
    setInstalled("com.velmar.Home", false);
    phone.device.setFact(facts::appRestore, false);
    const auto alert = raise(watchCard, {{"advertisingName", "Wrist"}});
    *screen.tap("Pair");
    EXPECT_FALSE(screen.tap("Pair"));
    screen.savePage("restoring");
    setInstalled("com.velmar.Home", true);
    ASSERT_TRUE(waitFor("could not be installed"));
    screen.savePage("failed");

    setWatchAppInstalled(true);
    EXPECT_FALSE(watchAppOpens()) << "after the failure nobody waits for it";
    setWatchAppInstalled(false);

    phone.device.setFact(facts::appRestore, true);
    *screen.tap("Pair");
    EXPECT_FALSE(screen.shows("could not be installed"));
    EXPECT_TRUE(watchAppOpens());
    EXPECT_TRUE(alert->hasEnded());

    setWatchAppInstalled(false);
    setWatchAppInstalled(true);
    EXPECT_FALSE(watchAppOpens());
}

TEST_F(WatchSetup, ClosingDuringTheRestoreOpensNothing) {
    for (const Duration before : {Duration(500ms), Duration(1900ms)}) {
        setWatchAppInstalled(false);
        const auto alert = raise(watchCard);
        *screen.tap("Pair");
        world.advance(before);
        *screen.tapBeside();
        EXPECT_FALSE(watchAppOpens());
        EXPECT_TRUE(alert->hasEnded());
    }
}

TEST_F(WatchSetup, ClosesWhenItsSetupStartsElsewhereUnlessItIsPairing) {
    const Uuid watch = *Uuid::parse("5D1C0A52-7E0B-4C4F-9B57-1F6A3C8E2D90");
    const auto tell = [&](const Uuid& device, bool needsSetup) {
        phone.app.run([&] {
            std::ignore = DistributedCenter::current()->post(
                kSFDeviceSetupNotification, {}, Dictionary{{"deviceID", device.text()}, {"needsSetup", needsSetup}});
        });
        world.advance(500ms);
    };
    auto alert = raise(watchCard, {{"deviceIdentifier", watch.text()}});
    tell(watch, true);
    tell(Uuid(), false);
    EXPECT_FALSE(alert->hasEnded());
    tell(watch, false);
    EXPECT_TRUE(alert->hasEnded());

    setWatchAppInstalled(false);
    alert = raise(watchCard, {{"deviceIdentifier", watch.text()}});
    *screen.tap("Pair");
    tell(watch, false);
    EXPECT_TRUE(watchAppOpens());
}

TEST_F(WatchSetup, EveryWayOut) { expectEveryWayOut({watchCard, {{"advertisingName", "Wrist"}}}); }

}  // namespace
