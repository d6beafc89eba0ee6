/*
 * Checks the kit's helpers, mostly inside a simulated device whose facts, clock and log the tests
 * control. Most tests walk a table of cases, chosen at the edges where a result changes, and
 * compare names, texts or states with what the row expects. Time passes through world.advance() or
 * the simulated wait itself, so timeouts are checked to the exact value.
 */
#include <gmock/gmock.h>

#include <fstream>

#include "Cardstage/kit/CSGBattery.h"
#include "Cardstage/kit/CSGDeviceInfo.h"
#include "Cardstage/kit/CSGFlickGestureRecognizer.h"
#include "Cardstage/kit/CSGLocalized.h"
#include "Cardstage/kit/CSGTextAnimator.h"
#include "Cardstage/kit/CSGViewExtensions.h"
#include "Cardstage/kit/KitLog.h"
#include "platform/plinthos/HomeFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/testing/TestWorld.h"
#include "platform/ui/Drawings.h"
#include "platform/ui/Page.h"
#include "vuvidir/SFTestFlags.h"

namespace {

using namespace CSGBluetoothDeviceInfoFlags;

// Code under test goes through cards.run(), which makes it run as a program of this one device.
// The main bundle is set as that program starts, since texts are looked up there.
struct Kit : testing::Test {
    TestWorld world;
    TestDevice& phone = world.addDevice();
    TestProgram& cards = phone.client({}, [] { ui::Bundle::setMain("Cardstage"); });
};

TEST(TestFlags, AreANumberOrNothing) {
    // Blanks in front are skipped and a leading zero doesn't mean octal, so " 010" is 10. A sign,
    // a trailing letter or a bare "0x" makes the whole string count as 0; no part of it is used.
    const std::pair<const char*, std::uint64_t> cases[] = {
        {"2", 2}, {" 010", 10}, {"0x80000000", 1u << 31}, {"-code", 0}, {"-1", 0}, {"2x", 0}, {"0x", 0}, {"", 0},
    };
    for (const auto& [text, flags] : cases) EXPECT_EQ(SFTestFlagsFromString(text), flags) << text;
}

TEST(Secrets, AreHiddenAtAnyDepth) {
    // The secrets lie at the top, in a dictionary within an array and in an archived object's
    // fields, so each branch of the recursion has something to hide.
    const Dictionary userInfo{
        {"name", "Box"},
        {"pin", "planted"},
        {"more", Array{Dictionary{{"psk", "planted"}}, Archived{"A", {{"activationCode", "planted"}}}}}};
    const Dictionary shown = CSGWithoutSecrets(userInfo);
    EXPECT_EQ(shown.at("name"), "Box");
    // Shows that description() does print nested values. Without this, the next check could pass
    // just because they were never printed.
    EXPECT_THAT(userInfo.description(), testing::HasSubstr("planted"));
    EXPECT_THAT(shown.description(), testing::Not(testing::HasSubstr("planted")));
}

TEST_F(Kit, KeysFollowTheDeviceClassAndRowsTheLanguage) {
    // The index is the class code. 0, 1, 5 and 8 have no suffix of their own and get the default
    // one.
    const char* suffixes[] = {"PELLIX", "PELLIX", "TUNIX", "TABRIN", "ROOMEL", "PELLIX", "TELVANE", "CUFFIN", "PELLIX"};
    for (std::uint32_t code = 0; code < std::size(suffixes); ++code)
        EXPECT_EQ(CSGDeviceClassKeyEx("A", code), std::string("A_") + suffixes[code]);
    EXPECT_FALSE(cards.run(CSGLanguageNeedsDynamicRowHeight));
    // The facts change while the program runs, so the calls below also show that class and
    // language are read anew and not kept from the first call.
    phone.setFact(facts::deviceClass, "tablet");
    phone.setFact(facts::language, "th_TH");
    EXPECT_EQ(cards.run([] { return CSGDeviceClassKey("A"); }), "A_TABRIN");
    EXPECT_TRUE(cards.run(CSGLanguageNeedsDynamicRowHeight));
}

TEST_F(Kit, ABatteryShowsItsLevel) {
    struct Case {
        double level;
        const char *image, *text;
        ui::Color tint = ui::Color::green;
    };
    // Pictures come in steps of ten and a half rounds up: 0.14 takes 10, 0.15 takes 20, 0.45 takes
    // 50. Red ends below 0.2. A level of 7 is cut to 100%, while zero, negative and NaN count as
    // unknown: those rows have no image, and all the views must hide.
    const Case cases[] = {
        {0.14, "battery-10-Y613", "14%", ui::Color::red},
        {0.15, "battery-20-Y613", "15%", ui::Color::red},
        {0.2, "battery-20-Y613", "20%"},
        {0.35, "battery-40-Y613", "35%"},
        {0.45, "battery-50-Y613", "45%"},
        {0.55, "battery-60-Y613", "55%"},
        {0.75, "battery-80-Y613", "75%"},
        {0.95, "battery-full-Y613", "95%"},
        {7, "battery-full-Y613", "100%"},
        {0},
        {-0.5},
        {std::nan("")},
    };
    cards.run([&] {
        const ui::View gauge = ui::View::make("gauge");
        const ui::ImageView level(gauge.node(), "level"), shell(gauge.node(), "shell"), charge(gauge.node(), "charge");
        const ui::Label label(gauge.node(), "percent");
        for (const Case& c : cases) {
            SCOPED_TRACE(c.level);
            // Just the 0.2 row isn't charging, which covers a known level without the charging
            // sign.
            const bool charging = c.level != 0.2;
            CSGUpdateBatteryViews(level, shell, label, charge, charging, c.level);
            EXPECT_EQ(shell.hidden(), !c.image);
            EXPECT_EQ(label.hidden(), !c.image);
            EXPECT_EQ(charge.hidden(), !c.image || !charging);
            // From 0.95 on, the level view hides and the shell itself shows the full picture, so
            // the image check below picks whichever of the two is in use.
            EXPECT_EQ(level.hidden(), !c.image || c.level >= 0.95);
            EXPECT_EQ(gauge.get("value").isNull(), !c.image);
            if (!c.image) continue;
            EXPECT_EQ((level.hidden() ? shell : level).image(),
                      ui::Image::named(c.image).flat(c.tint).flippedForRightToLeft());
            EXPECT_TRUE(ui::Drawings().find(c.image));
            EXPECT_EQ(label.text(), c.text);
        }
    });
}

TEST_F(Kit, EveryDeviceAndAccessoryHasItsDrawingAndName) {
    struct Case {
        std::uint32_t product, flags;
        const char *image, *name;
    };
    // No bundle is asked for here, so these are the built-in pictures. 0x6019 and 0x601B have a
    // name but no drawing and share the placeholder with the unknown product 7, which gets a
    // general name too.
    const Case cases[] = {
        {0x6012, Pairing, "Budling-Case-Open-Y613.png", "Budlet"},
        {0x601F, 0, "Budling-Case-Closed-Y613.png", "Budlet"},
        {0x6013, Small, "VortaneWireless-Black-Small-Y613.png", "Vortane Wireless"},
        {0x6015, 0, "Lirra-Black-Y613.png", "Lirra"},
        {0x6016, 0, "CaddeloWireless-Black-Y613.png", "Caddelo Wireless"},
        {0x6019, 0, "UnsupportedAccessory.png", "Tessaro Wireless"},
        {0x601B, 0, "UnsupportedAccessory.png", "Sport Earbuds"},
        {7, 0, "UnsupportedAccessory.png", "Audio Accessory"},
    };
    const ui::Drawings drawings;
    for (const Case& c : cases) {
        const auto info = cards.run([&] { return CSGBluetoothDeviceInfoToUIInfoEx(c.product, 0, c.flags); });
        EXPECT_EQ(info.imageName, c.image);
        EXPECT_EQ(info.productName, c.name);
        // The quiet tint belongs to the placeholder alone; a real drawing must not have it.
        EXPECT_EQ(info.tintColor == ui::Color::quiet, info.imageName == "UnsupportedAccessory.png");
        EXPECT_EQ(info.repairInstructions.starts_with("Put both"), c.product == 0x601B);
        EXPECT_TRUE(drawings.find(c.image)) << c.image;
    }

    // Runs through the device classes first and then through the models of class 4, the speaker.
    // Codes without a picture of their own must still give a name that can be drawn.
    for (std::uint32_t code = 0; code < 8; ++code)
        for (const ui::Image& image : {CSGDeviceImage(code, 0, 0), CSGDeviceImage(4, code, 1)})
            EXPECT_TRUE(drawings.find(image.name)) << image.name;
    EXPECT_EQ(CSGDeviceImage(4, 0, 1).name, "Roomel_Setup_Black-R417.png");
    EXPECT_EQ(CSGDeviceImage(4, 3, 1).name, "ProxTabrin-K5xx.png");
}

TEST_F(Kit, ABundleGivesFilmsAndPictures) {
    const TemporaryFolder bundle;
    // The files are empty, as only their names matter for the choice.
    for (const char* name :
         {"connect-engage.movie", "loop.movie", "loop-charging.movie", "loop-charged.movie", "repair-loop.movie",
          "case-closed-charging.svg", "StereoPair-Mixed-CL_2-Large.svg", "StereoPair-Large.svg", "Lockup-PellixQ1.svg"})
        std::ofstream(bundle.path() / (std::string("ProxCard_") + name));
    struct Case {
        std::uint32_t product, color, flags;
        // A row that gives no connectLoop expects the same film as its loop, and one that gives
        // neither expects both paths empty.
        const char *image, *loop = "", *connectLoop = loop;
    };
    // Colour 1 finds the mixed picture CL_2. Colour 2 has none in the bundle and falls back to
    // StereoPair-Large, which logs the one line counted at the end. Repair changes only the
    // connect loop, and Amber means charging for 0x10000 but charged for 0x601B.
    const Case cases[] = {
        {0x6012, 0, Amber, "Budling-Case-Closed-Y613", "ProxCard_loop"},
        {0x10000, 0, Amber | Repair, "ProxCard_case-closed-charging", "ProxCard_loop-charging", "ProxCard_repair-loop"},
        {0x601B, 0, Amber, "UnsupportedAccessory", "ProxCard_loop-charged"},
        {0x601B, 0, Charging, "UnsupportedAccessory", "ProxCard_loop-charging"},
        {0, 1, Roomel | Stereo | Mixed, "ProxCard_StereoPair-Mixed-CL_2-Large"},
        {0, 2, Roomel | Stereo | Mixed, "ProxCard_StereoPair-Large"},
        {0, 1, Roomel | Stereo | Small, "UnsupportedAccessory"},
        {0, 1, Roomel | Stereo | Lockup, "ProxCard_Lockup-PellixQ1"},
    };
    for (const Case& c : cases) {
        const auto info = cards.run(
            [&] { return CSGBluetoothDeviceUIInfoWithBundle(c.product, c.color, c.flags, {{bundle.path()}}); });
        EXPECT_EQ(Path(info.imageName).stem(), c.image);
        EXPECT_EQ(Path(info.introMoviePath).stem(), "ProxCard_connect-engage");
        EXPECT_EQ(Path(info.loopMoviePath).stem(), c.loop);
        EXPECT_EQ(Path(info.connectLoopMoviePath).stem(), c.connectLoop);
    }
    EXPECT_EQ(phone.log->count("### Roomel stereo mixed asset missing"), 1);
}

TEST_F(Kit, WithoutAssetsItGoesOnAfterAtMostFiveSeconds) {
    // An error answers at once, while silence uses up the whole 5 s. The logged 24594 is 0x6012,
    // so the lookup for 0x601F goes out under that product.
    for (const auto& [assets, waited, line] : {std::tuple{"error", 0s, "### Look up assets for product ID 24594"},
                                               {"silent", 5s, "### Get Stowcast timeout"}}) {
        phone.setFact(facts::assets, assets);
        const Instant start = world.engine.now();
        const auto info = cards.run([] { return CSGBluetoothDeviceInfoToUIInfoEx(0x601F, 0, Movies); });
        EXPECT_EQ(world.engine.now() - start, waited);
        EXPECT_FALSE(info.assetBundle);
        EXPECT_EQ(info.imageName, "Budling-Case-Closed-Y613.png");
        EXPECT_TRUE(phone.log->contains(line));
    }
}

TEST_F(Kit, TheTextAnimatorSkipsNoStep) {
    CSGTextAnimator& animator = *cards.keep(std::make_unique<CSGTextAnimator>());
    cards.run([&] {
        animator.label1 = ui::View::make("text").as<ui::Label>();
        animator.label2 = ui::View::make("text").as<ui::Label>();
        animator.setText("héllo wörld");
        // All three steps are queued within one run, before the first fade can end. The text has
        // 11 characters, so 12 is cut to 11.
        for (const int index : {3, 7, 12}) animator.setDisplayEndIndex(index);
    });
    // Each step's text is set as its fade begins, so it is read before the clock moves. The 80 ms
    // then end that fade, and its completion starts the next on the other label.
    for (const auto& [label, colored] : {std::pair{animator.label2, 3}, {animator.label1, 7}, {animator.label2, 11}}) {
        const Dictionary first = *label.get("ranges").as<Array>()->front().as<Dictionary>();
        EXPECT_EQ(first.get("length", 0), colored);
        EXPECT_EQ(first.get("color", ""), "accent");
        EXPECT_EQ(first.get("points", 0), 15);
        world.advance(80ms);
    }
    EXPECT_EQ(animator.label1.alpha(), 0);
    EXPECT_EQ(animator.label2.alpha(), 1);
}

TEST_F(Kit, AFlickIsQuickShortAndInAnAllowedDirection) {
    struct Case {
        const char* name;
        double dx, dy;
        Duration held;
        bool recognized;
    };
    // The speed is taken at the move, 0.05 s after the touch. (-20, 15) gives -400 and 300, so
    // exactly 500 to the left; (0, 20) gives only 400. (60, 50) is fast but mainly to the right,
    // which isn't allowed. 101 ms is just past the timer's 100.
    const Case cases[] = {
        {"down", 0, 60, 50ms, true},          {"just fast enough", -20, 15, 50ms, true}, {"slow", 0, 20, 50ms, false},
        {"not allowed", 60, 50, 50ms, false}, {"held too long", 0, 60, 101ms, false},
    };
    int flicks = 0;
    // Built inside the program because the constructor takes its timer's queue from
    // Program::current().
    auto& flick =
        *cards.keep(cards.run([&] { return std::make_unique<CSGFlickGestureRecognizer>([&] { ++flicks; }); }));
    flick.allowedFlickDirections = flick.down | flick.left;
    for (const Case& c : cases) {
        cards.run([&] {
            flick.reset();
            flick.touchesBegan({{1, 10, 100, 100}, {2, 10, 0, 0}});
            // The second finger isn't the tracked one, so its standing still must not fail the
            // gesture.
            flick.touchesMoved({{2, 10.01, 0, 0}});
            flick.touchesMoved({{1, 10.05, 100 + c.dx, 100 + c.dy}});
        });
        world.advance(c.held);
        // Over 0.09 s the stroke (-20, 15) averages only about 278, so "just fast enough" succeeds
        // through the latch set at the move.
        cards.run([&] { flick.touchesEnded({{1, 10.09, 100 + c.dx, 100 + c.dy}}); });
        EXPECT_EQ(std::exchange(flicks, 0), c.recognized) << c.name;
    }
}

TEST_F(Kit, AModelsConstantCountsOnlyOnThatModel) {
    phone.setFact(facts::modelFamily, 2);
    cards.run([] {
        const ui::Page page;
        page.view().set("height.active", true);
        const CSGLayoutConstraintExtensions height(page, "height");
        height.setPellixVoskConstant(20);
        // Called last on purpose: if it ignored the model, its 10 would replace the 20.
        height.setQ9wConstant(10);
        EXPECT_EQ(height.constant(), 20);
        EXPECT_EQ(height.q9wConstant(), 10);
    });
}

}  // namespace
