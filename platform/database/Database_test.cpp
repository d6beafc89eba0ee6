/*
 * Tests opening files at different stages of their steps, refusing newer and damaged ones, and
 * waiting for a lock. The tests work on real files in a temporary folder, and compare the bytes
 * where a file must stay as it is.
 */
#include "platform/database/Database.h"

#include <gtest/gtest.h>

#include <thread>

#include "platform/queues/Semaphore.h"
#include "platform/queues/ThreadEngine.h"

namespace sql {
namespace {

struct DatabaseFile : testing::Test {
    const TemporaryFolder folder;
    const Path file = folder.path() / "file";
};

constexpr Step steps[] = {
    {"CREATE TABLE one (a); INSERT INTO one VALUES (1)"},
    {"ALTER TABLE one ADD COLUMN b; CREATE TABLE two (a)", "SELECT 1 FROM sqlite_master WHERE name = 'two'"},
    {"INSERT INTO two SELECT a FROM one"},
};

TEST_F(DatabaseFile, AnOlderFileMakesTheStepsThatItLacksAndANewerOneIsLeftAlone) {
    const std::span all(steps);
    for (const std::size_t made : {0, 1, 2, 3})
        for (const bool isNumbered : {true, false}) {
            // Left out because the last step has no mark: without a number it would be made again
            // and put a second row into the table.
            if (made == all.size() && !isNumbered) continue;
            SCOPED_TRACE(std::to_string(made) + (isNumbered ? "" : " without a number"));
            const Path older = folder.path() / (std::to_string(made) + (isNumbered ? "n" : ""));
            if (made > 0) {
                Database before = *Database::open(older, all.first(made));
                // Number 0 with tables in place is how open() recognizes a file without a number.
                if (!isNumbered) {
                    ASSERT_TRUE(before.run("PRAGMA user_version = 0"));
                }
            }
            // The second opening has to find nothing left to do. One row in each table gives a
            // count of 1; a repeated last step would give 2.
            for (int twice = 0; twice < 2; ++twice) {
                Database now = *Database::open(older, all);
                std::int64_t rows = 0;
                ASSERT_TRUE(*now.findsRow("SELECT count(*) FROM one, two WHERE b IS NULL", {},
                                          [&](const Statement& row) { rows = row.integer(0); }));
                EXPECT_EQ(rows, 1);
            }
        }

    ASSERT_TRUE(Database::open(file, all));
    const Bytes newer = *readFile(file);
    EXPECT_TRUE(isDamage(Database::open(file, all.first(2)).error()));
    EXPECT_EQ(*readFile(file), newer);
}

TEST_F(DatabaseFile, ADamagedFileIsNamedAndLeftAsItIs) {
    const Bytes damaged(5000, '?');
    ASSERT_TRUE(replaceFile(file, damaged));
    const Error error = Database::open(file, steps).error();
    EXPECT_TRUE(isDamage(error));
    EXPECT_TRUE(error.text.starts_with(file.native() + ": ")) << error.text;
    EXPECT_EQ(*readFile(file), damaged);
}

TEST_F(DatabaseFile, AWriteWaitsForTheLockOffTheQueuesTooAndAfterTheLogWasTruncated) {
    ThreadEngine engine;
    Database ours = *Database::open(file, steps), theirs = *Database::open(file, steps);
    // Truncating takes the busy handler away for a moment, so the insert below also shows that it
    // was put back.
    ASSERT_TRUE(ours.truncateLog());

    const Semaphore hasLock(engine);
    std::thread other([&] {
        EXPECT_TRUE(theirs.transaction(Database::Access::write, [&]() -> Result<void> {
            hasLock.signal();
            // Holds the lock for about ten pauses of the busy handler, far below its limit of 20
            // s.
            Semaphore(engine).wait(20ms);
            return {};
        }));
    });
    // Without this the insert might run before the other thread has the lock, and would prove
    // nothing.
    hasLock.wait();
    EXPECT_EQ(ours.run("INSERT INTO two VALUES (2)").error(), Error());
    other.join();
}

}  // namespace
}  // namespace sql
