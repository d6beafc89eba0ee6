/*
 * Lets disks fill up or turn unreadable under sends and pairings, and checks that work waits, is
 * finished once the trouble ends, and is reported no more than once. A Trouble object affects one
 * folder for as long as it lives, so the scopes and the reset of its pointer mark when it ends.
 * The simulated clock has to be advanced after that before the results are read, as the retries
 * need time.
 */
#include <gtest/gtest.h>

#include "platform/pairing/PairingFile.h"
#include "platform/settings/AccountFacts.h"
#include "platform/testing/TestDisk.h"
#include "tests/neighbourhood/TestCorrespondent.h"
#include "tests/neighbourhood/TestNeighbourhood.h"

namespace {

using Kind = TestCorrespondent::Event::Kind;
using Texts = std::vector<std::string>;

TEST(FullDisk, ASendWaitsForRoomInOrderWhileItsProgramLivesOrCourierdHasIt) {
    TestNeighbourhood hood;
    TestDevice &phone = hood.addDevice("Phone", {.account = "ann@example.com"}),
               &desk = hood.addDevice("Desk", {.account = "ann@example.com"});
    TestCorrespondent sender(phone), receiver(desk);
    const std::string large(5000, '.');  // is written before it goes on
    const struct {
        Path folder;
        const char* refusal;
        bool ends;
    } cases[] = {{phone.folder, "not stored", false},
                 {hood.ether.stateFolder, "no space", false},
                 {hood.ether.stateFolder, "no space", true}};
    for (const auto& [folder, refusal, ends] : cases) {
        SCOPED_TRACE(folder.native() + (ends ? ", ends" : ""));
        // Held by pointer so that it can end in mid-pass, after the sender has perhaps been killed
        // and before the clock moves on.
        auto full = std::make_unique<testDisk::Trouble>(folder, testDisk::Trouble::full, 0, 1);  // one failure
        const auto send = [&](const std::string& text, const Dictionary& options = {}) {
            ASSERT_TRUE(sender.send(text, {sender.destinationOf(desk)}, options));
        };
        send("1" + large);
        // Fire and forget does not wait for room: its refusal is the single report taken below,
        // and "now" is missing from what the receiver gets in the end.
        send("now", {{QDNSendMessageOptionFireAndForgetKey, true}});
        send("2");
        EXPECT_EQ(sender.take(Kind::report), Texts{refusal});
        EXPECT_EQ(receiver.take(Kind::message), Texts());
        // By now courierd must have both waiting sends, since the program that made them is gone;
        // their reports go to its next life.
        if (ends) sender.program.kill();
        full.reset();
        hood.world.advance(20s);
        sender.program.start();
        EXPECT_EQ(receiver.take(Kind::message), (Texts{"1" + large, "2"}));
        EXPECT_EQ(sender.take(Kind::report), (Texts{"sent", "sent"}));
    }
}

TEST(FullDisk, ASendThatTimedOutMeanwhileIsReportedOnceAlsoIfCourierdDies) {
    TestNeighbourhood hood;
    TestDevice &phone = hood.addDevice("Phone", {.account = "ann@example.com"}),
               &desk = hood.addDevice("Desk", {.account = "ann@example.com"});
    TestCorrespondent sender(phone);
    // Keeps the send undelivered, so that its 60 s run out during the 2 minutes on the full disk.
    hood.cut(desk);
    ASSERT_TRUE(sender.send("text", {sender.destinationOf(desk)}, {{QDNSendMessageOptionTimeoutKey, 60.0}}));
    hood.world.advance(1s);
    {
        const testDisk::Trouble full(phone.folder);
        hood.world.advance(2min);
        EXPECT_EQ(sender.take(Kind::report), Texts{"timed out"});
        // Dies while the disk is still full, so its successor knows only what was written before,
        // and yet must not report the timeout again.
        hood.courierOf(phone).kill();
    }
    hood.world.advance(2min);
    EXPECT_EQ(sender.take(Kind::report), Texts());
}

struct PairedOnFullDisk : testing::Test, TestNeighbourhood {
    std::size_t pairingsOf(const TestDevice& device) { return pairing::readPairings(device.device).size(); }

    TestDevice &phone = addDevice("Phone", {.deviceClass = "phone"}),
               &watch = addDevice("Watch", {.deviceClass = "watch"});
};

TEST_F(PairedOnFullDisk, AWatchFollowsAnUnpairingOnceItHasRoom) {
    ASSERT_FALSE(pair(phone, watch));
    {
        const testDisk::Trouble full(watch.folder);
        EXPECT_FALSE(changePairing(phone, watch, &pairing::Control::remove));
        world.advance(1min);
        EXPECT_EQ(pairingsOf(watch), 1u);
    }
    world.advance(20s);
    EXPECT_EQ(pairingsOf(watch), 0u);
}

TEST_F(PairedOnFullDisk, AnAttemptThatFailedIsUndoneOnceThereIsRoom) {
    const auto answers = beginPairing(phone, watch);
    // Enough for the phone to write its entry. On the full disk that entry cannot be taken back,
    // so the count stays at 1 until there is room.
    world.advance(1s);
    {
        const testDisk::Trouble full(phone.folder);
        world.advance(1min);
        EXPECT_EQ(answers->size(), 2u);
        EXPECT_EQ(pairingsOf(phone), 1u);
    }
    world.advance(20s);
    EXPECT_EQ(pairingsOf(phone), 0u);
}

TEST_F(PairedOnFullDisk, ADeviceIsNotUnknownBecauseTheListCannotBeRead) {
    phone.setFact(facts::accountName, "ann@example.com");
    TestDevice& desk = addDevice("Desk", {.account = "ann@example.com"});
    ASSERT_FALSE(pair(phone, watch));
    TestCorrespondent sender(phone), receiver(desk);
    cut(desk);
    ASSERT_TRUE(sender.send("text", {sender.destinationOf(desk)}));
    world.advance(1s);
    // Set before the kill, which puts back the failure it finds; so clients that try again are
    // refused until it is cleared.
    ether.setFailure(posixError(posix::connectionRefused));
    ether.kill();
    {
        const testDisk::Trouble unreadable(phone.device.runFolder(), testDisk::Trouble::unreadable);
        courierOf(phone).restart();
        world.advance(1min);
    }
    ether.setFailure({});
    joinAll();
    world.advance(1min);
    EXPECT_EQ(sender.take(Kind::report), Texts{"sent"});
}

TEST_F(PairedOnFullDisk, PairingsThatCouldNotBeReadAtTheStartAreReadLater) {
    ASSERT_FALSE(pair(phone, watch));
    {
        const testDisk::Trouble unreadable(phone.device.libraryFolder() / "Pairing", testDisk::Trouble::unreadable);
        courierOf(phone).restart();
        world.advance(1min);
    }
    // courierd is not restarted after the trouble, so the running one has to read the list by
    // itself before the removal can reach the watch.
    world.advance(20s);
    EXPECT_FALSE(changePairing(phone, watch, &pairing::Control::remove));
    EXPECT_EQ(pairingsOf(watch), 0u);
}

}  // namespace
