/*
 * Checks in real temporary folders that a replaced file is seen whole or not at all, that writers
 * which gave up or were killed leave nothing behind, and that several may write at once. Two tests
 * also use a name of NAME_MAX length, for which the passing name is too long, so that NewFile
 * takes its other way.
 */
#include "platform/values/Files.h"

#include <gtest/gtest.h>

#include <climits>
#include <thread>

#include "platform/values/NewFile.h"

namespace {

TEST(Files, ReplacingLeavesTheNewContentOrNothingNew) {
    const TemporaryFolder folder;
    const Path inner = folder.path() / "a/b";
    ASSERT_TRUE(makeFolders(inner / "taken"));
    ASSERT_TRUE(replaceFile(inner / "file", asBytes("old")));
    ASSERT_TRUE(replaceFile(inner / "file", asBytes("new")));
    EXPECT_EQ(*readFile(inner / "file"), toBytes("new"));
    EXPECT_EQ(status(inner / "file").permissions(), std::filesystem::perms(ownerOnlyFile));
    EXPECT_EQ(readFile(inner / "file", 2).error().code, posix::fileTooLarge);

    // A file cannot be renamed over a folder, and the count after it shows that the failed try
    // left only "file" and "taken".
    EXPECT_EQ(replaceFile(inner / "taken", asBytes("x")).error().code, posix::isDirectory);
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(inner), {}), 2);

    const Path longest = inner / std::string(NAME_MAX, 'n');
    ASSERT_TRUE(replaceFile(longest, asBytes("long")));
    EXPECT_EQ(*readFile(longest), toBytes("long"));
}

TEST(Files, ANewFileIsNotThereUntilItIsWhole) {
    const TemporaryFolder folder;
    const auto names = [&] { return std::distance(std::filesystem::directory_iterator(folder.path()), {}); };
    // The short one is written without a name at first, so the folder stays empty; for the longest
    // a file with a random ending lies there meanwhile.
    const std::pair<std::string, int> cases[] = {{"file", 0}, {std::string(NAME_MAX, 'n'), 1}};
    for (const auto& [name, namesMeanwhile] : cases) {
        const Path path = folder.path() / name;
        {
            const NewFile givenUp = *NewFile::create(path);
            ASSERT_TRUE(givenUp.write(asBytes("half")));
            EXPECT_EQ(names(), namesMeanwhile);
        }
        EXPECT_EQ(names(), 0);
        NewFile file = *NewFile::create(path);
        // The further descriptor is a duplicate and shares the file offset, so "ole" lands right
        // after "wh".
        ASSERT_TRUE(file.write(asBytes("wh")) && writeAll(file.descriptor()->get(), asBytes("ole")) &&
                    file.putInPlace());
        EXPECT_EQ(*readFile(path), toBytes("whole"));
        std::filesystem::remove(path);
    }
    EXPECT_EQ(NewFile::create(folder.path() / "").error().code, posix::isDirectory);
}

TEST(Files, WritersThatMeetAllSucceedAndTidyUpAfterAKilledOne) {
    const TemporaryFolder folder;
    const Path file = folder.path() / "file";
    // Plays the leftover of a killed writer. It holds zeros, which no writer below writes, so a
    // zero at the end would show that it won.
    ASSERT_TRUE(replaceFile(folder.path() / ".file.replacing", Bytes(1000, 0)));
    std::vector<std::jthread> writers;
    for (std::uint8_t writer = 1; writer <= 4; ++writer) {
        writers.emplace_back([&, writer] {
            for (int round = 0; round < 20; ++round) {
                EXPECT_TRUE(replaceFile(file, Bytes(1000, writer)));
                const Bytes read = *readFile(file);
                EXPECT_EQ(read, Bytes(1000, read.at(0)));
            }
        });
    }
    writers.clear();
    EXPECT_NE(readFile(file)->at(0), 0);
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 1);
}

}  // namespace
