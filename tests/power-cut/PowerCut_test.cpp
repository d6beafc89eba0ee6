/*
 * Replaces fsync and fdatasync for the whole test program, and remembers what each regular file
 * held at its latest sync. copySynced() writes these contents out as a second folder, and the
 * tests put such a folder, or an outdated copy, in the place of etherd's state. They then check
 * that acknowledged photos survive and that devices can go on with a service that knows less than
 * they do.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include "etherd/Neighbourhood.h"
#include "platform/values/HiddenMutex.h"
#include "tests/photos/PhotoWorld.h"

// The program's own fsync and fdatasync, which SQLite calls too, remember what was synced.
namespace {

using FileID = std::pair<dev_t, ino_t>;

struct Synced {
    HiddenMutex mutex;
    std::map<FileID, Bytes> contents;
};

// Never destroyed, so a sync while the program exits still finds it.
Synced& synced() {
    static Synced& all = *new Synced;
    return all;
}

int sync(int descriptor, long systemCall) {
    struct stat status {};
    if (fstat(descriptor, &status) == 0 && S_ISREG(status.st_mode)) {
        // Opening the file anew through /proc reads it from the start, even if the descriptor is
        // write-only, and leaves its offset alone.
        Bytes content = readFile("/proc/self/fd/" + std::to_string(descriptor)).valueOr({});
        const std::lock_guard lock(synced().mutex);
        synced().contents[{status.st_dev, status.st_ino}] = std::move(content);
    }
    // A direct system call, since calling fsync here would lead back into this function.
    return static_cast<int>(syscall(systemCall, descriptor));
}

// What a power cut would leave of the folder now.
void copySynced(const Path& folder, const Path& copy) {
    // Held during the whole copy, and sync() takes it too, so the files are written with writeAll
    // and not with replaceFile, which syncs.
    const std::lock_guard lock(synced().mutex);
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
        struct stat status {};
        if (!entry.is_regular_file() || stat(entry.path().c_str(), &status) != 0) continue;
        const Path file = copy / relative(entry.path(), folder);
        *makeFolders(file.parent_path());
        *writeAll(openFile(file, O_WRONLY | O_CREAT)->get(), synced().contents[{status.st_dev, status.st_ino}]);
    }
}

}  // namespace

extern "C" int fsync(int descriptor) { return sync(descriptor, SYS_fsync); }
extern "C" int fdatasync(int descriptor) { return sync(descriptor, SYS_fdatasync); }

namespace {

using glimvar::Realm;

struct PowerCut : testing::Test, PhotoWorld {
    void restartEtherdWithOther(const Path& state) {
        // The old state must go first, as a folder cannot be renamed onto one that has content.
        ether.loseState();
        rename(state, ether.stateFolder);
    }

    const Path other = world.folder() / "other";
};

TEST_F(PowerCut, AReplacedFileIsThere) {
    const Path folder = world.folder() / "files";
    ASSERT_TRUE(makeFolders(folder) && replaceFile(folder / "a", asBytes("content")));
    copySynced(folder, other);
    EXPECT_EQ(*readFile(other / "a"), toBytes("content"));
}

TEST_F(PowerCut, AnAcknowledgedPhotoReachesDevicesThatComeLater) {
    const std::string album = shareAlbum();
    // Bob is cut off before the photo is added, so he can get it only from the restored state.
    cut(bob.device);
    const std::string photo = ann.addPhoto(album);
    ASSERT_EQ(ann.refusalOf(photo), "");
    copySynced(ether.stateFolder, other);
    restartEtherdWithOther(other);
    joinAll();
    world.advance(24h);
    ASSERT_TRUE(bob.find(photo));
    EXPECT_EQ(bob.published(Realm::albums), ann.published(Realm::albums)) << "its file too";
}

// An older copy, and one from before the files had versions.
TEST_F(PowerCut, ADeviceThatIsAheadOfItsServiceBeginsAgain) {
    const std::string album = shareAlbum();
    // Stopped first, so that the database does not change while it is copied.
    ether.kill();
    copy(ether.stateFolder, other, std::filesystem::copy_options::recursive);
    {
        sql::Database albums = *sql::Database::open(other / "albums.sqlite", {});
        ASSERT_TRUE(albums.run("DROP TABLE deed") && albums.run("PRAGMA user_version = 0"));
    }
    world.advance(1min);
    // These three photos are unknown to the copy, which puts both devices ahead of it.
    for (int photos = 0; photos < 3; ++photos) ASSERT_TRUE(bob.find(ann.addPhoto(album)));

    restartEtherdWithOther(other);
    world.advance(1min);
    const std::string next = ann.addPhoto(album);
    EXPECT_EQ(ann.refusalOf(next), "");
    EXPECT_TRUE(bob.find(next));
}

}  // namespace
