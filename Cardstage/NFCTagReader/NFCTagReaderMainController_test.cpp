/*
 * Drives the tag reader card from both ends on a simulated phone: an app's sheet asks for the card
 * and reports tags, while the screen is read and tapped as a user would. TagReaderWorld holds both
 * ends and gathers the codes with which the sheet ended. Most checks fall at times chosen around
 * the 400 ms fade and the 2500 ms for which a read is shown, so a change to either moves them.
 */
#include "Cardstage/NFCTagReader/NFCTagReaderMainController.h"

#include <random>

#include "platform/plinthos/HomeFacts.h"
#include "platform/queues/Program.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/testing/Seeds.h"
#include "tests/cards/CardWorld.h"
#include "vuvidir/Errors.h"
#include "vuvidir/SFNFCTagReaderUIController.h"

namespace {

constexpr const char* readerCard = "NFCTagReaderMainController";

struct TagReaderWorld : CardWorld {
    explicit TagReaderWorld(std::uint64_t seed = 0)
        : CardWorld({{readerCard,
                      [this] {
                          const auto made = std::make_shared<NFCTagReaderMainController>();
                          card = made;
                          cardQueue = Program::current().mainQueue;
                          return made;
                      }}},
                    seed) {}
    // The sheet must go inside the app's program and before the members do: ends is destroyed
    // ahead of sheet, whose callback writes to it.
    ~TagReaderWorld() { letGo(); }

    void ask(const SFNFCTagReaderUIController::Options& options = {}) {
        phone.app.run([&] {
            // emplace destroys an earlier sheet first, so a repeated ask() replaces the client.
            sheet.emplace(Program::current().mainQueue, options, [this](Error error) { ends.push_back(error.code); });
        });
    }
    void scan() {
        phone.app.run([&] { sheet->tagScanned(); });
        world.advance(10ms);
    }
    void letGo() {
        phone.app.run([&] { sheet.reset(); });
    }
    std::string glyph() { return screen.element("imageView").properties.get("name", ""); }

    std::weak_ptr<NFCTagReaderMainController> card;
    std::shared_ptr<Queue> cardQueue;
    std::optional<SFNFCTagReaderUIController> sheet;
    std::vector<std::int64_t> ends;
};

struct TagReader : testing::Test, TagReaderWorld {};

TEST_F(TagReader, ShowsEachReadUntilDone) {
    ask({.purpose = "Check your ticket."});
    ASSERT_TRUE(waitFor("Check your ticket."));
    world.advance(1s);
    EXPECT_EQ(textOf("mainButton"), "Cancel");
    EXPECT_THAT(screen.text(), testing::HasSubstr("com.velmar.Cardstage.NFCTagReader"));

    for (int read = 0; read < 2; ++read) {
        EXPECT_EQ(glyph(), "TagWaiting");
        scan();
        // A read shows for about 2900 ms, 400 of fade and 2500 of timer. The check at 10 + 2800 ms
        // still finds it, and 200 ms later the glyph waits for the next tag.
        world.advance(2800ms);
        EXPECT_EQ(glyph(), "DoneCheck");
        screen.savePage("read");
        world.advance(200ms);
    }
    phone.app.run([&] { sheet->setPurpose("Two tickets."); });
    ASSERT_TRUE(waitFor("Two tickets."));

    scan();  // its animation ends after the card has
    *screen.tap("Done");
    world.advance(60s);
    EXPECT_THAT(ends, testing::ElementsAre(0));
    EXPECT_EQ(controllersAlive(), 0u);
}

// The first read alone sets the closing time. The page is still up at 10 + 1000 + 10 + 1400 = 2420
// ms and gone at 2920 ms; a second read that armed the timer anew would have kept it until about
// 3510 ms.
TEST_F(TagReader, OnceClosesAfterTheFirstReadWhateverFollows) {
    ask({.mode = kSFNFCTagReaderModeOnce});
    world.advance(1s);
    scan();
    screen.savePage("once");
    EXPECT_FALSE(screen.tap("mainButton"));
    world.advance(1s);
    scan();
    letGo();
    world.advance(1400ms);
    EXPECT_EQ(screen.topPage(), "Scan");
    world.advance(500ms);
    EXPECT_EQ(controllersAlive(), 0u);
}

// The tags come from 100 ms on and take at most 30 ms in all, while the glyph still waits. The
// reads must be kept and shown a little later, even though the client has left by then.
TEST_F(TagReader, GoesWithItsClientAfterReadsThatCameBeforeThePage) {
    for (const int reads : {0, 1, 3}) {
        SCOPED_TRACE(reads);
        ask();
        world.advance(100ms);
        for (int read = 0; read < reads; ++read) scan();
        EXPECT_EQ(glyph(), "TagWaiting");
        letGo();
        world.advance(400ms);
        if (reads > 0) {
            EXPECT_EQ(glyph(), "DoneCheck");
        }
        world.advance(1s);
        EXPECT_EQ(controllersAlive(), 0u);
    }
}

TEST_F(TagReader, TheClientHearsOfALockARefusalAndASheetThatNeverComes) {
    ask();
    scan();
    ASSERT_TRUE(waitFor("Done"));
    EXPECT_EQ(
        phone.ask([](SFClient& client, auto done) { client.setup().nfcTagReaderUIActivateWithEndpoint({}, {}, done); })
            .code,
        kSFStatusInUse);
    phone.device.setFact(facts::uiLocked, true);
    world.advance(1s);
    phone.device.setFact(facts::uiLocked, false);

    phone.device.setFact(facts::holdCards, true);
    ask();
    world.advance(31s);
    ask();
    world.advance(1s);
    // The codes stand in the order of the stages: 0 for the lock, timedOut when no card came
    // within 31 s, and kSFStatusInUse for the ask right after it.
    EXPECT_THAT(ends, testing::ElementsAre(0, posix::timedOut, kSFStatusInUse));
}

TEST_F(TagReader, ChangesBetweenScanningAndIdle) {
    raise(readerCard, {{"purpose", "Check your ticket."}});
    cardQueue->async([&] { card.lock()->showIdleUI(); });
    world.advance(1s);
    EXPECT_EQ(screen.topPage(), "Idle");
    EXPECT_EQ(glyph(), "Payment_Failure");
    EXPECT_EQ(textOf("mainButton"), "Resume");
    cardQueue->async([&] { card.lock()->showScanUI(); });
    world.advance(1s);
    EXPECT_EQ(glyph(), "TagWaiting");
}

TEST_F(TagReader, EveryWayOut) {
    expectEveryWayOut({.className = readerCard,
                       .userInfo = {{"purpose", "Check your ticket."}, {"mode", 20}},
                       .ignored = {WayOut::tapBeside, WayOut::swipe}});
}

// The seed decides the mode, and when tags come, the user acts and the client goes.
TEST(TagReaderInAnyOrder, TheCardEndsAndAClientThatStaysHearsItOnce) {
    const Seeds seeds(4);
    for (std::uint64_t seed = seeds.first; seed <= seeds.last; ++seed) {
        TagReaderWorld reader(seed);
        std::mt19937_64 random(seed);
        for (int round = 0; round < 10; ++round) {
            SCOPED_TRACE(formatText("seed %d, round %d", seed, round));
            const auto pause = [&] { reader.world.advance(random() % 300 * 1ms); };
            reader.ends.clear();
            reader.ask({.mode = random() % 2 ? kSFNFCTagReaderModeOnce : 0});
            for (auto reads = random() % 4; reads > 0; --reads) {
                reader.scan();
                pause();
            }
            // At least one of the two ends the card: when the client stays, the user must act.
            const bool clientGoes = random() % 2, userActs = !clientGoes || random() % 2;
            if (clientGoes) reader.letGo();
            pause();
            // The tap may find nothing to hit, so its result is dropped.
            if (userActs) std::ignore = random() % 2 ? reader.screen.tap("Close") : reader.screen.pressHomeButton();
            reader.world.advance(4s);

            // The vector holds one zero if the client stayed and is empty if it left, as its
            // callback went with the sheet.
            EXPECT_EQ(reader.ends, std::vector<std::int64_t>(clientGoes ? 0 : 1, 0));
            ASSERT_THAT(reader.leftovers(), testing::IsEmpty());
        }
    }
}

}  // namespace
