/*
 * Runs ArchiveCopier both ways on real folders and compares what arrives. The usual path is to
 * write a tree into source, archive it into a string, hand that to extract in blocks and read the
 * target back. The fixture is also the copier's observer, so its callbacks leave sizes, places,
 * complaints and space for a test to look at. Odd input comes from entries put together by hand
 * and from tools such as cpio and zip. Whatever should lie in the target beforehand must be in
 * present before extract is called, which empties the target first.
 */
#include "platform/archive/ArchiveCopier.h"

#include <gtest/gtest.h>

#include "platform/archive/TestArchives.h"

using namespace testArchives;

namespace {

constexpr ArchiveFormat allFormats[] = {ArchiveFormat::cpio, ArchiveFormat::gzipCpio, ArchiveFormat::zip};

struct Copier : testing::Test, ArchiveObserver {
    void fileProgress(const std::string&, std::int64_t) override {
        if (onProgress) onProgress();
    }
    void fileFinished(const std::string& path, const std::string& place, ArchiveEntry::Type,
                      std::int64_t size) override {
        // Keyed by the path in the archive, such as "./d/random", even where the entry landed
        // under another name; places tells that name.
        sizes[path] = size;
        places[path] = place;
    }
    // The prefix tells an entry that was left out while the copy went on, as in "error ./null",
    // from a problem that ended it. Tests compare the whole list, so one report too many fails
    // them as well.
    void fileError(const std::string& path, const Error&) override { complaints.push_back("error " + path); }
    void fatalError(const Error&) override { complaints.push_back("fatal"); }
    void fatalFileError(const std::string& path, const Error&) override { complaints.push_back("fatal " + path); }
    Result<void> willUseSpace(std::int64_t bytes) override {
        // Neither this total nor places is reset by extract, so the sum can be compared only after
        // a single extraction.
        space += bytes;
        return {};
    }

    Result<void> archive(const Tree& tree, ArchiveFormat format) {
        std::vector<std::string> manifest{"."};
        // Only the names of the tree count here, as the contents are read from source; so a test
        // can name files that are not there.
        for (const auto& [name, content] : tree) manifest.push_back("./" + name);
        archived.clear();
        return copier.archive(source.path(), manifest, format, [&](ByteView data) {
            archived += asText(data);
            return Result<void>();
        });
    }

    Result<void> extract(std::string_view rest, ArchiveFormat format = ArchiveFormat::gzipCpio) {
        remove_all(target);
        *makeFolders(target);
        writeTree(target, present);
        complaints.clear();
        sizes.clear();
        inputTaken = 0;
        const auto input = [&]() -> Result<ByteView> {
            // The first 2000 bytes come in blocks of 7, which splits headers at odd places: 286
            // blocks make 2002 bytes, and from then on a block has up to 50000. At the end substr
            // gives an empty block, which is how an ArchiveInput says that it is over.
            const std::string_view block = rest.substr(0, inputTaken < 2000 ? 7 : 50000);
            rest.remove_prefix(block.size());
            inputTaken += block.size();
            return asBytes(block);
        };
        return copier.extract(input, format, target);
    }

    const TemporaryFolder source, outside;
    // Lies inside outside, so that a name that climbs out by ".." lands where a test can see it.
    const Path target = outside.path() / "target";
    ArchiveCopier copier{*this};
    std::function<void()> onProgress;
    std::string archived;
    Tree present;  // what lies in the target already
    std::map<std::string, std::int64_t> sizes;
    std::map<std::string, std::string> places;
    std::vector<std::string> complaints;
    std::int64_t space = 0, inputTaken = 0;
};

TEST_F(Copier, CarriesATreeThroughEveryFormat) {
    const Tree tree{{"d", "/"},
                    {"d/empty", ""},
                    {"d/link", "->../nowhere"},
                    {"d/random", randomText(300000)},
                    {"e\u0301", "NFD"},
                    {"run", "#!/bin"},
                    {"写真", "/"},
                    {"\xff", "no UTF-8"}};
    writeTree(source.path(), tree);
    chmod((source.path() / "run").c_str(), 04500);
    const auto longAgo = std::chrono::file_clock::from_sys(std::chrono::sys_seconds(std::chrono::seconds(1000000000)));
    // The times have to come after the tree is written, since making a file in d changes the time
    // of d.
    for (const char* name : {"d", "run"}) last_write_time(source.path() / name, longAgo);

    for (const ArchiveFormat format : allFormats) {
        SCOPED_TRACE(static_cast<int>(format));
        ASSERT_EQ(archive(tree, format).error(), Error{});
        ASSERT_EQ(extract(archived, format).error(), Error{});
        EXPECT_TRUE(readTree(target) == tree);
        EXPECT_EQ(sizes["./d/random"], 300000);
        // 04500 loses its set-user-ID bit on the way: FolderWriter masks with 0777, which leaves
        // 0500.
        EXPECT_EQ(status(target / "run").permissions(), std::filesystem::perms(0500));
        EXPECT_TRUE(last_write_time(target / "d") == longAgo && last_write_time(target / "run") == longAgo);
    }
}

TEST_F(Copier, AFileComesWholeThoughItsSizeIsToldWrongly) {
    for (const ArchiveFormat format : allFormats) {
        archived.clear();
        // Files in /proc give their size as 0 and yet have contents, so a copy that relied on the
        // size would arrive empty.
        ASSERT_TRUE(copier.archive("/proc",
                                   {".", "./cpuinfo", "./sys", "./sys/kernel", "./sys/kernel/ostype", "./version"},
                                   format, [&](ByteView data) {
                                       archived += asText(data);
                                       return Result<void>();
                                   }));
        ASSERT_TRUE(extract(archived, format));
        const Tree arrived = readTree(target);
        EXPECT_EQ(arrived.at("version"), asText(*readFile("/proc/version")));
        EXPECT_EQ(arrived.at("sys/kernel/ostype"), "Linux\n");
        EXPECT_GT(arrived.at("cpuinfo").size(), 100u);
    }
}

TEST_F(Copier, TimesThatNoArchiveHoldsBecomeTheNearest) {
    writeTree(source.path(), {{"a", ""}});
    const auto time = [](std::int64_t since1970) {
        return std::chrono::file_clock::from_sys(std::chrono::sys_seconds(std::chrono::seconds(since1970)));
    };
    // ArchiveWriter clamps times to what 32 bits without a sign can hold: -1000000000 becomes 0,
    // and 9000000000 becomes 4294967295.
    for (const auto& [modified, arrived] : {std::pair{-1000000000LL, 0LL}, {9000000000LL, 4294967295LL}}) {
        last_write_time(source.path() / "a", time(modified));
        for (const ArchiveFormat format : allFormats) {
            *archive({{"a", ""}}, format);
            ASSERT_TRUE(extract(archived, format));
            EXPECT_TRUE(last_write_time(target / "a") == time(arrived)) << modified << " " << static_cast<int>(format);
        }
    }
}

TEST_F(Copier, AgreesWithOtherTools) {
    const Tree tree{{"d", "/"}, {"d/写真", "photo"}, {"d/same", "photo"}};
    writeTree(source.path(), {{"d/写真", "photo"}});
    create_hard_link(source.path() / "d/写真", source.path() / "d/same");
    // The second command lists files only, so d has no entry of its own and must be made as a
    // parent. The third lists what is in a folder before the folder, which must then count as the
    // one already made, and it puts zeros after the compressed stream.
    for (const char* command : {"find . | cpio -o -H odc --quiet", "find . -type f | cpio -o -H odc --quiet | gzip",
                                "find . -depth | cpio -o --quiet | gzip; head -c 99 /dev/zero", "zip -qr - d"}) {
        SCOPED_TRACE(command);
        const auto format = *command == 'z' ? ArchiveFormat::zip : ArchiveFormat::gzipCpio;
        EXPECT_EQ(extract(outputOf(command, source.path()), format).error(), Error{});
        EXPECT_EQ(readTree(target), tree);
        EXPECT_TRUE(sizes.contains("./d"));
        EXPECT_EQ(hard_link_count(target / "d/same"), 1u);
    }
    // In newc only the last name of a linked file carries the body. The name before it comes
    // without data, so ArchiveReader refuses the archive at the second one, a hard link with a
    // size above 0.
    EXPECT_FALSE(extract(outputOf("find . | cpio -o -H newc --quiet", source.path())));

    *archive(tree, ArchiveFormat::gzipCpio);
    writeTree(outside.path(), {{"ours", archived}});
    remove_all(target / "d");
    // Without -d, cpio makes no missing parents, so this works only if the archive lists d before
    // what is in it.
    outputOf("gzip -dc ../ours | cpio -i --quiet", target);
    EXPECT_EQ(readTree(target), tree);
    EXPECT_EQ(hard_link_count(target / "d/same"), 1u);
}

TEST_F(Copier, ACutArchiveNeverPassesWithSomethingMissing) {
    const Tree tree{{"a", randomText(60)}, {"b", "/"}, {"b/c", "last"}};
    writeTree(source.path(), tree);
    for (const ArchiveFormat format : allFormats) {
        *archive(tree, format);
        // What follows the entries of a zip archive only lists them again.
        const std::size_t needed = format == ArchiveFormat::zip ? archived.find("PK\1\2") + 4 : archived.size();
        for (std::size_t size = 0; size < needed; ++size) {
            const Error error = extract(archived.substr(0, size), format).error();
            EXPECT_TRUE(error.is(posix::domain, posix::inputOutput) && !error.text.empty())
                << static_cast<int>(format) << " cut at " << size;
        }
    }
}

TEST_F(Copier, AWrongChecksumFailsTheCopy) {
    const Tree tree{{"a", randomText(5000)}};
    writeTree(source.path(), tree);
    // Plain cpio is not in this list, because its odc format has no checksum that could show a
    // changed bit.
    for (const ArchiveFormat format : {ArchiveFormat::gzipCpio, ArchiveFormat::zip}) {
        *archive(tree, format);
        archived[3000] ^= 1;
        EXPECT_EQ(extract(archived, format).error().code, posix::inputOutput);
        EXPECT_EQ(complaints, std::vector<std::string>{"fatal"});
    }
}

TEST_F(Copier, HostileNamesEndTheCopyAndNothingLandsOutside) {
    const std::string link = cpioEntry("link", outside.path(), S_IFLNK | 0777);
    std::string deep;
    while (deep.size() < 600) deep += "d/";
    // The first six are refused for the name alone. The other four have proper names, but lead
    // through a link to the outside that the same archive has just made, and must fail there.
    const std::pair<std::string, posix::Code> cases[] = {
        {cpioEntry("../x"), posix::invalidArgument},
        {cpioEntry("./a/../../x"), posix::invalidArgument},
        {cpioEntry(outside.path() / "x"), posix::invalidArgument},
        {cpioEntry(".//x"), posix::invalidArgument},
        {cpioEntry(""), posix::invalidArgument},
        {cpioEntry(deep + "x"), posix::invalidArgument},
        {link + cpioEntry("link/x"), posix::linkLoop},
        {link + cpioEntry("link/x/y"), posix::linkLoop},
        {link + cpioEntry("link/x", "", S_IFDIR), posix::linkLoop},
        {link + cpioEntry("link/x", "y", S_IFLNK), posix::linkLoop},
    };
    for (const auto& [entries, code] : cases) {
        EXPECT_EQ(extract(entries + cpioEnd()).error().code, code) << entries;
        // The target lies in outside, so it has to go before the rest can be compared with an
        // empty tree.
        remove_all(target);
        EXPECT_EQ(readTree(outside.path()), Tree{});
    }
}

// A disk that takes "Anna.jpg" and "anna.jpg" for one name has the second when it comes.
TEST_F(Copier, WhatHasATakenNameGetsANumberAndKeepsItsContents) {
    const Tree tree{{"anna.jpg", "new"}, {"trip", "/"}, {"trip/a", "new"}, {"trip/days", "/"}, {"trip/days/1", "new"}};
    writeTree(source.path(), tree);
    for (const ArchiveFormat format : allFormats) {
        ASSERT_TRUE(archive(tree, format));
        present = {{"anna.jpg", "old"}, {"trip", "/"}, {"trip/a", "old"}};
        ASSERT_TRUE(extract(archived, format));
        // The old files stay as they were. This copy did not make the folder trip, so the entry
        // becomes "trip 2", and all that the archive has below trip follows it there instead of
        // mixing with the old trip/a.
        Tree both = present;
        both.merge(Tree{{"anna 2.jpg", "new"}, {"trip 2", "/"}, {"trip 2/a", "new"}, {"trip 2/days", "/"}});
        both["trip 2/days/1"] = "new";
        EXPECT_EQ(readTree(target), both);
        EXPECT_EQ(places["./trip/days/1"], "./trip 2/days/1");
        present.clear();
    }
}

TEST_F(Copier, LeavesOutSpecialFilesAndReplacesNothing) {
    // The second l must not be written through the link that the first one made, which would
    // create x outside the target.
    ASSERT_TRUE(extract(cpioEntry("null", "", S_IFCHR | 0666) + cpioEntry("pipe", "", S_IFIFO | 0666) +
                        cpioEntry("l", "../x", S_IFLNK) + cpioEntry("l", "through") + cpioEntry("l", "", S_IFDIR) +
                        cpioEntry("locked", "", S_IFDIR) + cpioEntry("locked/a/b", "one", S_IFREG | 06000) +
                        cpioEntry("locked/a/b", "two") + cpioEnd()));
    EXPECT_EQ(readTree(target), (Tree{{"l", "->../x"},
                                      {"l 2", "through"},
                                      {"l 3", "/"},
                                      {"locked", "/"},
                                      {"locked/a", "/"},
                                      {"locked/a/b", "one"},
                                      {"locked/a/b 2", "two"}}));
    EXPECT_FALSE(exists(outside.path() / "x"));
    EXPECT_EQ(complaints, (std::vector<std::string>{"error ./null", "error ./pipe"}));
    EXPECT_EQ(status(target / "locked").permissions(), std::filesystem::perms::owner_all);
    // 06000 masked with 0777 leaves 0, to which FolderWriter adds reading for the owner: 0400.
    EXPECT_EQ(status(target / "locked/a/b").permissions(), std::filesystem::perms::owner_read);
    // Nine stands for the eight entries, with the refused null and pipe among them, and for
    // locked/a, which is made as a parent. Thirteen is the length of "through", "one" and "two"
    // together; the link's target is not counted.
    EXPECT_EQ(space, 9 * ArchiveCopier::spaceOfAnEntry + 13);
}

TEST_F(Copier, HoldsLittleOnTheArchivesWord) {
    // A newc header with a name length of hexadecimal 02000000, which is 32 MiB, and 8 MiB of that
    // name. The reader has to give up long before it has taken them all.
    const std::string longName = "070701" + std::string(88, '0') + "02000000" + "00000000" + std::string(8 << 20, 'n');
    EXPECT_EQ(extract(longName).error().code, posix::inputOutput);
    EXPECT_LT(inputTaken, 3 << 20);

    std::string manyLinks;
    // Each entry adds 128 + 3000 bytes to the reader's count of links, so the limit of 8388608 is
    // passed at the 2682nd. Pipes are left out, so they put no files on the disk.
    for (int count = 0; count < 3000; ++count) manyLinks += cpioEntry(std::string(3000, 'n'), "", S_IFIFO, 9999);
    EXPECT_EQ(extract(manyLinks + cpioEnd()).error().text, "The archive holds too many links");

    // A thousand equal bytes shrink well, so zip really uses bzip2 for them instead of storing
    // them as they are.
    writeTree(source.path(), {{"a", std::string(1000, 'a')}});
    EXPECT_FALSE(extract(outputOf("zip -q -Z bzip2 - a", source.path()), ArchiveFormat::zip));
    EXPECT_FALSE(extract(outputOf("echo a | cpio -o -H odc --quiet | gzip | gzip", source.path())));
    EXPECT_FALSE(extract(outputOf("tar c a", source.path())));
}

TEST_F(Copier, AFileThatShrinksEndsTheArchiveWithoutPaddingOrTrailer) {
    const Tree tree{{"a", std::string(400000, 'a')}};
    onProgress = [&] { resize_file(source.path() / "a", 200000); };
    for (const ArchiveFormat format : allFormats) {
        writeTree(source.path(), tree);
        EXPECT_EQ(archive(tree, format).error().code, posix::inputOutput);
        // An entry filled up with zeros to its promised length would bring plain cpio to more than
        // 400000 bytes. The 1000 above what is left of the file are room for headers.
        EXPECT_LT(archived.size(), 201000u);
        EXPECT_FALSE(extract(archived, format));
    }
}

TEST_F(Copier, SkipsSourcesThatAreGoneOrLieBehindALink) {
    writeTree(outside.path(), {{"secret", "s"}});
    writeTree(source.path(), {{"d", "->" + outside.path().native()}});
    // The archive as a whole succeeds: a file behind a link that leads out of source is left out
    // with an error, just like one that is gone.
    ASSERT_TRUE(archive({{"d/secret", ""}, {"gone", ""}}, ArchiveFormat::cpio));
    EXPECT_EQ(complaints, (std::vector<std::string>{"error ./d/secret", "error ./gone"}));
}

TEST_F(Copier, CancellingEndsTheCopyQuietly) {
    onProgress = [&] { copier.cancel(); };
    EXPECT_EQ(extract(cpioEntry("a", std::string(200000, 'a')) + cpioEnd()).error().code, posix::cancelled);
    // The caller learns of the end from the returned code alone: no error is reported, and the
    // file is not announced as finished.
    EXPECT_TRUE(complaints.empty() && sizes.empty());
}

}  // namespace
