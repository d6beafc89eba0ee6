/*
 * Tests film files and the player on a simulated clock. The fixture writes small films at 10
 * frames per second and gives a film view an empty player; after() moves the time on and then
 * looks at the view's properties from the device. The first two tests read films directly, the
 * others follow a queue and a looper through time.
 */
#include "platform/ui/Player.h"

#include <gmock/gmock.h>

#include <fstream>

#include "platform/testing/TestWorld.h"
#include "platform/values/PropertyList.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

struct Films : testing::Test {
    // At 10 frames per second, 10 frames last 1 s and 20 last 2 s; the times in the tests build on
    // this.
    Path write(const std::string& name, int frames, Dictionary layer = {{"picture", "Tick"}}) {
        const Bytes bytes = *plist::write(Dictionary{
            {"framesPerSecond", 10}, {"frames", frames}, {"width", 200}, {"height", 160}, {"layers", Array{layer}}});
        std::ofstream(folder.path() / name) << std::string(bytes.begin(), bytes.end());
        return folder.path() / name;
    }
    std::string shown() const { return Path(view.get("film").to<std::string>().value_or("")).filename(); }
    // Timers that fall due in that time have run before the task looks.
    void after(Duration time, const Task& task) {
        world.advance(time);
        phone.run(task);
    }
    void SetUp() override {
        phone.run([&] {
            view = ui::View::make("film").as<ui::MediaPlayerView>();
            view.setPlayer(std::make_shared<ui::Player>());
        });
    }
    void TearDown() override {
        // The looper's end calls the player, which asserts that it is on its queue. Left to the
        // fixture's destructor, this would happen outside the device.
        phone.run([&] { looper.reset(), view = {}; });
    }

    TemporaryFolder folder;
    TestWorld world;
    TestDevice& phone = world.addDevice();
    ui::MediaPlayerView view;
    std::optional<ui::PlayerLooper> looper;
};

TEST_F(Films, KeyFramesCarryOnAndAreEased) {
    const Result<ui::Film> film =
        ui::Film::read(write("a", 30,
                             {{"picture", "Tick"},
                              {"keyFrames", Array{"frame=5 x=10 alpha=0", "frame=15 alpha=1"}},
                              {"corners", Array{"0 0 2 0 2 2 0 2", "4 0 6 0 6 2 4 2"}}}));
    ASSERT_TRUE(film);
    const ui::Film::Layer& layer = film->layers.at(0);
    EXPECT_EQ(film->duration(), 3s);
    // 9 s lies beyond the 3 s film, so the last of the frames 0 to 29 is given.
    EXPECT_EQ(film->frameAt(9s), 29);
    EXPECT_EQ(layer.poseAt(0).alpha, 0);
    // Frame 6 is a tenth of the way from key frame 5 to 15. Linear motion would give 0.1; easing
    // starts more slowly, yet still reaches 0.5 halfway, at frame 10.
    EXPECT_LT(layer.poseAt(6).alpha, 0.1);
    EXPECT_EQ(layer.poseAt(10).alpha, 0.5);
    // The key frame at 15 names no x, so the 10 from frame 5 carries on.
    EXPECT_EQ(layer.poseAt(29).x, 10);
    // Corners run straight between frames, so halfway from 0 to 4 is 2. After the last line given,
    // its corners stay.
    EXPECT_EQ(layer.corners.at(0.5)->at(0), 2);
    EXPECT_EQ(layer.corners.at(29)->at(0), 4);
}

TEST_F(Films, AFaultyFileSaysWhatIsWrong) {
    const std::tuple<int, Dictionary, const char*> cases[] = {
        {0, {{"picture", "A"}}, "frames"},
        {9, {}, "picture"},
        {9, {{"picture", "A"}, {"keyFrames", Array{"frame=1 wobble=2"}}}, "wobble"},
        {9, {{"picture", "A"}, {"keyFrames", Array{"frame=1 x=nan"}}}, "x=nan"},
        {9, {{"picture", "A"}, {"keyFrames", Array{"frame=1", "x=2"}}}, "out of order"},
        {9, {{"picture", "A"}, {"corners", Array{"1 2 3"}}}, "eight"},
    };
    for (const auto& [frames, layer, words] : cases)
        EXPECT_THAT(ui::Film::read(write("bad", frames, layer)).error().text, HasSubstr(words));
}

TEST_F(Films, AQueuePlaysInTurnAndRestsAtItsEnd) {
    std::vector<std::string> heard;
    phone.run([&] {
        ui::Player& player = *view.player();
        player.statusChanged = [&] { heard.push_back("ready"); };
        player.currentItemChanged = [&](auto ended) { heard.push_back(ended->file.filename()); };
        player.didPlayToEnd = [&] { heard.push_back("end"); };
        // The absent file is left out of the queue, so "loop" follows "intro" directly.
        for (const Path& file : {write("intro", 10), folder.path() / "absent", write("loop", 20)})
            player.insertItem(std::make_shared<ui::PlayerItem>(file));
        player.play();
        // No handler may run inside the calls above, not even statusChanged.
        EXPECT_TRUE(heard.empty());
    });
    after(500ms, [&] { view.player()->pause(); });
    // The minute at rest does not count: intro still stands at the 0.5 s where it was paused.
    after(1min, [&] {
        EXPECT_EQ(shown(), "intro");
        EXPECT_EQ(view.get("position"), 0.5);
        view.player()->play();
    });
    // Intro had 0.5 s left, so after 0.6 s the next film is 0.1 s in.
    after(600ms, [&] { EXPECT_EQ(shown(), "loop"); });
    after(1min, [&] {
        EXPECT_THAT(heard, ElementsAre("ready", "intro", "end"));
        // The end of the 2 s film, where the player rests.
        EXPECT_EQ(view.get("position"), 2.0);
        view.setPlayer(nullptr);
        EXPECT_EQ(shown(), "");
    });
}

TEST_F(Films, ALooperRepeatsWhatHasLoaded) {
    Error absent;
    phone.run([&] {
        // Nothing else owns this item; the pending task alone keeps it until its handler has run.
        std::make_shared<ui::PlayerItem>("/absent")->loadDuration([&](auto& duration) { absent = duration.error(); });
        const auto item = std::make_shared<ui::PlayerItem>(write("loop", 20));
        item->loadDuration([&, item](const Result<Duration>& duration) {
            EXPECT_EQ(*duration, 2s);
            looper.emplace(view.player(), *item);
            view.player()->play();
        });
        // The handler has not run yet, although the load was asked for above.
        EXPECT_FALSE(looper);
    });
    after(61s, [&] {
        EXPECT_TRUE(absent);
        EXPECT_EQ(view.get("loops"), true);
        // 61 s is thirty rounds of the 2 s film and 1 s more.
        EXPECT_EQ(view.player()->currentTime(), 1s);
    });
}

}  // namespace
