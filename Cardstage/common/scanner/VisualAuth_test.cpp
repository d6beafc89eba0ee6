#include "Cardstage/common/scanner/VisualAuth.h"

#include "Cardstage/kit/CSGBaseMainController.h"
#include "tests/cards/CardWorld.h"

namespace {

using testing::ElementsAre;
using Events = std::vector<std::string>;

// One page with a title, and a scanner that the test drives.
struct ScanningCard : CSGBaseMainController {
    explicit ScanningCard(Events& events)
        : CSGBaseMainController({}),
          visualAuth(gLogCategory_CSGCommon,
                     {.tryCode = [&](const std::string& code) { events.push_back(code); },
                      .pairManually = [&] { events.push_back("manually"); },
                      .cancel = [&](bool wasUp) { events.push_back(wasUp ? "cancel" : "cancel without scanner"); }}) {}

    void start() override {
        first->page.section(screen::kinds::content).addSubview(ui::View::make(screen::kinds::title));
        presentViewController(vcNav = CSGCommonNavController::withFirstPage(first), ui::Animated::no);
    }
    void prompt(std::int32_t throttleSeconds) { visualAuth.prompt(vcNav, "Scan the box", throttleSeconds); }

    const std::shared_ptr<CSGBaseViewController> first = std::make_shared<CSGBaseViewController>(ui::Page("First"));
    VisualAuth visualAuth;
};

struct Scanning : testing::Test {
    Scanning() { cards.raise("ScanningCard"); }

    std::shared_ptr<ScanningCard> makeCard() {
        const auto made = std::make_shared<ScanningCard>(events);
        card = made.get();
        queue = Program::current().mainQueue;
        return made;
    }
    void onCard(Task task) {
        queue->async(std::move(task));
        cards.world.settle();
    }
    bool pageIsHidden() { return screen.look().layers.back().scene.pages.front().is("hidden"); }

    Events events;
    ScanningCard* card = nullptr;
    CardWorld cards{{{"ScanningCard", [this] { return makeCard(); }}}};
    TestScreen& screen = cards.screen;
    std::shared_ptr<Queue> queue;
};

TEST_F(Scanning, PassesOnOneCodeForEachPromptAndNoneWhileThrottled) {
    EXPECT_EQ(screen.scan("early").error().text, "No scanner is up.");
    onCard([&] { card->prompt(-1); });
    EXPECT_TRUE(screen.shows("Scan the box"));
    EXPECT_TRUE(pageIsHidden());
    *screen.scan("first");
    *screen.scan("while trying");

    onCard([&] { card->prompt(5); });
    cards.world.advance(4999ms);
    *screen.scan("while throttled");
    cards.world.advance(1ms);
    *screen.scan("second");

    onCard([&] { card->visualAuth.finish([&] { events.push_back("gone"); }); });
    cards.world.advance(1s);
    EXPECT_THAT(events, ElementsAre("first", "second", "gone"));
    EXPECT_EQ(screen.topPage(), "First");
    EXPECT_FALSE(pageIsHidden());
}

TEST_F(Scanning, BothButtonsTakeItAway) {
    for (const char* button : {"Type a Code Instead", "Cancel"}) {
        onCard([&] { card->prompt(-1); });
        *screen.tap(button);
        cards.world.advance(1s);
        EXPECT_EQ(screen.topPage(), "First");
    }
    EXPECT_THAT(events, ElementsAre("manually", "cancel"));
}

TEST_F(Scanning, OneThatWasGivenUpDuringADragDoesNotStay) {
    *screen.drag(60);
    onCard([&] { card->prompt(-1); });
    ASSERT_EQ(screen.topPage(), "First");
    onCard([&] { card->visualAuth._handleVisualAuthEvent(CodeScannerViewController::pairManually); });
    cards.world.advance(2s);
    EXPECT_EQ(screen.topPage(), "First");
    EXPECT_FALSE(pageIsHidden());
}

}  // namespace
