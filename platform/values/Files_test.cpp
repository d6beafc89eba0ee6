#include "platform/values/Files.h"

#include <gtest/gtest.h>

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

    EXPECT_EQ(replaceFile(inner / "taken", asBytes("x")).error().code, posix::isDirectory);
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(inner), {}), 2);
}

}  // namespace
