/*
 * Runs ReceivedItems against real temporary folders, with the extractor replaced by trees that the
 * tests write themselves. The fixture goes through the usual order of placeholders, arrival and
 * move, and the tests then compare what lies in the destination. They cover placeholders of the
 * wrong kind, names that are taken, and moves that fail or have to become copies.
 */
#include "Daemon/flicket/archive/ReceivedItems.h"

#include <gtest/gtest.h>

#include "platform/archive/TestArchives.h"
#include "platform/testing/TestWorld.h"
#include "vuvidir/OperationKeys.h"

using namespace testArchives;

namespace {

struct Received : testing::Test {
    ReceivedItems::Placeholders placeholders = ReceivedItems::Placeholders::asAnnounced;

    // Announces "x", lets `meanwhile` change the folder, and moves what arrived in `from` into place.
    Result<std::vector<Path>> receive(bool announcedAsFolder, const Path& from, const Task& meanwhile = {}) {
        return device.run([&]() -> Result<std::vector<Path>> {
            // Lives only within this lambda, so its destructor has removed leftover placeholders
            // before a test looks at the folder.
            ReceivedItems items(destination.path());
            const Dictionary file{{kSFOperationFileNameKey, "x"},
                                  {kSFOperationFileQuelbPathKey, "./x"},
                                  {kSFOperationFileIsDirectoryKey, announcedAsFolder}};
            TRY(items.createPlaceholderFiles({file}, placeholders, [] { return Error{}; }));
            // The moment between announcement and arrival, in which somebody else may change the
            // folder.
            if (meanwhile) meanwhile();
            // Reported even if `from` holds no "x", which is how a test gets a move to fail.
            items.entryArrived("./x", "./x",
                               is_directory(from / "x") ? ArchiveEntry::Type::folder : ArchiveEntry::Type::file);
            return items.moveFilesToDestination(from);
        });
    }

    const TemporaryFolder destination, extracted;
    TestWorld world;
    TestDevice& device = world.addDevice();
};

TEST_F(Received, AnItemReplacesItsPlaceholderOfEitherKind) {
    for (const auto kind : {ReceivedItems::Placeholders::asAnnounced, ReceivedItems::Placeholders::allFiles}) {
        placeholders = kind;
        // Each item meets a placeholder of its own kind and one of the other, which has to be
        // removed before the rename.
        for (const Tree& item : {Tree{{"x", "file"}}, Tree{{"x", "/"}, {"x/y", "inside"}}}) {
            for (const bool announcedAsFolder : {false, true}) {
                writeTree(extracted.path(), item);
                EXPECT_EQ(*receive(announcedAsFolder, extracted.path()), std::vector{destination.path() / "x"});
                EXPECT_EQ(readTree(destination.path()), item);
                EXPECT_FALSE(isFileIncomplete(destination.path() / "x"));
                // Frees the name, or the next round would end up with "x 2".
                remove_all(destination.path() / "x");
            }
        }
    }
}

TEST_F(Received, APlaceholderFolderThatSomebodyFilledIsLeftAlone) {
    const Path placeholder = destination.path() / "x";
    writeTree(extracted.path(), {{"x/y", "new"}});
    const auto targets = receive(true, extracted.path(), [&] {
        // Whatever rights the placeholder was made with, its owner can now write into it.
        permissions(placeholder, std::filesystem::perms::owner_all);
        writeTree(placeholder, {{"mine", "old"}});
    });
    // The rename onto the filled folder fails, so the item gives up that name and claims the next.
    EXPECT_EQ(*targets, std::vector{destination.path() / "x 2"});
    EXPECT_EQ(readTree(placeholder), (Tree{{"mine", "old"}}));
}

TEST_F(Received, NamesThatAllCollideAreNotCountedThroughForEver) {
    Array files;
    // The first 200 items take "x" to "x 200" in 199 steps. After that "x 2", "x 3" and so on each
    // have to step over 199 names, so the 20,000 tries run out after "x 299" and the rest get
    // random names.
    for (const bool numbered : {false, true})
        for (int number = 2; number < 202; ++number) {
            const std::string name = numbered ? "x " + std::to_string(number) : "x";
            files.push_back(Dictionary{{kSFOperationFileNameKey, name}, {kSFOperationFileQuelbPathKey, "./x"}});
        }
    device.run([&] {
        ReceivedItems items(destination.path());
        EXPECT_TRUE(items.createPlaceholderFiles(files, placeholders, [] { return Error{}; }));
        // Even so, each item has got a placeholder of its own.
        EXPECT_EQ(readTree(destination.path()).size(), files.size());
        EXPECT_FALSE(exists(destination.path() / "x 300"));
    });
}

TEST_F(Received, AFailedMoveIsAnErrorAndLeavesNoPlaceholder) {
    // Neither the rename nor the copy after it finds a source, and the copy's error is the one
    // that comes back.
    EXPECT_EQ(receive(false, extracted.path()).error().code, posix::noSuchFile);
    EXPECT_EQ(readTree(destination.path()), Tree{});
}

TEST_F(Received, WhatCannotBeRenamedIsCopied) {
    char otherVolume[] = "/dev/shm/received-XXXXXX";
    if (!mkdtemp(otherVolume)) GTEST_SKIP() << "There is no second volume";
    // The link inside the folder must arrive as a link; only an announced item that is itself one
    // is refused.
    const Tree item{{"x", "/"}, {"x/link", "->y"}, {"x/y", "inside"}};
    writeTree(otherVolume, item);
    EXPECT_TRUE(receive(true, otherVolume));
    EXPECT_EQ(readTree(destination.path()), item);
    remove_all(Path(otherVolume));
}

}  // namespace
