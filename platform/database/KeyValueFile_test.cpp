/*
 * Tests that a reader keeps its file when that is replaced, that damaged files do not open, and
 * that a writer killed part way leaves the old content. The fixture's records hold the key "a"
 * twice, so that the order of several values is tested too.
 */
#include "platform/database/KeyValueFile.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/wait.h>

#include <csignal>

namespace keyValueFile {
namespace {

using Texts = std::vector<std::string>;

Record record(std::string_view key, std::string_view value) { return {toBytes(key), toBytes(value)}; }

Texts valuesOf(Reader& reader, std::string_view key) {
    Texts values;
    *reader.walkValues(asBytes(key), [&](ByteView, ByteView value) {
        values.emplace_back(asText(value));
        return true;
    });
    return values;
}

struct KeyValueFile : testing::Test {
    const TemporaryFolder folder;
    const Path file = folder.path() / "file";
    const std::vector<Record> records{record("a", "1"), record("b", "2"), record("a", "3")};
};

TEST_F(KeyValueFile, AReaderKeepsItsFileWhileANewOneReplacesIt) {
    ASSERT_TRUE(write(file, records));
    Reader old = *Reader::open(file);
    ASSERT_TRUE(write(file, {}));

    EXPECT_EQ(valuesOf(old, "a"), (Texts{"1", "3"}));
    EXPECT_TRUE(*old.contains(asBytes("b")));
    EXPECT_FALSE(*old.contains(asBytes("c")));
    // The fallback is true, so that a failed lookup cannot pass for a missing key.
    EXPECT_EQ(Reader::open(file)->contains(asBytes("a")).valueOr(true), false);
    EXPECT_FALSE(Reader().contains(asBytes("a")));
}

TEST_F(KeyValueFile, AMissingOrDamagedFileDoesNotOpen) {
    EXPECT_TRUE(Reader::open(file).error().is(posix::domain, posix::noSuchFile));
    ASSERT_TRUE(write(file, records));
    const Bytes whole = *readFile(file);
    // The header takes 256 tables times 8 bytes.
    constexpr std::size_t firstRecord = 2048;

    // Cut to nothing, within the header, within the first record, and just before the last byte of
    // the tables.
    for (const std::size_t size : {std::size_t{0}, firstRecord - 1, firstRecord + 5, whole.size() - 1}) {
        ASSERT_TRUE(replaceFile(file, ByteView(whole).first(size)));
        EXPECT_FALSE(Reader::open(file)) << size;
    }
    Bytes overlongRecord = whole;
    // Second byte of the key's length, which is stored with the low byte first: 1 becomes 0xff01,
    // or 65281, far beyond the end. The tables still fit, so it takes the walk through the records
    // to notice.
    overlongRecord[firstRecord + 1] = 0xff;
    ASSERT_TRUE(replaceFile(file, overlongRecord));
    EXPECT_FALSE(Reader::open(file));
}

// The limit on the size of files stops the writer at the very byte; the last limit lets it finish.
TEST_F(KeyValueFile, AWriterThatIsKilledAnywhereLeavesNothingButTheOldContent) {
    constexpr rlim_t places = 30;
    const std::vector<Record> many(2000, record("a", "new"));
    ASSERT_TRUE(write(file, many));
    // Measured on a finished file, before the old content is put back, so that the limits spread
    // evenly from 0 to the full size.
    const rlim_t size = file_size(file);
    ASSERT_TRUE(write(file, records));

    for (rlim_t place = 0; place <= places; ++place) {
        const pid_t writer = fork();
        if (writer == 0) {
            const rlimit limit{size * place / places, RLIM_INFINITY};
            setrlimit(RLIMIT_FSIZE, &limit);
            // The signal for passing the limit is turned into SIGKILL, so the writer gets no
            // chance to tidy up.
            std::signal(SIGXFSZ, [](int) { std::raise(SIGKILL); });
            _exit(write(file, many) ? 0 : 1);
        }
        int status = 0;
        waitpid(writer, &status, 0);
        // The raw status of a killed process without a core dump is the signal's number, and that
        // of exit code 0 is 0.
        EXPECT_EQ(status, place < places ? SIGKILL : 0) << place;
        EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 1) << "nothing is left beside";
        Reader reader = *Reader::open(file);
        EXPECT_EQ(valuesOf(reader, "a"), place < places ? (Texts{"1", "3"}) : Texts(many.size(), "new")) << place;
    }
}

}  // namespace
}  // namespace keyValueFile
