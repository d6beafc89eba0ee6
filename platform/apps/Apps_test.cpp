/*
 * Tests the app registry, opening through the workspace and moving between folders, on a phone
 * inside a TestWorld. The fixture writes Apps.plist and runs calls on the phone; the world's time
 * must then advance or settle before an answer can be checked. A test has to write its apps before
 * the first call that needs the registry, because the list is read once in a program's life.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>

#include "platform/apps/MoveItem.h"
#include "platform/apps/ShippedApps.h"
#include "platform/apps/Workspace.h"
#include "platform/testing/TestWorld.h"
#include "platform/urls/Urls.h"
#include "platform/values/PropertyList.h"

namespace {

using Names = std::vector<std::string>;

// Keeps the order, so comparisons check precedence as well as membership.
Names identifiers(const std::vector<AppRef>& apps) {
    Names names;
    for (const AppRef& app : apps) names.push_back(app->bundleIdentifier);
    return names;
}

void put(const Path& file, std::string_view text, unsigned mode = ownerOnlyFile) {
    *makeFolders(file.parent_path());
    *replaceFile(file, asBytes(text), mode);
}

// A file that cannot be read counts as empty text.
std::string textOf(const Path& file) { return std::string(asText(readFile(file).valueOr({}))); }

struct Apps : testing::Test {
    void installApps(Array apps) { put(phone.device.libraryFolder() / "Apps.plist", asText(*plist::write(apps))); }

    Error openURL(const std::string& url) {
        // A list, not a single value, so that a second answer is noticed. Answers must come within
        // the 10 s below, as the list ends with this call.
        std::vector<Error> answers;
        const auto note = [&](Error error) { answers.push_back(error); };
        phone.run([&] { Workspace::current()->openURL(url, Workspace::Sensitive::no, note); });
        world.advance(10s);
        EXPECT_EQ(answers.size(), 1u);
        return answers.at(0);
    }

    Result<std::string> moveInto(std::string_view app, const Path& item) {
        std::optional<Result<std::string>> answer;
        phone.run([&] {
            Workspace::current()->openDocument(fileURLForPath(item), std::string(app), Workspace::MoveOnOpen::yes,
                                               [&](Result<std::string> url) { answer = url; });
        });
        world.settle();
        // Throws if no answer has come by the time the world is settled.
        return answer.value();
    }

    TestWorld world;
    TestDevice& phone = world.addDevice();
};

TEST_F(Apps, TheDevicesListAddsToTheShippedAppsAndReplacesThem) {
    installApps({Dictionary{{"Identifier", "viewer"},
                            {"DocumentTypes", Array{"base.image"}},
                            {"BeamedTypes", Array{"org.example.sketch"}},
                            {"URLSchemes", Array{"view"}},
                            {"URLOverrides", Dictionary{{"https://view.example/", "view:"}}}},
                 Dictionary{{"Identifier", kBrowserAppBundleID}, {"Name", "Gone"}, {"Installed", false}}});
    const auto registry = phone.run(AppRegistry::current);
    const std::string files(kFilesAppBundleID);

    // The device's own app stands before the shipped one.
    EXPECT_EQ(identifiers(registry->applicationsForDocument({"a.png", "image.png"})), (Names{"viewer", files}));
    // Nobody declares this type, so the extension decides. Without one, as in the next check, only
    // the app that takes any file is left.
    EXPECT_EQ(identifiers(registry->applicationsForDocument({"a.png", "unheard.of"})), (Names{"viewer", files}));
    EXPECT_EQ(identifiers(registry->applicationsForDocument({"a", "unheard.of"})), Names{files});
    EXPECT_EQ(identifiers(registry->applicationsForDocument({"a", "base.folder"})), Names{files});
    EXPECT_EQ(identifiers(registry->applicationsForBeamedDocument({"a", "org.example.sketch"})), Names{"viewer"});
    EXPECT_EQ(registry->overrideURL("https://view.example/7"), "view:7");
    EXPECT_EQ(registry->firstApplicationForURL("VIEW:7")->bundleIdentifier, "viewer");

    // The record above turned the browser into a placeholder, so nobody is left to open web
    // addresses.
    EXPECT_FALSE(registry->firstApplicationForURL("https://example.com"));
    EXPECT_FALSE(registry->bundleRecord(kBrowserAppBundleID));
    // The placeholder is still found here, under the name that the device gave it.
    EXPECT_EQ(registry->applicationRecord(kBrowserAppBundleID)->localizedName, "Gone");
}

TEST_F(Apps, AProgramGetsTheURLAsItsOneArgumentAndItsFailureIsTold) {
    const Path script = phone.folder / "opener", seen = phone.folder / "opener.seen";
    // The script writes each argument followed by a bar into a file beside itself, so a single bar
    // at the end proves a single argument. It fails for "app:bad" only.
    put(script, "#!/bin/sh\nprintf '%s|' \"$@\" >\"$0.seen\"\n[ \"$1\" != app:bad ]\n", ownerOnlyFolder);
    installApps({Dictionary{{"Identifier", "app"}, {"URLSchemes", Array{"app"}}, {"Program", script.native()}},
                 Dictionary{{"Identifier", "quiet"}, {"URLSchemes", Array{"quiet"}}, {"Program", "no-such-program"}},
                 Dictionary{{"Identifier", "barred"}, {"URLSchemes", Array{"barred"}}, {"Restricted", true}}});

    // A shell would split this at the space and the semicolon and run the part in parentheses; the
    // next check shows that it arrives unchanged.
    EXPECT_FALSE(openURL("app:a b;$(false)"));
    EXPECT_EQ(textOf(seen), "app:a b;$(false)|");
    EXPECT_TRUE(openURL("app:bad"));
    // A program that the computer lacks is no error: the URL counts as opened.
    EXPECT_FALSE(openURL("quiet:x"));
    // A restricted app gives the same code as one that does not exist.
    EXPECT_EQ(openURL("barred:x").code, kApplicationNotFound);
    EXPECT_EQ(openURL("unknown:x").code, kApplicationNotFound);
}

TEST_F(Apps, TheFilesAppKeepsItemsInDownloadsAndReplacesNothing) {
    const Path downloads = phone.folder / "Downloads", source = phone.folder / "source";
    // Both names are taken beforehand, so the arrivals have to become "a 2.txt" and "album 2".
    put(downloads / "a.txt", "old");
    *makeFolders(downloads / "album");
    put(source / "a.txt", "new");
    put(source / "album/b.txt", "b");

    EXPECT_EQ(*moveInto(kFilesAppBundleID, source / "a.txt"), fileURLForPath(downloads / "a 2.txt"));
    // The slash at the end must not cost the folder its name.
    EXPECT_EQ(*moveInto(kFilesAppBundleID, source / "album/"), fileURLForPath(downloads / "album 2"));
    // An item that is already in Downloads stays as it is and does not become "a 3.txt".
    EXPECT_EQ(*moveInto(kFilesAppBundleID, downloads / "a 2.txt"), fileURLForPath(downloads / "a 2.txt"));
    EXPECT_EQ(textOf(downloads / "a.txt") + textOf(downloads / "a 2.txt") + textOf(downloads / "album 2/b.txt"),
              "oldnewb");

    // The originals are still in place, so opening in the Files app copies them.
    EXPECT_EQ(textOf(source / "a.txt") + textOf(source / "album/b.txt"), "newb") << "where the user was told they are";
    // The source has b.txt only inside its album, so this path names nothing.
    EXPECT_EQ(moveInto(kFilesAppBundleID, source / "b.txt").error().code, posix::noSuchFile);
    EXPECT_EQ(moveInto("missing", downloads / "a.txt").error().code, kApplicationNotFound);
}

TEST_F(Apps, AnItemReachesAnotherVolume) {
    const TemporaryFolder temporary;
    const Path& other = temporary.path();
    // A rename works only within one volume, so the test needs two different device numbers to
    // reach the copying branch.
    if (struct stat here, there;
        stat(phone.folder.c_str(), &here) || stat(other.c_str(), &there) || here.st_dev == there.st_dev)
        GTEST_SKIP() << "there is no second volume";
    put(phone.folder / "album/b.txt", "b");

    const auto moved = phone.run([&] { return moveUnderFreeName(phone.folder / "album", other); });
    EXPECT_EQ(moved.valueOr({}), other / "album");
    EXPECT_EQ(textOf(other / "album/b.txt"), "b");
    EXPECT_FALSE(exists(phone.folder / "album"));
    // One entry means that the copy's temporary name is gone as well.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(other), {}), 1);
}

}  // namespace
