/*
 * Loads pages from small JSON files written to a temporary folder, on a simulated device, and
 * checks their outlets, error texts, localized strings and the findings of checkPagebooks. The
 * fixture makes a new Bundle over that folder at each call, and what depends on a device runs
 * inside phone.run. One test turns to the shipped bundles instead, and the last two, on drawings
 * and locales, do without the fixture.
 */
#include "platform/ui/Pagebook.h"

#include <gmock/gmock.h>

#include <fstream>

#include "platform/plugins/Resources.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/testing/TestWorld.h"
#include "platform/ui/Drawings.h"
#include "platform/ui/Locale.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

struct Pagebooks : testing::Test {
    // Folders are made first, since an ofstream creates none. The temporary stream closes at the
    // end of its statement, so the file is complete before a test loads it.
    void write(const std::string& name, std::string_view content) {
        *makeFolders((folder.path() / name).parent_path());
        std::ofstream(folder.path() / name) << content;
    }
    std::shared_ptr<ui::Bundle> bundle() const { return std::make_shared<ui::Bundle>(folder.path()); }
    ui::Page load(std::string_view identifier) const { return ui::Pagebook("Book", bundle()).load(identifier); }

    TemporaryFolder folder;
    TestWorld world;
    // Refers to a device that world makes, so world has to be declared before it.
    TestDevice& phone = world.addDevice();
};

TEST_F(Pagebooks, OutletsReachElementsAndTheirParts) {
    write("Book/strings.json", R"({"HELLO": "Hello"})");
    write("Book/Scan.json", R"({
        "content": [{"kind": "title", "outlet": ["a", "b"], "text": "HELLO"},
                    {"kind": "row", "children": [{"kind": "gauge", "outlet": "gauge", "parts": {"level": "level"}}]}],
        "constraints": {"height": 160, "panel": false}})");
    phone.run([&] {
        // No ScanSmall.json was written: the page comes from Scan.json but keeps the identifier it
        // was asked for.
        const ui::Page page = load("ScanSmall");
        EXPECT_EQ(page.identifier(), "ScanSmall");
        EXPECT_EQ(ui::Label(page, "b").text(), "Hello");
        EXPECT_EQ(page.outlet("a"), page.outlet("b"));

        // A part has an outlet of its own, and hiding it must leave the element around it visible.
        page.outlet("level").setHidden(true);
        EXPECT_TRUE(page.outlet("level").hidden());
        EXPECT_FALSE(page.outlet("gauge").hidden());

        // A name without an element gives a label that tests false and ignores setText, so callers
        // can use it without a check.
        const ui::Label absent(page, "absent");
        absent.setText("x");
        EXPECT_FALSE(absent);
        EXPECT_EQ(absent.text(), "");

        // A number gives an active constraint with that constant, and false gives an inactive one.
        EXPECT_EQ(ui::Constraint(page, "height").constant(), 160);
        EXPECT_TRUE(ui::Constraint(page, "height").active());
        EXPECT_FALSE(ui::Constraint(page, "panel").active());
        EXPECT_FALSE(ui::Constraint(page, "absent"));
    });
}

TEST_F(Pagebooks, AFaultyFileGivesABrokenPageThatNamesFileAndReason) {
    const std::pair<const char*, const char*> cases[] = {
        {R"({"content": [)", ""},
        {R"({"contents": []})", "a page has no \"contents\""},
        {R"({"content": {}})", "must be a list"},
        {R"({"content": [{"kind": "slider"}]})", "there is no kind \"slider\""},
        {R"({"content": [{"kind": "text", "width": 3}]})", "text has no \"width\""},
        {R"({"content": [{"kind": "text", "hidden": 1}]})", "\"hidden\" must be true or false"},
        {R"({"content": [{"kind": "text", "style": "small pink"}]})", "there is no style \"pink\""},
        {R"({"content": [{"kind": "bar", "outlet": "a"}], "close": {"outlet": "a"}})", "\"a\" is there twice"},
        {R"({"content": [{"kind": "bar", "parts": {"level": "a"}}]})", "bar has no part \"level\""},
    };
    // Each case overwrites the same Start.json; load() builds a new Bundle, so every round reads
    // its own content.
    for (const auto& [content, reason] : cases) {
        write("Book/Start.json", content);
        EXPECT_THAT(phone.run([&] { return load("Start").error().text; }),
                    AllOf(testing::StartsWith("Book/Start.json: "), HasSubstr(reason)));
    }
    EXPECT_EQ(phone.run([&] { return load("Absent").error().text; }), "Book/Absent.json: No such file or directory");
}

TEST_F(Pagebooks, TextsFollowDeviceClassAndRegion) {
    write("One/strings.json",
          R"({"NEAR": "Hold the {device} near the {other}.", "NEAR_CUFFIN_PELLIX": "Raise your wrist.",
                                  "JOIN": "Wi-Fi on this {device}", "JOIN_FMR": "WLAN on this {device}"})");
    write("Two/strings.json", R"({"PLAIN": "Plain", "PLAIN_FMR": "", "EMPTY": ""})");
    const auto text = [&](const char* key) { return phone.run([&] { return bundle()->localized(key); }); };
    // This key has no entry, so NEAR is used and its two suffixes fill {device} and {other} in
    // that order. NEAR_CUFFIN_PELLIX has an entry of its own, which wins.
    EXPECT_EQ(text("NEAR_TABRIN_TELVANE"), "Hold the tablet near the TV box.");
    EXPECT_EQ(text("NEAR_CUFFIN_PELLIX"), "Raise your wrist.");
    EXPECT_EQ(text("JOIN_ROOMEL"), "Wi-Fi on this speaker");
    // PLAIN has a text, yet this key comes back unchanged: unlike NEAR and JOIN, that text has no
    // placeholder for a suffix to fill.
    EXPECT_EQ(text("PLAIN_PELLIX"), "PLAIN_PELLIX");
    EXPECT_EQ(text("EMPTY"), "EMPTY");

    phone.setFact(facts::deviceClass, "tablet");
    phone.setFact(facts::fennamoorRegion, true);
    // Without a suffix the device's own class fills {device}, and the region fact picks the _FMR
    // text. A suffix, as in JOIN_PELLIX, overrides the class but not the region.
    EXPECT_EQ(text("JOIN"), "WLAN on this tablet");
    EXPECT_EQ(text("JOIN_PELLIX"), "WLAN on this phone");
    EXPECT_EQ(text("PLAIN"), "Plain");
}

TEST_F(Pagebooks, TheCheckFindsWhatIsMissing) {
    write("A/strings.json", R"({"KNOWN": "One"})");
    write("B/strings.json", R"({"KNOWN": "Another"})");
    write("B/Bad.json", R"({"buttons": [3]})");
    write("B/Start.json", R"({"content": [{"kind": "item", "text": "KNOWN", "detail": "UNKNOWN", "name": "Tick@2x.png"},
                                          {"kind": "image", "name": "Unicorn"}]})");
    EXPECT_THAT(phone.run([&] { return checkPagebooks(*bundle()); }),
                ElementsAre("B/strings.json: another pagebook has another text for KNOWN",
                            "B/Bad.json: an element must be an object", "B/Start.json: there is no text for UNKNOWN",
                            "B/Start.json: there is no drawing for Unicorn"));
}

TEST_F(Pagebooks, AllThatAreShippedAreSound) {
    int bundles = 0;
    for (const auto& entry : std::filesystem::directory_iterator(resourcesFolder() / "bundles")) {
        EXPECT_THAT(phone.run([&] { return checkPagebooks(ui::Bundle(entry.path())); }), ElementsAre()) << entry.path();
        ++bundles;
    }
    // Without this, an empty folder would pass with nothing checked.
    EXPECT_GT(bundles, 0);
}

TEST(Drawings, ComeOnlyFromTheResources) {
    const Path folder = resourcesFolder() / "drawings";
    const ui::Drawings drawings;
    EXPECT_EQ(drawings.find("app:com.velmar.Home"), folder / "AppHome.svg");
    // An app without a drawing of its own gets the general one.
    EXPECT_EQ(drawings.find("app:org.example/any"), folder / "App.svg");
    EXPECT_EQ(drawings.find((folder / "Tick@3x.png").native()), folder / "Tick.svg");
    // The second name would lead back to an existing drawing and the third begins with the right
    // folder, so neither existence nor a matching prefix is enough to be found.
    for (const std::string& name : {std::string("/etc/passwd"), std::string("../drawings/Tick"),
                                    folder.native() + "/../../../../../../../../../etc/passwd"})
        EXPECT_EQ(drawings.find(name), std::nullopt) << name;
}

TEST(Locale, FormatsAndSorts) {
    const ui::Locale english("en");
    EXPECT_EQ(english.percent(0.35), "35%");
    EXPECT_EQ(ui::Locale("de").percent(1), "100\u00a0%");
    // Durations are rounded to the nearest unit: 290 s is 4 min 50 s, so 5 minutes. Rounding can
    // also reach the next unit: 3590 s becomes 60 minutes, which reads as 1 hour.
    EXPECT_EQ(english.duration(290s), "5 minutes");
    EXPECT_EQ(english.duration(3590s), "1 hour");
    EXPECT_EQ(english.duration(47h), "2 days");
    // Case is ignored and digits compare as numbers; by plain characters "10" would come before
    // "9".
    EXPECT_TRUE(english.sortsBefore("box 9", "Box 10"));
    EXPECT_TRUE(ui::Locale("ar_EG").isRightToLeft());
    EXPECT_EQ(ui::upperCased("iß"), "ISS");
    // The e and its combining accent are two code points but one character to the reader, so both
    // go.
    EXPECT_EQ(ui::withoutLastCharacter("he\u0301"), "h");
}

}  // namespace
