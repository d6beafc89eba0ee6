#include "Cardstage/DwelloraDeviceDetected/DwelloraDeviceDetectedMainController.h"

#include "platform/apps/AppInstalls.h"
#include "platform/plinthos/HomeFacts.h"
#include "tests/cards/CardWorld.h"

namespace {

using testing::ElementsAre, testing::IsEmpty;

constexpr const char* accessoryCard = "DwelloraDeviceDetectedMainController";
constexpr const char* accessoryAddress = "com.velmar.home://a/s?n=Lamp";

struct HomeAccessory : testing::Test, CardWorld {
    HomeAccessory() : CardWorld(homeAccessoryCards()) {}

    void setHomeAppInstalled(bool installed) {
        phone.app.run([&] { *setAppInstalled("com.velmar.Home", installed); });
        world.advance(100ms);
    }
};

TEST_F(HomeAccessory, TheHomeAppGetsTheAddress) {
    EXPECT_EQ(phone.diagnose("dwlui"), Error());
    ASSERT_TRUE(waitFor("Accessory found"));
    world.advance(1s);
    *screen.tap("Set Up");
    std::ignore = screen.tap("Set Up");
    world.advance(2s);
    EXPECT_THAT(openedURLs(), ElementsAre("com.velmar.Home://a/s?n=Test"));
    EXPECT_THAT(screen.alerts(), IsEmpty());
}

TEST_F(HomeAccessory, WithoutAnAddressThatOpensTheAppOpensAlone) {
    for (const Dictionary& userInfo : {Dictionary(), {{"urlStr", "no-app-has-this:"}}, {{"urlStr", "no address"}}}) {
        const auto alert = raise(accessoryCard, userInfo);
        *screen.tap("Set Up");
        world.advance(2s);
        EXPECT_TRUE(screen.shows("Home")) << screen.text();
        EXPECT_TRUE(alert->hasEnded());
        *screen.pressHomeButton();
    }
    EXPECT_THAT(openedURLs(), IsEmpty());
}

TEST_F(HomeAccessory, ARemovedAppIsRestoredAndOpenedOnce) {
    setHomeAppInstalled(false);
    phone.device.setFact(facts::appRestore, false);
    auto alert = raise(accessoryCard, {{"urlStr", accessoryAddress}});
    *screen.tap("Set Up");
    screen.savePage("restoring");
    world.advance(5s);
    setHomeAppInstalled(true);
    world.advance(2s);
    EXPECT_THAT(openedURLs(), IsEmpty()) << "after the failure nobody waits for it";

    setHomeAppInstalled(false);
    phone.device.setFact(facts::appRestore, true);
    *screen.tap("Set Up");
    world.advance(5s);
    EXPECT_TRUE(alert->hasEnded());
    setHomeAppInstalled(false);
    setHomeAppInstalled(true);
    world.advance(2s);
    EXPECT_THAT(openedURLs(), ElementsAre(accessoryAddress));
}

TEST_F(HomeAccessory, EveryWayOut) { expectEveryWayOut({accessoryCard, {{"urlStr", accessoryAddress}}}); }

}  // namespace
