#include "platform/filetypes/Types.h"
#include "platform/filetypes/FileNames.h"

#include <gtest/gtest.h>

namespace {

TEST(Types, ExtensionsNameTypes) {
    EXPECT_EQ(types::forExtension("JPG"), types::jpeg);
    EXPECT_EQ(types::forExtension("xyz123"), std::nullopt);
    EXPECT_EQ(types::forExtension(""), std::nullopt);
    EXPECT_EQ(types::forFileName("a.b/backup.tar.zip"), types::zip);
    EXPECT_EQ(types::forFileName(".txt"), types::data);
    EXPECT_EQ(types::preferredExtension(types::plainText), "txt");
    EXPECT_EQ(types::preferredExtension(types::image), std::nullopt);
    EXPECT_EQ(types::description("org.example.unknown"), std::nullopt);
}

TEST(Types, ConformanceFollowsEveryParent) {
    const struct {
        std::string_view type, ancestor;
        bool conforms;
    } cases[] = {
        {"IMAGE.HEIC", types::item, true},
        {"image.svg", types::image, true},
        {"image.svg", types::text, true},
        {types::image, types::jpeg, false},
        {types::stirpicBundle, types::folder, false},
        {"org.example.unknown", "org.example.unknown", true},
        {"org.example.unknown", types::data, false},
        {types::jpeg, "", false},
    };
    for (const auto& c : cases) EXPECT_EQ(types::conformsTo(c.type, c.ancestor), c.conforms) << c.type << c.ancestor;

    EXPECT_TRUE(SFIsContact(types::data, "VCF"));
    EXPECT_FALSE(SFIsContact(types::plainText, "txt"));
    EXPECT_TRUE(SFIsCoreType(types::pdf));
    EXPECT_FALSE(SFIsCoreType(types::pass));
    EXPECT_FALSE(SFIsCoreType("image.unknown"));
}

TEST(Types, WhatLiesOnDiskOutranksItsName) {
    const TemporaryFolder temporary;
    const Path& in = temporary.path();
    for (const char* name : {"a.txt", "file.stirpic"}) *replaceFile(in / name, {});
    for (const char* name : {"folder.txt", "b.stirpic"}) *makeFolders(in / name);
    std::filesystem::create_symlink("nowhere", in / "link.txt");

    EXPECT_EQ(*types::ofFile(in / "a.txt"), types::plainText);
    EXPECT_EQ(*types::ofFile(in / "file.stirpic"), types::data);
    EXPECT_EQ(*types::ofFile(in / "folder.txt"), types::folder);
    EXPECT_EQ(*types::ofFile(in / "b.stirpic/"), types::stirpicBundle);
    EXPECT_EQ(*types::ofFile(in / "link.txt"), types::symbolicLink);
    EXPECT_TRUE(types::ofFile(in / "missing.txt").error().is(posix::domain, posix::noSuchFile));
}

}  // namespace
