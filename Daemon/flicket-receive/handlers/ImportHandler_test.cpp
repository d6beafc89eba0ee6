/*
 * Sends whole transfers through the receiving side and checks what ends up in the libraries, in
 * Downloads and among the opened links. Each test calls start() once and then sends items, either
 * step by step with ask(), accept() and upload() or at one go with receive(). The fixture
 * publishes two helpers to the programs: workspace notes the links that were opened, and trouble
 * makes library items fail or take long.
 */
#include <algorithm>

#include "Daemon/flicket-receive/TestReceiving.h"
#include "Daemon/flicket-receive/TestWorkspace.h"
#include "platform/crypto/Digest.h"
#include "platform/libraries/PhotoLibrary.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/urls/Urls.h"
#include "platform/values/PropertyList.h"

namespace {

namespace fs = std::filesystem;

struct Imports : TestReceiving {
    Imports() {
        phone.publishInEachProgram<Workspace>(workspace);
        phone.publishInEachProgram<LibraryTrouble>(trouble);
        *makeFolders(phone.folder / "Devkit/Settings");
        // The name goes into the contents, so that a and b differ in their bytes and therefore in
        // the hashes that hashOf() gives.
        for (const std::string name : {"a", "b"}) {
            contents[name + ".ics"] =
                "BEGIN:VCALENDAR\nBEGIN:VEVENT\nSUMMARY:" + name + "\nEND:VEVENT\nEND:VCALENDAR\n";
            contents[name + ".pass"] = R"({"description": ")" + name + "\"}";
            contents[name + ".configprofile"] = asText(*plist::write(Dictionary{{"Name", name}}));
            contents[name + ".apppack"] = "PK\3\4" + name + "PK\5\6";
        }
    }

    // Calendar and pass entries are expected under this name: the SHA-256 of the file's bytes in
    // hex.
    std::string hashOf(const std::string& name) { return toHex(sha256(contents[name])); }
    // Only the last part of each path is kept, since photos and recordings lie in folders of their
    // own. Two recordings therefore give "Recording.plist" twice.
    Texts namesIn(std::string_view folder) const {
        Texts names;
        for (const Path file : filesIn(library / folder)) names.push_back(file.filename());
        std::ranges::sort(names);
        return names;
    }
    static Texts sorted(Texts texts) {
        std::ranges::sort(texts);
        return texts;
    }

    // Keeps the files as a failed import offers, and sees that each is in Downloads once.
    void expectNotImportedButKept(const Texts& names) {
        // The exact list catches a second copy as well as a missing file. Downloads is emptied at
        // the end, so that a loop can call this again for its next case.
        EXPECT_EQ(offered(), Texts{"Open with Files"});
        accept();
        EXPECT_EQ(last().transferState, State::completed);
        EXPECT_EQ(filesIn(downloads), sorted(names));
        fs::remove_all(downloads);
    }

    const std::shared_ptr<NotingWorkspace> workspace = std::make_shared<NotingWorkspace>();
    const std::shared_ptr<LibraryTrouble> trouble = std::make_shared<LibraryTrouble>();
    const Path library = phone.device.libraryFolder();
    // Marks the transfer as sent from the recorder app, which makes an .m4a file a recording. The
    // description is expected to become the recording's name.
    const Dictionary fromVoxnote{{kSFOperationBundleIDKey, "com.velmar.Voxnote"},
                                 {kSFOperationItemsDescriptionKey, "Idea"}};
};

TEST_F(Imports, EachKindReachesItsLibraryAndDownloadsAndIsShown) {
    const struct {
        Texts names;
        std::string folder;
        Texts entries;
        std::string shown;  // how the link begins
    } cases[] = {
        {{"a.jpg", "b.mov"}, "Photos", {"a.jpg", "b.mov"}, "framehall://asset?identifier="},
        {{"a.ics", "b.ics"},
         "Calendar",
         {hashOf("a.ics") + ".ics", hashOf("b.ics") + ".ics"},
         "velmar-event://" + hashOf("a.ics") + "/0"},
        {{"a.pass", "b.pass"},
         "Passes",
         {hashOf("a.pass") + ".json", hashOf("b.pass") + ".json"},
         "carrelet://pass/" + hashOf("b.pass")},
        {{"a.m4a", "b.m4a"},
         "Recordings",
         {"Recording.plist", "Recording.plist", "a.m4a", "b.m4a"},
         "voxnote://recording/"},
        {{"a.configprofile"}, "Profiles/Pending", {"a.configprofile"}},
        {{"a.apppack", "b.apppack"}, "Apps/Installed", {"a.apppack", "b.apppack"}},
    };
    start();
    for (const auto& c : cases) {
        SCOPED_TRACE(c.folder);
        Incoming incoming = ask(c.names, fromVoxnote);
        accept();
        // Accepting alone must import nothing, as the files have not arrived yet.
        EXPECT_FALSE(exists(library / c.folder));
        upload(incoming);
        EXPECT_EQ(last().transferState, State::completed);
        EXPECT_EQ(last().savedURLs.size(), c.names.size());
        EXPECT_EQ(filesIn(downloads), c.names);
        EXPECT_EQ(namesIn(c.folder), sorted(c.entries));
        // Takes the links out, so that the next case sees just its own.
        const Texts opened = std::exchange(workspace->opened, {});
        // Profiles and app packs open no link. For the other kinds one link stands for the whole
        // transfer: that of the first event, but that of the last pass.
        ASSERT_EQ(opened.size(), c.shown.empty() ? 0u : 1u);
        for (const std::string& link : opened) EXPECT_TRUE(link.starts_with("sensitive " + c.shown)) << link;
        fs::remove_all(downloads);
    }
    // The order of a directory is unspecified, so whichever recording comes first must bear the
    // description as its name.
    const Path recording = fs::directory_iterator(library / "Recordings")->path();
    EXPECT_EQ(plist::readDictionary(*readFile(recording / "Recording.plist"))->get("Name", ""), "Idea");
}

TEST_F(Imports, OneBadItemFailsTheResultButHoldsBackNoOther) {
    const struct {
        Texts names;
        std::string folder;
        // Counted after the failure. Photos expects 0, so one refused photo keeps the other out
        // too, while the other kinds keep their good items. Recordings expects 4: two of three get
        // in, each with its sound file and its Recording.plist.
        std::size_t filesThere;
        int failingItem = 0;  // in the library, from 1 on
    } cases[] = {
        {{"a.jpg", "b.jpg"}, "Photos", 0, 2},
        {{"junk.ics", "a.ics"}, "Calendar", 1},
        {{"junk.pass", "a.pass"}, "Passes", 1},
        {{"a.pass", "b.pass"}, "Passes", 1, 1},
        {{"a.m4a", "b.m4a", "c.m4a"}, "Recordings", 4, 2},
        {{"a.m4a"}, "Recordings", 0, 1},
        {{"junk.configprofile", "a.configprofile"}, "Profiles", 1},
        {{"junk.apppack", "a.apppack"}, "Apps", 1},
    };
    start();
    for (const auto& c : cases) {
        SCOPED_TRACE(c.names[0]);
        // Fails exactly the item with that number: from 2 the counter goes to 1, then to 0, which
        // fails, then to -1. A start of 0 goes straight to -1 and fails none.
        trouble->failsItem = [left = c.failingItem]() mutable { return --left == 0; };
        receive(c.names, fromVoxnote);
        EXPECT_EQ(namesIn(c.folder).size(), c.filesThere);
        expectNotImportedButKept(c.names);
        // Passes and Recordings occur in two cases each, so leftovers would spoil the later count.
        fs::remove_all(library / c.folder);
    }
}

TEST_F(Imports, ALinkThatTheSenderMadeIsNotFollowed) {
    start();
    for (const std::string name : {"a.jpg", "a.ics", "a.pass", "a.m4a", "a.configprofile", "a.apppack"}) {
        SCOPED_TRACE(name);
        Incoming incoming = ask({name}, fromVoxnote);
        accept();
        // The target lies outside the incoming folder and holds the contents the fixture has for
        // that name, so that it is the link which has to be refused and not what it leads to.
        const Path secret = phone.folder / name, link = incoming.folder / "Files" / name;
        *replaceFile(secret, asBytes(contents[name]));
        create_symlink(secret, link);
        // The finished event is reported by hand in place of upload(), to name the link itself as
        // the item that arrived.
        report(incoming, kSFOperationEventFinished, {{kSFOperationItemsKey, Array{fileURLForPath(link)}}});
        expectNotImportedButKept({name});
    }
    for (const char* folder : {"Photos", "Calendar", "Passes", "Recordings", "Profiles", "Apps"})
        EXPECT_EQ(namesIn(folder), Texts{});
}

TEST_F(Imports, ThePhotosAnnouncedTypeCountsWhereTheNameSaysNothing) {
    const auto announcedAsImages = [](const Texts& names) {
        Array files;
        for (const std::string& name : names)
            files.push_back(Dictionary{{kSFOperationFileNameKey, name}, {kSFOperationFileTypeKey, "image.jpeg"}});
        return Dictionary{{kSFOperationFilesKey, files}};
    };
    start();
    // The file stays in Downloads after the first round, so the second one arrives there as "plain
    // 2", and both names are found in Photos below.
    for (int time = 0; time < 2; ++time) receive({"plain"}, announcedAsImages({"plain"}));
    EXPECT_EQ(removals.size(), 2u);
    fs::remove_all(downloads);

    // All three are announced as JPEG images, but an extension that says something else outweighs
    // that: just c.jpg gets in. The two plain files are still there from before.
    const Texts names{"a.txt", "b.stirpic", "c.jpg"};
    receive(names, announcedAsImages(names));
    EXPECT_EQ(namesIn("Photos"), (Texts{"c.jpg", "plain", "plain 2"}));
    expectNotImportedButKept(names);
}

TEST_F(Imports, PhotosArriveBehindTheLockScreenAndAreShownOnlyOnRequest) {
    phone.setFact(facts::uiLocked, true);
    start();
    receive({"a.jpg", "b.jpg"});
    EXPECT_EQ(last().transferState, State::completedAndKept);
    EXPECT_EQ(last().contentsDescription, "Received 2 items from Desk.");
    EXPECT_EQ(last().savedURLs.size(), 2u);
    EXPECT_EQ(workspace->opened, Texts{});

    // The request comes while the device is still locked; the link is expected once it has been
    // unlocked.
    accept();
    phone.setFact(facts::uiLocked, false);
    const std::string link = last().completedURLs.at(0);
    EXPECT_EQ(workspace->opened, Texts{"sensitive " + link});
    // What follows the equals sign is the photo's identifier and also names its folder in the
    // library, so the link must lead to the first photo.
    EXPECT_TRUE(exists(library / "Photos" / link.substr(link.find('=') + 1) / "a.jpg"));
    dismiss();
    EXPECT_EQ(filesIn(downloads), (Texts{"a.jpg", "b.jpg"}));

    // The device is unlocked by now, but the first three screens still count as covering the apps,
    // so photos are kept there as behind the lock. On the home screen they are not.
    for (const char* screen : {"notification-center", "today-view", "lock-screen-navigation", "home-screen"}) {
        phone.setFact(facts::displayLayout, Array{screen});
        receive({"c.jpg"});
        // One side is made a std::string, because comparing two char pointers would compare
        // addresses instead of text.
        EXPECT_EQ(last().transferState == State::completedAndKept, screen != std::string("home-screen")) << screen;
    }
}

TEST_F(Imports, OfOwnPhotosThatWaitBehindTheLockScreenOnlyTheLatestAreOffered) {
    phone.setFact(facts::uiLocked, true);
    start();
    for (int count = 0; count < 34; ++count) {
        Incoming incoming = ask({"a.jpg"}, {{kSFOperationAutoAcceptKey, true}});
        upload(incoming);
        EXPECT_TRUE(incoming.worker.expired()) << "it would keep the daemon awake";
    }
    EXPECT_EQ(last().transferState, State::completedAndKept);
    // Of 34 arrivals 2 are removed, which leaves 32 on offer. The photos themselves all stay in
    // the library.
    EXPECT_EQ(removals.size(), 2u);
    EXPECT_EQ(namesIn("Photos").size(), 34u);
}

TEST_F(Imports, ASlowLibraryHoldsUpNeitherDownloadsNorADismissal) {
    trouble->delay = 500s;
    start();
    receive({"a.jpg"});
    // The dismissal comes while the library is still busy. The import must end well all the same,
    // but open no link.
    dismiss();
    world.advance(500s);
    EXPECT_EQ(namesIn("Photos"), Texts{"a.jpg"});
    EXPECT_EQ(workspace->opened, Texts{});
    EXPECT_EQ(filesIn(downloads), Texts{"a.jpg"});
    fs::remove_all(downloads);

    receive({"a.m4a", "b.m4a"}, {{kSFOperationBundleIDKey, "com.velmar.pocketphone"}});
    EXPECT_EQ(last().contentsDescription, "Desk wants to send you 2 voice mails.");
    // Two imports of 500 seconds need 1000 one after the other, more than the 900 after which the
    // import is given up. At 899 nothing may be offered yet; one second later the files are.
    world.advance(899s);
    EXPECT_EQ(offered(), Texts{});
    world.advance(1s);
    expectNotImportedButKept({"a.m4a", "b.m4a"});
    // Reaches the 1000 seconds, so that the late answer of the library comes after the outcome has
    // been settled.
    world.advance(100s);
}

TEST_F(Imports, NothingIsImportedThatDidNotReachDownloads) {
    start();
    Incoming incoming = ask({"a.jpg", "b.jpg"});
    accept();
    // The first file is put in place, the second is reported without being there. One missing file
    // is enough to leave the library untouched.
    const Path there = incoming.folder / "Files/a.jpg", gone = incoming.folder / "Files/b.jpg";
    *replaceFile(there, {});
    report(incoming, kSFOperationEventFinished,
           {{kSFOperationItemsKey, Array{fileURLForPath(there), fileURLForPath(gone)}}});
    EXPECT_EQ(last().savedURLs, Texts{fileURLForPath(downloads / "a.jpg")});
    EXPECT_FALSE(exists(library / "Photos"));
    *replaceFile(gone, {});
    // The second file has turned up meanwhile, so accepting must bring it to Downloads without a
    // second copy of the first.
    expectNotImportedButKept({"a.jpg", "b.jpg"});
}

TEST_F(Imports, AHandlerWithoutItsAppStillImports) {
    apps = {{.bundleIdentifier = "com.velmar.Preferences", .installed = false}};
    start();
    Incoming incoming = ask({"a.configprofile"});
    // With no app to name the action after, importAction() takes the class name of the handler's
    // kind.
    EXPECT_EQ(last().possibleActions().at(0).actionIdentifier, "SDFlicketHandlerProfiles");
    accept();
    upload(incoming);
    EXPECT_EQ(namesIn("Profiles"), Texts{"a.configprofile"});
}

TEST_F(Imports, RecordingsAndPassesWithoutTheirAppsAreOnlyFiles) {
    apps = {{.bundleIdentifier = "com.velmar.Voxnote", .installed = false},
            {.bundleIdentifier = "com.velmar.Ticketra", .installed = false}};
    start();
    receive({"a.m4a"}, fromVoxnote);
    receive({"a.pass"});
    EXPECT_EQ(filesIn(downloads), (Texts{"a.m4a", "a.pass"}));
    EXPECT_EQ(namesIn("Recordings").size() + namesIn("Passes").size(), 0u);
}

TEST_F(Imports, AWalletThatHasGoneSinceTheQuestionFails) {
    start();
    Incoming incoming = ask({"a.pass"});
    accept();
    // The handler was chosen while the device still took passes, so the change must show as a
    // failed import that keeps the file.
    phone.setFact(facts::deviceClass, "tv-box");
    upload(incoming);
    expectNotImportedButKept({"a.pass"});
}

TEST_F(Imports, AnAppPackIsOnlyAFileUnlessTheDeviceMayInstallIt) {
    start();
    // Each call asks anew, so the offer reflects the facts as they are at that moment.
    const auto offers = [&] {
        ask({"a.apppack"});
        return offered().at(0);
    };
    EXPECT_EQ(offers(), "Install");
    EXPECT_EQ(last().contentsDescription, "Desk wants to send you the app a.apppack to install.");
    // Either fact alone must take the installation away, hence the reset after each round.
    for (const auto& [fact, value] : {std::pair{&facts::demoMode, true}, {&facts::appInstallAllowed, false}}) {
        phone.setFact(*fact, value);
        EXPECT_EQ(offers(), "Accept") << fact->name;
        phone.setFact(*fact, {});
    }
    // The fixture made this folder; without it the app pack is again just a file.
    fs::remove_all(phone.folder / "Devkit");
    EXPECT_EQ(offers(), "Accept");
}

}  // namespace
