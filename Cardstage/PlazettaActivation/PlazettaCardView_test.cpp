#include "Cardstage/PlazettaActivation/PlazettaCardView.h"

#include <gtest/gtest.h>

#include "platform/testing/TestWorld.h"

namespace {

struct Notices final : AnimationObserver {
    void animationDidStart() override { heard += "start "; }
    void animationDidComplete() override { heard += "end "; }

    std::string heard;
};

struct CardView : testing::Test {
    ~CardView() override {
        program.run([&] {
            view.reset();
            element = {};
        });
    }

    void play(const char* movie, const char* scene) {
        notices = std::make_shared<Notices>();
        program.run([&] {
            element = ui::View::make("film").as<ui::MediaPlayerView>();
            view.emplace(element);
            view->addAnimationObserver(std::make_shared<Notices>());  // gone at once
            view->addAnimationObserver(notices);
            view->setModelContents("Too early");
            view->setVideoURL(PlazettaResource(movie), PlazettaResource(scene));
            view->setPaused(false);
            EXPECT_EQ(notices->heard, "");
        });
    }
    std::string heardAfter(Duration time) {
        world.advance(time);
        return notices->heard;
    }

    TestWorld world;
    TestProgram& program = world.addDevice().client();
    std::shared_ptr<Notices> notices;
    ui::MediaPlayerView element;
    std::optional<PlazettaCardView> view;
};

TEST_F(CardView, TellsOfItsFirstAndLastFrameOnceAndRestsWhilePaused) {
    play("Plazetta.movie", "Plazetta.film");
    EXPECT_EQ(view->videoSizePoints(), (screen::Size{260, 160}));
    EXPECT_TRUE(element.get("plate").isNull());
    EXPECT_EQ(heardAfter(30ms), "");
    EXPECT_EQ(heardAfter(970ms), "start ");

    program.run([&] { view->setPaused(true); });
    EXPECT_EQ(heardAfter(10s), "start ");
    program.run([&] { view->setPaused(false); });
    EXPECT_EQ(heardAfter(1620ms), "start ");  // frame 79 of 80 is at 2.63 s
    EXPECT_EQ(heardAfter(20ms), "start end ");

    program.run([&] {
        view->setVideoURL(PlazettaResource("Plazetta.movie"), PlazettaResource("Plazetta.film"));
        view->setPaused(false);
    });
    EXPECT_EQ(heardAfter(10s), "start end ");
}

TEST_F(CardView, WithoutFilmOrSceneItEndsAtOnce) {
    play("Missing.movie", "Plazetta.film");
    EXPECT_EQ(heardAfter(1ms), "end ");
    play("Plazetta.movie", "Missing.film");
    EXPECT_EQ(heardAfter(1ms), "end ");
}

}  // namespace
