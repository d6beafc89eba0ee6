/*
 * Runs senders and receivers on a simulated device, with real files in temporary folders. send()
 * and receive() each make a Side, which keeps the events of its zipper. Either the receiver gets
 * the sender's stream directly, or bodyOf() drains it into a string that receiveAll() plays back,
 * whole or cut. The work goes on while the world settles or advances, so results are looked at
 * after that. Many tests then compare the whole destination, to catch placeholders and partial
 * items left behind.
 */
#include "Daemon/flicket/archive/SDFlicketFileZipper.h"

#include <gtest/gtest.h>

#include <fstream>

#include "Daemon/flicket/archive/SpaceBudget.h"
#include "Daemon/flicket/support/FlicketErrors.h"
#include "Daemon/flicket/support/FlicketFiles.h"
#include "platform/archive/TestArchives.h"
#include "platform/pipeline/BoundPair.h"
#include "platform/queues/FreeSpace.h"
#include "platform/testing/TestWorld.h"
#include "platform/values/Archive.h"

using namespace testArchives;

namespace {

// A zipper with its owner.
struct Side : SDFlicketFileZipperDelegate {
    void fileZipper(SDFlicketFileZipper&, SFOperationEvent event, const Value& property) override {
        // Checked before the event is stored, so the last one itself passes and one that follows
        // it fails.
        EXPECT_FALSE(ended()) << "event " << event << " after the last";
        if (event == kSFOperationEventStarted) started = *property.as<Dictionary>();
        if (event == kSFOperationEventProgress) progress = *property.as<Dictionary>();
        if (event == kSFOperationEventFinished) urls = textsIn(property);
        if (event == kSFOperationEventErrorOccurred) error = *unarchive<Error>(property);
    }
    bool ended() const { return error || !urls.empty(); }

    std::shared_ptr<SDFlicketFileZipper> zipper;
    std::shared_ptr<BoundPair> stream;
    Dictionary started, progress;
    std::vector<std::string> urls;
    Error error;
};

// The name is what the item shall be called, the path says where it is in the archive. Without a
// path it lies at the top: "a" gives "./a".
Dictionary file(const std::string& name, const std::string& path = {}) {
    return {{kSFOperationFileNameKey, name}, {kSFOperationFileQuelbPathKey, path.empty() ? "./" + name : path}};
}

Dictionary folder(const std::string& name) {
    Dictionary entry = file(name);
    entry[kSFOperationFileIsDirectoryKey] = true;
    return entry;
}

struct Zipper : testing::Test {
    using Adjust = std::function<void(SDFlicketFileZipper&)>;

    // Everything happens in one run on the daemon, as the zipper must be used on the main queue.
    // The zipper holds its delegate weakly, so the daemon keeps the Side. The stream is taken
    // after start(), because zip() creates it there.
    Side& makeSide(const Adjust& start) {
        const auto side = daemon.keep(std::make_shared<Side>());
        daemon.run([&] {
            side->zipper = std::make_shared<SDFlicketFileZipper>();
            side->zipper->delegate = side;
            side->zipper->compressionType = compressionType;
            start(*side->zipper);
            side->stream = side->zipper->copyReadStream();
        });
        return *side;
    }

    Side& send(const std::vector<std::string>& names, const Adjust& adjust = {}) {
        return makeSide([&](SDFlicketFileZipper& zipper) {
            for (const std::string& name : names) zipper.sourceFiles.push_back(source.path() / name);
            if (adjust) adjust(zipper);
            zipper.zip();
        });
    }

    Side& receive(Array files, std::shared_ptr<BoundPair> stream, const Adjust& adjust = {}) {
        return makeSide([&](SDFlicketFileZipper& zipper) {
            zipper.setPlaceholderFiles(files, [this](const Array& named) { placeholders = named; });
            zipper.setDestination(destination);
            zipper.setReadStream(stream);
            // Comes after the defaults and before unzip(), so a test can replace any of them.
            if (adjust) adjust(zipper);
            zipper.unzip();
        });
    }

    // A body that stays open.
    Side& receiveStart(Array files, std::string_view start, const Adjust& adjust = {}) {
        Side& side = receive(std::move(files), std::make_shared<BoundPair>(world.engine), adjust);
        (void)side.stream->push(toBytes(start));
        // Lets the receiver handle the beginning. It then waits for more, as the stream is still
        // open.
        world.settle();
        return side;
    }

    Side& receiveAll(Array files, std::string_view body, const Adjust& adjust = {}) {
        Side& side = receiveStart(std::move(files), body, adjust);
        side.stream->closeWriter();
        world.advance(2s);
        return side;
    }

    std::string bodyOf(Side& sender) {
        std::string body;
        // Works for a stream that ends cleanly; an error has no block to dereference.
        for (Bytes block; !(block = *sender.stream->read()).empty();) body += asText(block);
        return body;
    }

    std::vector<std::string> urlsOf(const std::vector<std::string>& names) const {
        std::vector<std::string> urls;
        for (const std::string& name : names) urls.push_back(fileURLForPath(destination / name));
        return urls;
    }

    // A zipper takes its allowance when it is constructed, so this must come before send() or
    // receive().
    void setAllowance(std::int64_t bytes) {
        daemon.program().publish<UnacceptedAllowance>(std::make_shared<UnacceptedAllowance>(bytes));
    }

    void clearDestination() {
        remove_all(destination);
        *makeFolders(destination);
    }

    void SetUp() override { clearDestination(); }

    const TemporaryFolder source, downloads;
    // One level below the temporary folder, so that a test can also see what lands beside the
    // destination.
    const Path destination = downloads.path() / "Files";
    std::string compressionType;
    Array placeholders;
    TestWorld world{3};
    TestDevice& device = world.addDevice();
    TestProgram& daemon = device.client();
};

TEST_F(Zipper, CarriesItemsInEveryFormat) {
    // The starts are the marks of gzip, zip and cpio, and the top bit of a stored chunk. An empty
    // start matches any body.
    const struct {
        const char *type, *preference, *bodyStart;
    } cases[] = {{"", "", "\x1f\x8b"},
                 {"blockzip", "", ""},
                 {"zip", "EnableZip", "PK"},
                 {"", "DisableCompression", "070707"},
                 {"blockzip", "DisableCompression", "\x80"}};
    const Tree tree{{"d", "/"}, {"d/link", "->nowhere"}, {"d/random", randomText(400000)}, {"写真 1.jpg", "photo"}};
    writeTree(source.path(), tree);

    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.type) + " " + c.preference);
        compressionType = c.type;
        // Sets both keys each time, so that the preference of the case before does not stay on.
        for (const std::string_view key : {"EnableZip", "DisableCompression"})
            device.setPreference(key, key == c.preference);
        Side& sender = send({"d", "写真 1.jpg"});
        const std::string body = bodyOf(sender);
        // Announced in the other order than sent. The URLs below must follow the announcement.
        const Side& receiver = receiveAll({file("写真 1.jpg"), folder("d")}, body);

        EXPECT_TRUE(body.starts_with(c.bodyStart));
        // 400000 random bytes and the 5 of "photo"; the link and the folder add nothing.
        EXPECT_EQ(sender.started,
                  (Dictionary{{kSFOperationUseZip, compressionType == "zip"}, {kSFOperationTotalBytesKey, 400005}}));
        EXPECT_EQ(sender.urls.size(), 2u);
        EXPECT_EQ(receiver.urls, urlsOf({"写真 1.jpg", "d"})) << receiver.error.description();
        EXPECT_EQ(receiver.progress.get(kSFOperationBytesCopiedKey, 0), 400005);
        EXPECT_TRUE(readTree(destination) == tree);
        clearDestination();
    }
}

TEST_F(Zipper, TakenNamesAreCountedOnAndOnlyAnnouncedItemsArrive) {
    writeTree(destination, {{"Photo.jpg", "old"}});
    writeTree(source.path(), {{"a/Photo.jpg", "A"}, {"b/c/Photo.jpg", "B"}, {"b/extra", "?"}, {"evil.sh", "!"}});
    // The second b/c/Photo.jpg is a plain duplicate. b/extra is sent without being announced,
    // never.txt is announced without being sent, and nice.txt asks for evil.sh under another name.
    const Side& sender = send({"a/Photo.jpg", "b/c/Photo.jpg", "b/c/Photo.jpg", "b/extra", "evil.sh"});
    const Side& receiver = receive({file("Photo.jpg", "./a/Photo.jpg"), file("Photo.jpg", "./b/c/Photo.jpg"),
                                    file("never.txt"), file("nice.txt", "./evil.sh")},
                                   sender.stream);
    world.advance(2s);
    // One byte for each of the four different files. Counting the duplicate would give 5.
    EXPECT_EQ(sender.started.get(kSFOperationTotalBytesKey, 0), 4);
    EXPECT_EQ(receiver.urls, urlsOf({"Photo 2.jpg", "Photo 3.jpg"}));
    // The handler gets the new name, but the path still tells where the item is in the archive.
    EXPECT_EQ(placeholders.at(1), file("Photo 3.jpg", "./b/c/Photo.jpg"));
    EXPECT_EQ(readTree(destination), (Tree{{"Photo.jpg", "old"}, {"Photo 2.jpg", "A"}, {"Photo 3.jpg", "B"}}));
}

TEST_F(Zipper, AnItemInsideAnotherTravelsOnceAndInItsPlace) {
    const Tree tree{{"d", "/"}, {"d/inside", "x"}, {"d/other", "y"}};
    writeTree(source.path(), tree);
    const Side& sender = send({"d/inside", "d"});
    const Side& receiver = receive({file("inside", "./d/inside"), folder("d")}, sender.stream);
    world.advance(2s);
    // "x" and "y" make 2 bytes. Sending the inner file both alone and with its folder would make
    // 3.
    EXPECT_EQ(sender.started.get(kSFOperationTotalBytesKey, 0), 2);
    // Although it was announced by itself, the inner file has no URL and no second copy beside the
    // folder.
    EXPECT_EQ(receiver.urls, urlsOf({"d"}));
    EXPECT_EQ(readTree(destination), tree);
}

TEST_F(Zipper, NamesThatAreNotUtf8ArriveAsTheyWereAnnounced) {
    writeTree(source.path(), {{"caf\xe8", "A"}, {"caf\xe9/\xff", "B"}, {"plain", "C"}});
    const Side& sender = send({"caf\xe8", "caf\xe9", "plain"});
    // Both odd names turn into the same announced text, so the second gets a number. Below the
    // announced level the raw byte \xff is kept.
    receive({file("caf\uFFFD"), folder("caf\uFFFD"), file("plain")}, sender.stream);
    world.advance(2s);
    EXPECT_EQ(readTree(destination),
              (Tree{{"caf\uFFFD", "A"}, {"caf\uFFFD 2", "/"}, {"caf\uFFFD 2/\xff", "B"}, {"plain", "C"}}));
}

TEST_F(Zipper, HostileAnnouncementsAndBodiesLeaveNothing) {
    writeTree(downloads.path(), {{"x", "the user's"}});
    // The link leads to the folder that holds the user's x, so following it would reach a file
    // outside the destination.
    const std::string good = cpioEntry("a", "data"), link = cpioEntry("l", downloads.path(), S_IFLNK);
    // The first seven cases have no usable announcement or a bad one beside a good one, which then
    // does not arrive either. The next two ask for something that the archive lacks or that lies
    // behind a link. In the last two the announcement is fine and the archive itself tries to
    // leave the folder.
    const struct {
        Array files;
        std::string entries;
        posix::Code code;
    } cases[] = {
        {{}, good, posix::noSuchFile},
        {{file("a"), 5}, good, posix::noSuchFile},
        {{file("a"), file("../y", "./b")}, good, posix::noSuchFile},
        {{file("a"), file(".")}, good, posix::noSuchFile},
        {{file("a"), file(std::string("a\0b", 3), "./b")}, good, posix::noSuchFile},
        {{file("a"), file("x", "./../../../x")}, good, posix::noSuchFile},
        {{file("a"), file("x", downloads.path() / "x")}, good, posix::noSuchFile},
        {{file("b")}, good, posix::noSuchFile},
        {{file("x", "./l/x")}, link, posix::noSuchFile},
        {{file("a")}, good + cpioEntry("../../../x", "mine"), posix::invalidArgument},
        {{file("a")}, good + link + cpioEntry("l/y", "mine"), posix::linkLoop},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(Value(c.files).description());
        const Error& error = receiveAll(c.files, c.entries + cpioEnd()).error;
        // The cause may be wrapped in an error made for the user, so the inner one is compared if
        // there is one.
        EXPECT_EQ((error.underlying() ? error.underlying() : error).code, c.code);
        // The user's x is written once, before the loop, so it has to survive all cases.
        EXPECT_EQ(readTree(downloads.path()), (Tree{{"Files", "/"}, {"x", "the user's"}}));
    }
}

TEST_F(Zipper, OnlyALinkAmongTheItemsIsNotKept) {
    const std::string whole = cpioEntry("good", "data");
    // A file announced as a folder, or the reverse, is taken as it comes. A link fails the
    // transfer, and the good item is not kept either.
    const struct {
        Dictionary announced;
        std::string entry;
        std::string difference;  // nothing: it is taken
    } cases[] = {
        {file("x"), cpioEntry("x/y", "data"), ""},
        {folder("x"), cpioEntry("x", "data"), ""},
        {file("x"), cpioEntry("x", "/etc/passwd", S_IFLNK), "x is a symbolic link."},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.difference);
        const Side& receiver = receiveAll({file("good"), c.announced}, whole + c.entry + cpioEnd());
        EXPECT_EQ(saysWhyItFailed(receiver.error), !c.difference.empty());
        // An empty difference fits any text, so this line checks only the link's case.
        EXPECT_TRUE(receiver.error.text.ends_with(c.difference)) << receiver.error.text;
        EXPECT_EQ(readTree(destination).empty(), !c.difference.empty());
        clearDestination();
    }
}

// On a disk that takes the names "F" and "f" for one.
TEST_F(Zipper, AnItemIsFoundUnderTheNumberThatItsFolderGot) {
    // Two entries of one name clash on any disk, which stands for the pair that differs in case.
    // The folder has to take another name, and f/x must be looked for there and not below the file
    // f.
    const std::string body = cpioEntry("f", "a file") + cpioEntry("f", "", S_IFDIR) + cpioEntry("f/x", "inside");
    EXPECT_EQ(receiveAll({file("x", "./f/x")}, body + cpioEnd()).urls, urlsOf({"x"}));
    EXPECT_EQ(readTree(destination), (Tree{{"x", "inside"}}));
}

TEST_F(Zipper, WhatTheDiskRefusesFailsTheTransferAndIsNamed) {
    // 300 bytes are more than the 255 that common file systems allow for one name.
    const std::string name = "trip/" + std::string(300, 'n');
    const Side& receiver = receiveAll({folder("trip"), file("a")}, cpioEntry("a") + cpioEntry(name) + cpioEnd());
    EXPECT_EQ(receiver.error.text, "This could not be saved: " + name + " (File name too long).");
    EXPECT_TRUE(saysWhyItFailed(receiver.error));
    // Entry "a" came first and could be saved, but goes with the failed transfer.
    EXPECT_EQ(readTree(destination), Tree{});
}

TEST_F(Zipper, ACutBodyFailsAndKeepsNotEvenTheWholeItems) {
    writeTree(source.path(), {{"a", "first"}, {"b", randomText(300000)}});
    for (const char* type : {"gzip", "blockzip", "zip"}) {
        compressionType = type;
        device.setPreference("EnableZip", compressionType == "zip");
        const std::string body = bodyOf(send({"a", "b"}));
        // 0 is an empty body. The later cuts leave the first item complete in the body, and still
        // nothing may stay.
        for (int tenths = 0; tenths < 10; ++tenths) {
            const Side& receiver = receiveAll({file("a"), file("b")}, body.substr(0, body.size() * tenths / 10));
            EXPECT_EQ(receiver.error.code, posix::inputOutput) << type << " " << tenths;
            EXPECT_EQ(readTree(destination), Tree{});
        }
        // Here all bytes have arrived and only the end is an error. The receiver must wait for the
        // end before it keeps anything, and pass the cause on.
        const Side& receiver = receiveStart({file("a"), file("b")}, body);
        receiver.stream->closeWriter(posixError(posix::connectionReset));
        world.advance(2s);
        EXPECT_EQ(receiver.error.underlying().code, posix::connectionReset) << type;
    }
}

// Both sides share one stream. The receiver gives up at 100000 bytes of a 6 MiB file, and the
// sender must notice instead of waiting for room or for an answer.
TEST_F(Zipper, AFailedExtractionFailsTheSenderWhoIsStillWriting) {
    compressionType = "blockzip";
    setAllowance(100000);
    writeTree(source.path(), {{"a", randomText(6 << 20)}});
    const Side& sender = send({"a"});
    const Side& receiver = receive({file("a")}, sender.stream);
    world.advance(2s);
    EXPECT_TRUE(isNotEnoughSpace(receiver.error));
    EXPECT_TRUE(sender.error);
}

TEST_F(Zipper, BombsEndAtTheAllowanceWhateverWasAnnounced) {
    setAllowance(1 << 20);
    std::string emptyEntries;
    // No entry has data, so only a charge for the entries themselves can stop them. For 300 files
    // and their folder to pass 1048576 bytes, they must cost about 3500 each on average.
    for (int count = 0; count < 300; ++count) emptyEntries += cpioEntry("a/" + std::to_string(count));
    // A file of 2 MiB of zeros: twice the allowance, but tiny as gzip.
    const std::string bomb = outputOf("truncate -s 2M a; echo a | cpio -o -H odc --quiet | gzip", source.path());

    for (const auto& [item, body] : {std::pair(file("a"), bomb), std::pair(folder("a"), emptyEntries + cpioEnd())}) {
        // The announced total of 1 byte would fit, so what counts is what is really unpacked.
        EXPECT_TRUE(isNotEnoughSpace(receiveAll({item}, body, [](auto& zipper) { zipper.totalBytes = 1; }).error));
        EXPECT_EQ(readTree(destination), Tree{});
        // The same bodies are taken in full when the user has accepted, here even before unzip().
        EXPECT_EQ(receiveAll({item}, body, [](auto& zipper) { zipper.setUserAccepted(); }).urls, urlsOf({"a"}));
        clearDestination();
    }
}

TEST_F(Zipper, UnacceptedTransfersShareTheAllowanceUntilAcceptedOrDropped) {
    setAllowance(1 << 20);
    const std::string body = cpioEntry("a", std::string(700000, 'a')) + cpioEnd();
    Side& first = receiveAll({file("a")}, cpioEntry("a", std::string(400000, 'a')) + cpioEnd());
    EXPECT_FALSE(first.error);
    // 400000 and 700000 make 1100000, more than the 1048576 allowed, although the first transfer
    // has long finished.
    EXPECT_TRUE(isNotEnoughSpace(receiveAll({file("a")}, body).error));

    // Frees the first 400000. The third then fits only if the failed second one no longer holds
    // its share.
    daemon.run([&] { first.zipper->setUserAccepted(); });
    Side& third = receiveAll({file("a")}, body);
    EXPECT_FALSE(third.error);
    // Dropping the zipper without acceptance frees its 700000 as well; otherwise the last transfer
    // would bring the sum to 1400000.
    daemon.run([&] { third.zipper.reset(); });
    EXPECT_FALSE(receiveAll({file("a")}, body).error);
}

TEST_F(Zipper, AnArchiveGoesOnlyALittleAheadOfTheAnswerAndGoesOnWithTheSameFile) {
    compressionType = "blockzip";
    const Path path = source.path() / "a";
    const std::string changed = "a changed while it was sent.", cancelled = posixError(posix::cancelled).text;
    // Opening with std::ios::in keeps the content, so this changes the first three bytes and not
    // the size.
    const auto write = [&] { std::ofstream(path, std::ios::in) << "new"; };
    // What was already announced must stay true: changed or missing bytes fail the transfer.
    // Appended bytes lie beyond the announced size, and a replaced file is a new one under the old
    // name, while the sender still has the old one open. Both of these go through.
    const struct {
        const char* name;
        Task atOnce, meanwhile;
        bool accepts;
        std::string failure;
    } cases[] = {
        {"accepted", {}, {}, true, ""},
        {"stopped", {}, {}, false, cancelled},
        {"written to while its beginning leaves", write, {}, true, changed},
        {"written to before the yes", {}, write, true, changed},
        {"shortened", {}, [&] { resize_file(path, 1 << 20); }, true, changed},
        {"grown", {}, [&] { std::ofstream(path, std::ios::app) << "more"; }, true, ""},
        {"replaced", {}, [&] { remove(path), std::ofstream(path) << "new"; }, true, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        std::ofstream(path, std::ios::trunc).flush();
        // Twice the head start, so about half of the file has to wait for the answer.
        resize_file(path, 2 * kFlicketHeadStartBytes);
        Side& sender = send({"a"});
        world.settle();
        // The sender has filled the stream by now, but nobody has read from it.
        if (c.atOnce) c.atOnce();
        const Side& receiver = receive({file("a")}, sender.stream);
        world.advance(1min);
        const auto arrived = receiver.progress.get(kSFOperationBytesCopiedKey, std::int64_t{0});
        // A whole minute without an answer must not bring more than the head start.
        EXPECT_NEAR(arrived, kFlicketHeadStartBytes, 1 << 20);
        if (c.meanwhile) c.meanwhile();
        // Both must run on the main queue. Stopping replaces the answer in the one case that does
        // not accept.
        daemon.run([&] { c.accepts ? sender.zipper->setUserAccepted() : sender.zipper->stop(); });
        world.advance(2s);
        EXPECT_EQ(sender.error.text, c.failure);
        EXPECT_EQ(receiver.urls.empty(), !c.failure.empty());
    }
}

TEST_F(Zipper, TheReserveOfTheVolumeIsKeptAlsoAfterAcceptance) {
    // Without an allowance only the free space of the disk can refuse.
    SpaceBudget accepted(nullptr);
    EXPECT_TRUE(accepted.spend(destination, 1 << 20));
    // Would leave half of the reserve free, so it must fail although the disk has the room.
    EXPECT_EQ(accepted.spend(destination, space(destination).available - freeSpaceReserve / 2).error().code,
              posix::noSpace);
}

TEST_F(Zipper, WhenStopReturnsTheFolderIsAsItWas) {
    // The second entry breaks off, so the extraction is waiting for the stream when it is stopped.
    const std::string start = cpioEntry("a", "whole") + cpioEntry("b", "not all of it").substr(0, 85);
    Side& receiver = receiveStart({file("a"), file("b")}, start);
    // The first item is complete in the stream, yet its place still holds the empty placeholder:
    // items are put there only at the end.
    EXPECT_TRUE(is_empty(destination / "a"));
    daemon.run([&] {
        receiver.zipper->stop();
        // Looked at in the same run as stop(), so nothing that is cleaned up later could make it
        // pass.
        EXPECT_EQ(readTree(destination), Tree{});
    });
    // The stopped receiver has closed its end, so whoever sends learns of it.
    EXPECT_FALSE(receiver.stream->push(toBytes("more")));
    world.advance(2s);
    EXPECT_EQ(receiver.error.code, posix::cancelled);
}

TEST_F(Zipper, TheDaemonMayEndWhileBothRolesWait) {
    compressionType = "blockzip";
    writeTree(source.path(), {{"a", randomText(3 << 20)}});
    // A copy of the stream, to be asked after the daemon and what it keeps are gone.
    const auto stream = send({"a"}).stream;
    // A single byte of a chunk's header, so the receiver waits in the middle of it.
    receiveStart({file("a")}, "\x80");
    daemon.kill();
    // Ending the program must cancel the extraction and remove the placeholder, with no stop()
    // from an owner.
    EXPECT_EQ(readTree(destination), Tree{});
    EXPECT_FALSE(stream->push(toBytes("more")));
}

TEST_F(Zipper, AFileThatShrinksEndsTheBodyWithAnError) {
    for (const char* type : {"", "blockzip"}) {
        compressionType = type;
        writeTree(source.path(), {{"a", randomText(4 << 20)}});
        const Side& sender = send({"a"});
        world.settle();
        // The sender has announced 4 MiB and begun to read, so it can no longer deliver what it
        // promised.
        resize_file(source.path() / "a", 10);
        const Side& receiver = receive({file("a")}, sender.stream);
        world.advance(2s);
        EXPECT_EQ(sender.error.code, posix::inputOutput);
        // The sender's own error travels through the stream, so the receiver can tell it from a
        // broken connection.
        EXPECT_EQ(receiver.error.underlying(), sender.error);
    }
}

TEST_F(Zipper, SendsOnlyWhatTheAppMayRead) {
    writeTree(source.path(), {{"secret", "123"}, {"generated", "1"}, {"bundle/made", "1"}, {"bundle/secret", "2"}});
    const auto sandboxed = [&](SDFlicketFileZipper& zipper) {
        // The app may read no file data at all, so only what is listed as the daemon's own can be
        // sent.
        zipper.client = {.sandboxed = true, .deniedOperations = {"file-read-data"}};
        for (const char* name : {"generated", "bundle", "bundle/made"})
            zipper.skipReadableCheckFiles.insert(source.path() / name);
    };
    // Of the folder one file is listed and one is not, so it is sent in part and bundle/secret is
    // reported by its path.
    const Side &some = send({"secret", "generated"}, sandboxed), &part = send({"bundle"}, sandboxed);
    const Side &none = send({"secret"}, sandboxed), &empty = send({});
    world.advance(2s);
    EXPECT_EQ(part.zipper->leftOut().firstNames, std::vector<std::string>{"bundle/secret"});
    EXPECT_EQ(some.urls, std::vector{fileURLForPath(source.path() / "generated")});
    // Sources of which nothing may be read and an empty list are different errors. In the first
    // case the stream must fail too, and not look like an empty archive.
    EXPECT_EQ(none.error.code, posix::noSuchFile);
    EXPECT_EQ(empty.error.code, posix::invalidArgument);
    EXPECT_FALSE(none.stream->read());
}

TEST_F(Zipper, AFileThatGoesBeforeItsTurnIsLeftOutByName) {
    writeTree(source.path(), {{"a", randomText(400000)}, {"b", "gone"}, {"c", "last"}});
    Side& sender = send({"a", "b", "c"});
    // The sender is still busy with "a" at the head, so "b" was listed but not yet opened.
    world.settle();
    remove(source.path() / "b");
    Side& receiver = receiveAll({file("a"), file("b"), file("c")}, bodyOf(sender));
    EXPECT_EQ(receiver.urls, urlsOf({"a", "c"}));
    // The receiver had "b" announced, so it can name it as well, although the archive came to a
    // clean end.
    for (const Side* side : {&sender, &receiver})
        EXPECT_EQ(side->zipper->leftOut().firstNames, std::vector<std::string>{"b"});
}

TEST_F(Zipper, WhatLiesTooDeepForAReceiverIsLeftOut) {
    // Grows by 251 bytes a level: 12 levels give 3013, so a 13th follows and the path has 3264.
    std::string deepest = "d";
    while (deepest.size() < 3072) deepest += "/" + std::string(250, 'd');
    writeTree(source.path(), {{deepest, "x"}, {"d/file", "y"}});
    const Side& sender = send({"d"});
    const Side& receiver = receive({folder("d")}, sender.stream);
    world.advance(2s);
    EXPECT_EQ(receiver.urls, urlsOf({"d"})) << receiver.error.description();
    // Only the deep part is dropped. Its neighbour in the same folder arrives, and the transfer
    // finishes.
    EXPECT_EQ(readTree(destination).at("d/file"), "y");
    EXPECT_EQ(sender.zipper->leftOut().count, 1);
}

TEST_F(Zipper, AFileOfEightGibibytesNeedsZip) {
    writeTree(source.path(), {{"a", randomText(1 << 20)}});
    // 8589934591 is 2^33 - 1, the largest size that the 11 octal digits of an old cpio header can
    // hold. One byte more has to switch to zip, though no type was asked for.
    for (const std::int64_t size : {8589934591, 8589934592}) {
        // The file is enlarged without writing data, so it need not take 8 GiB on disk.
        resize_file(source.path() / "a", size);
        Side& sender = send({"a"});
        world.settle();
        EXPECT_EQ(sender.started.at(kSFOperationUseZip), size == 8589934592);
        EXPECT_FALSE(sender.error);
        // Stopped instead of read to the end: the choice of format is known from the Started
        // event.
        daemon.run([&] { sender.zipper->stop(); });
        world.settle();
        EXPECT_EQ(sender.error.code, posix::cancelled);
    }
}

}  // namespace
