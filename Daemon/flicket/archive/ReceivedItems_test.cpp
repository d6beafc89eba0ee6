#include "Daemon/flicket/archive/ReceivedItems.h"

#include <gtest/gtest.h>

#include "platform/archive/TestArchives.h"
#include "platform/testing/TestWorld.h"
#include "vuvidir/OperationKeys.h"

using namespace testArchives;

namespace {

struct Received : testing::Test {
    // Announces "x", lets `meanwhile` change the folder, and moves what arrived in `from` into place.
    Result<std::vector<Path>> receive(bool announcedAsFolder, const Path& from, const Task& meanwhile = {}) {
        return device.run([&]() -> Result<std::vector<Path>> {
            ReceivedItems items(destination.path());
            const Dictionary file{{kSFOperationFileNameKey, "x"},
                                  {kSFOperationFileQuelbPathKey, "./x"},
                                  {kSFOperationFileIsDirectoryKey, announcedAsFolder}};
            TRY(items.createPlaceholderFiles({file}, ReceivedItems::Placeholders::asAnnounced, [] { return Error{}; }));
            EXPECT_EQ(is_directory(destination.path() / "x"), announcedAsFolder);
            if (meanwhile) meanwhile();
            items.entryArrived("./x", is_directory(from / "x") ? ArchiveEntry::Type::folder : ArchiveEntry::Type::file);
            return items.moveFilesToDestination(from);
        });
    }

    const TemporaryFolder destination, extracted;
    TestWorld world;
    TestDevice& device = world.addDevice();
};

TEST_F(Received, AnItemReplacesItsPlaceholderOfEitherKind) {
    for (const bool announcedAsFolder : {false, true}) {
        for (const Tree& item : {Tree{{"x", "file"}}, Tree{{"x", "/"}, {"x/y", "inside"}}}) {
            writeTree(extracted.path(), item);
            EXPECT_EQ(*receive(announcedAsFolder, extracted.path()), std::vector{destination.path() / "x"});
            EXPECT_EQ(readTree(destination.path()), item);
            EXPECT_FALSE(isFileIncomplete(destination.path() / "x"));
            remove_all(destination.path() / "x");
        }
    }
}

TEST_F(Received, APlaceholderFolderThatSomebodyFilledIsLeftAlone) {
    const Path placeholder = destination.path() / "x";
    for (const char* name : {"x", "x/y"}) {
        writeTree(extracted.path(), {{name, "new"}});
        const auto targets = receive(true, extracted.path(), [&] {
            permissions(placeholder, std::filesystem::perms::owner_all);
            writeTree(placeholder, {{"mine", "old"}});
        });
        EXPECT_EQ(*targets, std::vector{destination.path() / "x 2"});
        EXPECT_EQ(readTree(placeholder), (Tree{{"mine", "old"}}));
        for (const Path& item : {placeholder, targets->front()}) remove_all(item);
    }
}

TEST_F(Received, AFailedMoveIsAnErrorAndLeavesNoPlaceholder) {
    EXPECT_EQ(receive(false, extracted.path()).error().code, posix::noSuchFile);
    EXPECT_EQ(readTree(destination.path()), Tree{});
}

TEST_F(Received, WhatCannotBeRenamedIsCopied) {
    char otherVolume[] = "/dev/shm/received-XXXXXX";
    if (!mkdtemp(otherVolume)) GTEST_SKIP() << "There is no second volume";
    const Tree item{{"x", "/"}, {"x/link", "->y"}, {"x/y", "inside"}};
    writeTree(otherVolume, item);
    EXPECT_TRUE(receive(true, otherVolume));
    EXPECT_EQ(readTree(destination.path()), item);
    remove_all(Path(otherVolume));
}

}  // namespace
