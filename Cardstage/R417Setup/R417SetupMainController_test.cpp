#include "Cardstage/R417Setup/R417SetupMainController.h"

#include "tests/cards/CardWorld.h"

namespace {

struct SpeakerSetup : testing::Test, CardWorld {
    SpeakerSetup() : CardWorld(speakerSetupCards()) {}
};

TEST_F(SpeakerSetup, Starts) {
    raise("R417SetupMainController");
    EXPECT_TRUE(screen.shows("Set Up")) << screen.text();
}

}  // namespace
