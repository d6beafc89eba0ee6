/*
 * Plays out what is left after a sudden stop, first for one replaced file and then for a photo
 * service and its devices. The service tests take a copy of the state folder, put it in place of
 * the lost state and let virtual time pass. What the devices then find shows whether the copy was
 * enough to go on with.
 */
#include <gtest/gtest.h>

#include "platform/database/Database.h"
#include "platform/testing/TestDisk.h"
#include "tests/photos/PhotoWorld.h"

namespace {

using glimvar::Realm;

struct PowerCut : testing::Test, PhotoWorld {
    void restartEtherdWithOther(const Path& state) {
        ether.loseState();
        // The rename moves the folder, so a copy serves for one restart only.
        rename(state, ether.stateFolder);
    }

    const Path other = world.folder() / "other";
};

TEST_F(PowerCut, AReplacedFileIsThere) {
    const Path folder = world.folder() / "files";
    ASSERT_TRUE(makeFolders(folder) && replaceFile(folder / "a", asBytes("content")));
    // The copy gets only content that was synced, so "content" would be missing if replaceFile
    // left out the sync.
    testDisk::copySynced(folder, other);
    EXPECT_EQ(*readFile(other / "a"), toBytes("content"));
}

TEST_F(PowerCut, AnAcknowledgedPhotoReachesDevicesThatComeLater) {
    const std::string album = shareAlbum();
    cut(bob.device);
    const std::string photo = ann.addPhoto(album);
    // An empty refusal counts as the acknowledgement, so the copy must not be taken before this
    // line.
    ASSERT_EQ(ann.refusalOf(photo), "");
    testDisk::copySynced(ether.stateFolder, other);
    restartEtherdWithOther(other);
    joinAll();
    world.advance(24h);
    ASSERT_TRUE(bob.find(photo));
    EXPECT_EQ(bob.published(Realm::albums), ann.published(Realm::albums)) << "its file too";
}

// An older copy, and one from before the files had versions.
TEST_F(PowerCut, ADeviceThatIsAheadOfItsServiceBeginsAgain) {
    const std::string album = shareAlbum();
    ether.kill();
    copy(ether.stateFolder, other, std::filesystem::copy_options::recursive);
    {
        // The block ends the life of the Database before its folder is renamed.
        sql::Database albums = *sql::Database::open(other / "albums.sqlite", {});
        for (const char* change : {"DROP INDEX holders", "DROP TABLE deed", "PRAGMA user_version = 0"})
            ASSERT_TRUE(albums.run(change)) << change;
    }
    world.advance(1min);
    // These photos come after the copy was taken, so the devices know more than the state that is
    // put back.
    for (int photos = 0; photos < 3; ++photos) ASSERT_TRUE(bob.find(ann.addPhoto(album)));

    restartEtherdWithOther(other);
    world.advance(1min);
    const std::string next = ann.addPhoto(album);
    EXPECT_EQ(ann.refusalOf(next), "");
    EXPECT_TRUE(bob.find(next));
}

}  // namespace
