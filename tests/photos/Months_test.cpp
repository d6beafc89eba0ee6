/*
 * Plays random visits to three devices for each seed, typing albums commands as a user would, and
 * records each accepted photo with its device and the GUID of the album meant. After the visits
 * the devices get a network and 48 hours, and each is asked for its status. Then etherd is killed
 * and its database read: a recorded photo must be in its album there, or be named by the device
 * that added it. The choices come from one generator seeded like the world, so the traced seed
 * repeats them.
 */
#include <gtest/gtest.h>

#include "platform/database/Database.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/testing/Seeds.h"
#include "tests/photos/PhotoWorld.h"
#include "tools/albums/Commands.h"

using namespace glimvar;

namespace {

// Ann and Bob live with their albums for some months: these come and go, and are called alike; devices are away for an
// hour or five weeks; and some of what is typed is refused. Whoever adds a photo means one album.
struct Months : PhotoWorld {
    struct Photo {
        PhotoDevice* at;
        std::string GUID, album;
    };

    using PhotoWorld::PhotoWorld;

    // Answers 0 to count - 1. A count of zero would divide by zero, so visit() and removePhoto()
    // return early when they have nothing to choose from.
    std::size_t below(std::size_t count) { return random.number() % count; }
    std::string anyOf(const Arguments& words) { return words[below(words.size())]; }

    // Answers all that it has printed.
    std::string type(PhotoDevice& at, const Arguments& words) {
        testing::internal::CaptureStdout();
        testing::internal::CaptureStderr();
        TestProgram& albums = at.device.client(builtManifest("com.velmar.albums"),
                                               [words] { std::get<Task>(parseAlbumsCommandLine(words))(); });
        world.advanceUntil([&] { return !albums.running(); }, 1h);
        // Standard output comes first, whichever was printed first, so addPhoto() can look for a
        // GUID at the start.
        return testing::internal::GetCapturedStdout() + testing::internal::GetCapturedStderr();
    }

    std::vector<Item> albumsOf(PhotoDevice& at) {
        (void)at.ask(kMSGAModelRefreshContentOfAlbumWithGUIDFn);
        return at.withClient([](Client& client) {
            std::vector<Item> found;
            const Model model = client.model(Realm::albums);
            for (const std::string& GUID : model.albumGUIDs()) found.push_back(*model.find(GUID));
            return found;
        });
    }

    void addPhoto(PhotoDevice& at, const Item& album) {
        if (!at.find(album.GUID)) return;  // deleted just now
        // The counter gives each photo its own path, and the path is its content, so no two are
        // alike.
        const Path file = world.folder() / formatText("%d.jpg", ++filesMade);
        *replaceFile(file, asBytes(file.native()));
        std::string answer = type(at, {"add", album.name, file});
        if (answer.starts_with("Several albums")) {
            ++questions;
            answer = type(at, {"add", album.GUID, file});
        }
        // Only a first line that parses as a UUID counts as accepted. After any other answer
        // nothing is recorded, so the test expects that photo nowhere.
        if (const std::string GUID = answer.substr(0, answer.find('\n')); Uuid::parse(GUID))
            photos.push_back({&at, GUID, album.GUID});
    }

    // What a device has queued for an album may go with it, but only if that was its user's to remove.
    void removeAlbum(PhotoDevice& at, const Item& album) {
        const std::string word = anyOf({"delete", "leave"});
        type(at, {word, album.GUID});
        // True when an owner deletes or a guest leaves. For a guest, "leave" gives false == false
        // and the records go; "delete" gives false == true and they stay. Photos that other
        // devices added to the album are still checked.
        if (album.isMine == (word == "delete"))
            std::erase_if(photos, [&](const Photo& photo) { return photo.at == &at && photo.album == album.GUID; });
    }

    void removePhoto(PhotoDevice& at) {
        if (photos.empty()) return;
        // A copy, since erase_if moves the elements about. The photo may be another device's, and
        // then its record stays.
        const std::string GUID = photos[below(photos.size())].GUID;
        type(at, {"remove", GUID});
        std::erase_if(photos, [&](const Photo& photo) { return photo.at == &at && photo.GUID == GUID; });
    }

    // Somebody takes a device, which has a network or not, and does this and that with an album.
    void visit() {
        PhotoDevice& at = *devices[below(3)];
        if (&at == &annsTablet && below(4) == 0) startTablet(anyOf({"", "ann@example.com", "ann@example.com"}));
        at.device.setFact(facts::wifi, below(2) == 0);
        const std::vector<Item> albums = albumsOf(at);
        // With only two names to choose from, albums soon share one, which makes "add" by name ask
        // which is meant.
        if (albums.empty() || below(5) == 0) return (void)type(at, {"create", anyOf({"Christmas", "Trip"})});
        const Item& album = albums[below(albums.size())];
        const std::string other = &at == &bob ? "ann@example.com" : "bob@example.com";
        if (album.relationshipState == Item::Relationship::pending && below(3) > 0) type(at, {"accept", album.GUID});
        const std::vector<Arguments> commands{{"invite", album.GUID, other},
                                              {"invite", album.GUID, other},
                                              {"uninvite", album.GUID, other},
                                              {"contributors", album.GUID, "on"},
                                              {"contributors", album.GUID, "off"}};
        // One to five actions, all on the album as read above. It may be gone after a removal, so
        // later commands can name an album that no longer exists.
        for (std::size_t count = 1 + below(5); count > 0; --count) {
            // Of nine values, 0 to 2 add a photo, 3 removes one, 4 removes the album, and 5 to 8
            // type one of the commands.
            const std::size_t dice = below(9);
            if (dice < 3) addPhoto(at, album);
            if (dice == 3) removePhoto(at);
            if (dice == 4) removeAlbum(at, album);
            if (dice > 4) type(at, commands[below(commands.size())]);
        }
        world.advance(below(12) == 0 ? 5 * 7 * 24h : 1h);
    }

    void startTablet(const std::string& account) {
        annsTablet.device.reboot([&] { *Facts(annsTablet.device.device).set(facts::accountName, account); });
    }

    void comeTogether() {
        for (PhotoDevice* each : devices) each->device.setFact(facts::wifi, true);
        startTablet("ann@example.com");
        world.advance(48h);
    }

    Random random{world.seed};
    PhotoDevice* const devices[3] = {&ann, &annsTablet, &bob};
    std::vector<Photo> photos;
    int filesMade = 0, questions = 0;
};

TEST(PhotosOverMonths, EachHasReachedTheAlbumThatWasMeantOrIsNamedInTheStatus) {
    const Seeds seeds(20);
    int questions = 0, arrived = 0, refused = 0;
    for (std::uint64_t seed = seeds.first; seed <= seeds.last; ++seed) {
        SCOPED_TRACE(seed);
        Months run(seed);
        for (int visits = 0; visits < 20; ++visits) run.visit();
        run.comeTogether();
        questions += run.questions;
        EXPECT_EQ(run.annsTablet.published(Realm::albums), run.ann.published(Realm::albums));

        std::map<PhotoDevice*, std::string> status;
        for (PhotoDevice* each : run.devices) {
            status[each] = run.type(*each, {"status"});
            // With nothing waiting, a photo has either arrived or been refused, which is what the
            // loop below relies on.
            EXPECT_NE(status[each].find("Albums: nothing waits."), std::string::npos) << status[each];
        }
        run.ether.kill();
        sql::Database service = *sql::Database::open(run.ether.stateFolder / "albums.sqlite", {});
        for (const Months::Photo& photo : run.photos) {
            std::string album;
            if (*service.findsRow("SELECT container FROM record WHERE GUID = ?", {photo.GUID},
                                  [&](const auto& row) { album = row.text(0); })) {
                EXPECT_EQ(album, photo.album);
                ++arrived;
            } else {
                EXPECT_NE(status[photo.at].find(photo.GUID), std::string::npos) << photo.GUID;
                ++refused;
            }
        }
    }
    // Shows that the runs did meet ambiguous names, arrivals and refusals, without which the
    // checks above would prove little. Too few seeds are excused.
    EXPECT_TRUE((questions > 0 && arrived > 0 && refused > 0) || !seeds.enoughForAllEnds);
}

}  // namespace
