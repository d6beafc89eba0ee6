/*
 * Tests the photo library and the calendar store on a test device, through what they leave on
 * disk. A test queues an import, lets the world settle so that the answer is in, and then looks at
 * entries and files. The photo tests share a fixture that writes source files and hands back the
 * answer as an Error, where a false one means success. The calendar test counts files after a
 * chain of imports that build on one another.
 */
#include <gtest/gtest.h>

#include "platform/crypto/Digest.h"
#include "platform/libraries/CalendarStore.h"
#include "platform/libraries/PhotoLibrary.h"
#include "platform/testing/TestWorld.h"

namespace {

namespace fs = std::filesystem;

struct Photos : testing::Test {
    // Draws a new identifier at each call, so two requests for one file are two assets. An
    // absolute path takes the place of the phone's folder.
    PhotoLibrary::Asset request(const Path& file) { return {phone.device.random.uuid(), phone.folder / file}; }

    // The content is the file's own relative path, by which a test can tell the copies apart.
    void put(const Path& file) {
        *makeFolders((phone.folder / file).parent_path());
        *replaceFile(phone.folder / file, asBytes(file.native()));
    }

    Error perform(std::vector<PhotoLibrary::Asset> requests) {
        std::optional<Error> answer;
        library->performChanges(std::move(requests), [&](const Result<void>& result) { answer = result.error(); });
        world.settle();
        // Throws if the callback has not come by now, which fails the test.
        return answer.value();
    }

    // The order counts: the phone belongs to the world, and the library is made on the phone.
    TestWorld world;
    TestDevice& phone = world.addDevice();
    const std::shared_ptr<PhotoLibrary> library = phone.run([] { return Program::current().shared<PhotoLibrary>(); });
};

TEST_F(Photos, AnAssetIsFoundByItsIdentifierAndOutlivesItsFile) {
    // The last one stands for what a killed program left unfinished; the import has to clear it
    // away.
    for (const char* file : {"a.jpg", "b.stirpic/b.jpg", "b.stirpic/b.mov", "Library/Unfinished/left/a.jpg"}) put(file);
    EXPECT_FALSE(exists(library->folder));
    const auto photo = request("a.jpg"), pair = request("b.stirpic");
    EXPECT_FALSE(perform({photo, pair}));
    EXPECT_TRUE(fs::remove(photo.file));

    EXPECT_EQ(library->assets().size(), 2u);
    const Path kept = library->assetWithLocalIdentifier(photo.localIdentifier).value().file;
    EXPECT_EQ(kept, library->folder / photo.localIdentifier.text() / "a.jpg");
    EXPECT_EQ(*readFile(kept), toBytes("a.jpg"));
    EXPECT_EQ(*readFile(library->assetWithLocalIdentifier(pair.localIdentifier).value().file / "b.mov"),
              toBytes("b.stirpic/b.mov"));
    EXPECT_EQ(status(kept.parent_path()).permissions(), fs::perms::owner_all);
    EXPECT_FALSE(library->assetWithLocalIdentifier({}));
    EXPECT_TRUE(is_empty(phone.folder / "Library/Unfinished"));
}

TEST_F(Photos, AChangeTakesAllItsRequestsOrNone) {
    for (const char* file : {"a.jpg", "secret", "pair.stirpic/a.jpg"}) put(file);
    for (const char* link : {"link.jpg", "pair.stirpic/a.mov"})
        create_symlink(phone.folder / "secret", phone.folder / link);
    const auto first = request("a.jpg");
    EXPECT_FALSE(perform({first}));

    EXPECT_FALSE(perform({first})) << "it is there";
    // A missing file, a link, and a folder with a link in it. The good request before each must
    // not show up, so the count stays at 1.
    for (const auto& bad : {request("missing.jpg"), request("link.jpg"), request("pair.stirpic")}) {
        SCOPED_TRACE(bad.file);
        EXPECT_TRUE(perform({request("a.jpg"), bad}));
        EXPECT_EQ(library->assets().size(), 1u);
        EXPECT_TRUE(is_empty(phone.folder / "Library/Unfinished"));
    }
}

TEST(Calendar, AnEventThatComesAgainTakesItsOwnPlaceAndNoOther) {
    TestWorld world;
    TestDevice& phone = world.addDevice();
    const auto import = [&](const std::vector<std::string>& events) {
        std::string text = "BEGIN:VCALENDAR\n";
        for (const std::string& event : events) text += "BEGIN:VEVENT\n" + event + "\nEND:VEVENT\n";
        phone.run([&] { Program::current().shared<CalendarStore>()->importICS(toBytes(text), [](const auto&) {}); });
        world.settle();
        const auto files = fs::directory_iterator(phone.device.libraryFolder() / "Calendar");
        return std::distance(begin(files), end(files));
    };
    EXPECT_EQ(import({"UID:party\nDTSTART:20271231T200000Z"}), 1);
    EXPECT_EQ(import({"UID:party\nDTSTART:20271231T210000Z"}), 1);
    EXPECT_EQ(import({"UID:party\nRECURRENCE-ID:20281231T210000Z"}), 2) << "one day of the series";
    EXPECT_EQ(import({"SUMMARY:Tea"}), 3);
    EXPECT_EQ(import({"SUMMARY:Tea\nDTSTART:20271231T200000Z"}), 4) << "nothing says that it is the same";
    // The new file has both, so the file with the party of 21:00 goes and the count stays at 4.
    // Next, dinner is emptied in this file, which stays for the party. When the party comes again,
    // the file has nothing but empty events and goes: 5 + 1 - 1 = 5.
    EXPECT_EQ(import({"UID:party", "UID:dinner"}), 4);
    EXPECT_EQ(import({"UID:dinner"}), 5) << "the party is still in the earlier file";
    EXPECT_EQ(import({"UID:party\nDTSTART:20271231T220000Z"}), 5) << "and now nothing is";

    const std::string dinner = "BEGIN:VEVENT\nUID:dinner\nDTSTART:20271231T190000Z\nEND:VEVENT\n";
    const std::string both = "BEGIN:VCALENDAR\nBEGIN:VEVENT\nUID:party\nEND:VEVENT\n" + dinner + "END:VCALENDAR\n";
    phone.run([&] { Program::current().shared<CalendarStore>()->importICS(toBytes(both), [](const auto&) {}); });
    import({"UID:party\nDTSTART:20271231T230000Z"});
    // The file keeps the name of its first content. Only the emptied event has CRLF line ends; the
    // rest is the same byte for byte.
    EXPECT_EQ(asText(*readFile(phone.device.libraryFolder() / "Calendar" / (toHex(sha256(toBytes(both))) + ".ics"))),
              "BEGIN:VCALENDAR\nBEGIN:VEVENT\r\nEND:VEVENT\r\n" + dinner + "END:VCALENDAR\n");
}

TEST_F(Photos, AFileOfAnotherVolumeIsCopied) {
    const TemporaryFolder other;
    *replaceFile(other.path() / "a.jpg", asBytes("far"), 0644);
    const auto photo = request(other.path() / "a.jpg");
    EXPECT_FALSE(perform({photo}));
    EXPECT_EQ(*readFile(library->assets().at(0).file), toBytes("far"));
}

}  // namespace
