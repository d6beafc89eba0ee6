#include "Daemon/status/FileHelpers.h"

#include <gtest/gtest.h>

#include <thread>

#include "platform/kondu/Peer.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/testing/TestWorld.h"

namespace {

TEST(FilePaths, TheCommonParentIsNarrowedByWholeComponents) {
    const std::pair<std::vector<Path>, std::optional<Path>> cases[] = {
        {{}, {}},
        {{"/a/b/folder/"}, "/a/b"},
        {{"/a/b/c/1", "/a/b/2"}, "/a/b"},
        {{"/a/bc/1", "/a/b/2"}, "/a"},
        {{"/a/1", "/b/2"}, "/"},
    };
    for (const auto& [files, parent] : cases) EXPECT_EQ(copyCommonParent(files), parent);
}

TEST(FilePaths, AnArchivePathNeverLeadsUpwards) {
    EXPECT_EQ(createRelativePath("/a/b/c/", "/a/"), "./b/c");
    EXPECT_EQ(createRelativePath("/a/b", "/"), "./a/b");
    EXPECT_EQ(createRelativePath("/a/../x/b", "/a"), "./b");
}

TEST(FilePaths, OnlyALocalFileURLHasAPath) {
    EXPECT_EQ(createPosixPathFromURL("file:///a%20b/c/?q"), "/a b/c");
    for (const char* url : {"file://host/a", "http://host/a", "file:///a%00b", "file:///a%2", "relative"})
        EXPECT_EQ(createPosixPathFromURL(url), std::nullopt) << url;
    EXPECT_EQ(createPosixPathFromURL(std::string("/a") + '\0' + "b"), std::nullopt);
}

struct Files : testing::Test {
    const TemporaryFolder temporary;

    Path make(const Path& name) {
        const Path file = temporary.path() / name;
        *makeFolders(file.parent_path());
        *replaceFile(file, {});
        return file;
    }
};

TEST_F(Files, ACleanUpLeavesAFolderThatAnotherTransferStillUses) {
    const Path first = make("shared/first/file").parent_path(), second = make("shared/second");
    SDCleanupUniqueTemporaryFolder(first);
    EXPECT_FALSE(exists(first));
    EXPECT_TRUE(exists(second));
    SDCleanupUniqueTemporaryFolder(second);
    EXPECT_FALSE(exists(second.parent_path()));
}

TEST_F(Files, FailuresHaveTheirPosixCodesAndLinksAreNotFollowed) {
    const Path file = make("file"), kept = make("folder/kept"), link = temporary.path() / "link";
    EXPECT_EQ(moveObjectAtURL(file, kept.parent_path()).error().code, posix::notDirectory);
    create_directory_symlink(kept.parent_path(), link);
    EXPECT_FALSE(isDirectory(link / ""));
    EXPECT_TRUE(removeObjectAtURL(link / ""));
    EXPECT_TRUE(exists(kept));
    EXPECT_EQ(removeObjectAtURL(link).error().code, posix::noSuchFile);
}

TEST_F(Files, AllOfATreeGoesWhileSomebodyElseRemovesAPart) {
    const Path tree = temporary.path() / "tree", part = tree / "Files" / "part";
    for (int round = 0; round < 20; ++round) {
        for (int folder = 0; folder < 30; ++folder) *makeFolders(part / std::to_string(folder));
        {
            const std::jthread other([&] { (void)removeObjectAtURL(part); });
            (void)removeObjectAtURL(tree);
        }
        ASSERT_FALSE(exists(tree));
    }
}

TEST_F(Files, AClientCannotSendWhatItsSandboxWouldNotLetItRead) {
    const Path file = make("file");
    EXPECT_TRUE(isReadable(file, {}));
    EXPECT_FALSE(isReadable(file, {.sandboxed = true, .deniedOperations = {"file-read-data"}}));
    EXPECT_FALSE(isReadable(temporary.path() / "missing", {}));
}

TEST_F(Files, OnlyTheDevicesOwnDownloadsFolderIsMade) {
    TestWorld world;
    TestDevice& phone = world.addDevice();
    EXPECT_EQ(phone.run(copyDownloadsURL), phone.device.folder / "Downloads");

    const Path chosen = temporary.path() / "new" / "folder";
    phone.setFact(facts::downloadsFolder, chosen.native());
    EXPECT_EQ(phone.run(copyDownloadsURL), std::nullopt) << "its volume may be away";
    *makeFolders(chosen);
    EXPECT_EQ(phone.run(copyDownloadsURL), chosen);

    phone.setFact(facts::downloadsFolder, make("file").native());
    EXPECT_EQ(phone.run(copyDownloadsURL), std::nullopt);
}

}  // namespace
