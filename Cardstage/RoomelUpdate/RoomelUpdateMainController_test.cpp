#include "Cardstage/RoomelUpdate/RoomelUpdateMainController.h"

#include "tests/cards/CardWorld.h"

namespace {

constexpr const char* updateCard = "RoomelUpdateMainController";

struct SpeakerUpdate : testing::Test, CardWorld {
    SpeakerUpdate() : CardWorld(speakerUpdateCards()) {}
};

TEST_F(SpeakerUpdate, TheSettingsOpenOnceTheCardHasGone) {
    const auto alert = raise(updateCard, {{"colorCode", 1}});
    world.advance(1s);
    *screen.tap("Check for Update");
    world.advance(100ms);
    EXPECT_THAT(openedURLs(), testing::IsEmpty());
    world.advance(2s);
    EXPECT_THAT(openedURLs(), testing::ElementsAre("settings:page=General&path=SOFTWARE_UPDATE_LINK"));
    EXPECT_TRUE(alert->hasEnded());
}

TEST_F(SpeakerUpdate, EveryWayOut) { expectEveryWayOut({updateCard, {{"colorCode", 2}}}); }

}  // namespace
