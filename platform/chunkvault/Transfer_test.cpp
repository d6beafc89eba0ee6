/*
 * Runs uploads, downloads and removals between test devices and the neighbourhood's storage, and
 * checks what the storage gives out and how long it keeps it. The fixture's transfer() starts one
 * transfer on a device, lets a second of the world's time pass and returns its outcome; upload(),
 * fetch() and remove() are built on it. The tests about keeping then move the world on by hours or
 * days and see which receipts still give their file.
 */
#include "platform/chunkvault/Transfer.h"

#include <fcntl.h>
#include <gtest/gtest.h>

#include "platform/crypto/Digest.h"
#include "platform/queues/FreeSpace.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/RadioFacts.h"
#include "tests/neighbourhood/TestCorrespondent.h"
#include "tests/neighbourhood/TestNeighbourhood.h"

namespace {

using chunkvault::Receipt;
using chunkvault::Transfer;
using enum Transfer::Keep;

struct Storage : testing::Test, TestNeighbourhood {
    using Begin = std::function<std::unique_ptr<Transfer>(std::shared_ptr<Queue>, Transfer::Handlers)>;

    // The handlers refer to locals of this call, so the transfer is destroyed before they go. It
    // must have ended within the second: exactly one outcome is expected, and at(0) throws if none
    // came.
    Result<Receipt> transfer(TestDevice& device, const Begin& begin) {
        std::vector<Result<Receipt>> outcomes;
        const auto progress = [&](auto...) {
            // Emptied before it runs, so that it interferes once and not with later transfers.
            if (const Task interfere = std::exchange(atFirstPiece, nullptr)) interfere();
        };
        device.run([&] {
            running =
                begin(Program::current().mainQueue, {[&](auto outcome) { outcomes.push_back(outcome); }, progress});
        });
        world.advance(1s);
        device.run([&] { running.reset(); });
        EXPECT_EQ(outcomes.size(), 1u);
        return outcomes.at(0);
    }
    Result<Receipt> upload(const Bytes& content, Transfer::Keep keep = thirtyDaysAfterFirstFetch) {
        *replaceFile(ann.folder / "file", content);
        return transfer(ann, [&](auto queue, auto handlers) {
            return Transfer::upload(queue, *openFile(ann.folder / "file", O_RDONLY), keep, handlers);
        });
    }
    Result<Bytes> fetch(const Receipt& receipt) { return fetch(receipt, bob); }
    Result<Bytes> fetch(const Receipt& receipt, TestDevice& device) {
        TRY(transfer(device, [&](auto queue, auto handlers) {
            // Truncated, so that bytes of an earlier fetch cannot pass for those of this one.
            return Transfer::download(queue, receipt, *openFile(device.folder / "file", O_WRONLY | O_CREAT | O_TRUNC),
                                      handlers);
        }));
        return readFile(device.folder / "file");
    }
    Error remove(TestDevice& device, const Receipt& receipt) {
        return transfer(device, [&](auto queue, auto handlers) { return Transfer::remove(queue, receipt, handlers); })
            .error();
    }
    std::vector<Path> storedFiles() const {
        std::vector<Path> files;
        for (const Path& file : std::filesystem::recursive_directory_iterator(world.folder()))
            if (file.parent_path().filename() == "files") files.push_back(file);
        return files;
    }

    TestDevice &ann = addDevice("Ann"), &bob = addDevice("Bob");
    // large takes five pieces, the last of one byte, and so more than may be unanswered at a time.
    const Bytes large = Random(1).bytes((4 << 20) + 1), small{1, 2, 3};
    std::unique_ptr<Transfer> running;
    Task atFirstPiece;
};

TEST_F(Storage, GivesTheBytesOnlyForTheWholeReceiptAndChecksThem) {
    EXPECT_EQ(*fetch(*upload({})), Bytes());
    const Receipt receipt = *upload(large);
    EXPECT_EQ(receipt.owner, idOf(ann));
    EXPECT_EQ(receipt.signature, sha256(large));
    ether.kill();
    world.advance(1min);
    EXPECT_TRUE(*fetch(receipt) == large);

    // One field is wrong each time and the others are right.
    for (const Receipt& wrong : {Receipt{receipt.url + "0", receipt.owner, receipt.signature, receipt.size},
                                 Receipt{receipt.url, idOf(bob), receipt.signature, receipt.size},
                                 Receipt{receipt.url, receipt.owner, sha256(small), receipt.size}})
        EXPECT_EQ(fetch(wrong).error().code, posix::noSuchFile);
    // Zeros of the same length pass the size check, so only the signature can find them out.
    for (const Path& file : storedFiles()) *replaceFile(file, Bytes(large.size()));
    EXPECT_EQ(fetch(receipt).error().code, posix::badMessage);
}

TEST_F(Storage, AnUploadThatBreaksOffEndsOnceAndLeavesNothing) {
    atFirstPiece = [&] { running->cancel(); };
    EXPECT_EQ(upload(large).error().code, posix::cancelled);
    ann.setFact(facts::wifi, false);
    EXPECT_TRUE(chunkvault::isLackOfNetwork(upload(large).error()));
    EXPECT_EQ(storedFiles().size(), 0u);
}

TEST_F(Storage, AFileIsTakenWhileThereIsRoomForIt) {
    const auto disk = std::make_shared<DiskTrouble>();
    ether.inside([&](etherd::Neighbourhood&) { Program::current().publish<DiskTrouble>(disk); });
    // small has three bytes: room for six or for exactly three will do, room for two will not.
    for (const std::int64_t room : {6, 3}) {
        disk->space = room;
        EXPECT_TRUE(upload(small)) << room;
    }
    disk->space = 2;
    EXPECT_EQ(upload(small).error().code, posix::noSpace);
}

TEST_F(Storage, AFileGoesThirtyDaysAfterItsFirstFetchOrWhenItsOwnerRemovesIt) {
    const Receipt fetched = *upload(small), waiting = *upload(small), kept = *upload(small, untilRemoved);
    EXPECT_TRUE(fetch(fetched) && fetch(kept));
    // The second fetch, on day 29, does not prolong the thirty days: on day 31 that file is gone,
    // while the one not fetched until then and the one kept until its removal are still there.
    world.advance(24h * 29);
    EXPECT_TRUE(upload(small) && fetch(fetched));
    world.advance(24h * 2);
    EXPECT_TRUE(upload(small) && !fetch(fetched) && fetch(waiting) && fetch(kept));

    EXPECT_EQ(remove(bob, kept).code, posix::notPermitted);
    EXPECT_FALSE(remove(ann, kept));
    EXPECT_FALSE(fetch(kept));
    // Five were uploaded; one ran out and one was removed.
    EXPECT_EQ(storedFiles().size(), 3u);
}

TEST_F(Storage, AFileStaysWhileAMessageOfItsOwnerWaitsAndAYearAtMost) {
    const auto passDays = [this](int days) {
        for (; days > 0; days -= 5) {
            world.advance(5 * 24h);
            EXPECT_TRUE(upload(small));
        }
    };
    TestDevice &cemsPhone = addDevice("Cem", {.account = "cem@example.com"}),
               &annsDesk = addDevice("Desk", {.account = "ann@example.com"});
    ann.setFact(facts::accountName, "ann@example.com");
    TestCorrespondent sender(ann), cem(cemsPhone);
    const auto sendWithFile = [&] {
        const Receipt file = *upload(small);
        EXPECT_TRUE(sender.send("a photo", {"cem@example.com"}, {}, sender.openTopic));
        world.settle();
        EXPECT_TRUE(fetch(file));
        return file;
    };
    cemsPhone.stop();
    const Receipt photo = sendWithFile(), unfetched = *upload(small);
    // The desk has the same account as the uploader, and its fetch does not start the thirty days:
    // the file is still there on day 135.
    EXPECT_TRUE(fetch(unfetched, annsDesk));
    // The recipient's phone is off, so the message waits and the photo outlives its thirty days.
    // It is still there 25 days after the phone has taken the message, and gone after 35.
    passDays(100);
    cemsPhone.reboot();
    EXPECT_EQ(cem.take(TestCorrespondent::Event::Kind::message), std::vector<std::string>{"a photo"});
    passDays(25);
    EXPECT_TRUE(fetch(photo));
    passDays(10);
    EXPECT_TRUE(!fetch(photo) && fetch(unfetched, annsDesk));

    cemsPhone.stop();
    const Receipt second = sendWithFile();
    // Now unfetched is 370 days old and gone, though only the desk had fetched it, while second is
    // there at 235 days because its message waits. Another 135 days take second past the year too,
    // waiting message or not.
    passDays(235);
    EXPECT_TRUE(!fetch(unfetched) && fetch(second));
    passDays(135);
    EXPECT_FALSE(fetch(second));
}

TEST_F(Storage, NoFileGoesBecauseTheClockIsWrongForHours) {
    const Date right = world.engine.wallTime();
    const Receipt early = *upload(small);
    EXPECT_TRUE(fetch(early));
    // early has been fetched, so its thirty days are running, and a clock believed to be a year
    // ahead would end them. The files must outlast the wrong time, its correction and the day
    // after, in both directions.
    for (const int days : {365, -365}) {
        world.engine.setWallTime(right.plusSeconds(days * Date::secondsPerDay));
        const Receipt late = *upload(small);
        EXPECT_TRUE(fetch(late));
        ether.kill();
        world.advance(5h);
        EXPECT_TRUE(upload(small) && fetch(early) && fetch(late)) << days;
        world.engine.setWallTime(right);
        EXPECT_TRUE(upload(small) && fetch(early) && fetch(late)) << days;
        world.advance(25h);
        EXPECT_TRUE(upload(small) && fetch(early) && fetch(late)) << days;
    }
}

}  // namespace
