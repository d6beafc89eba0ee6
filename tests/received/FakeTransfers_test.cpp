/*
 * Plays fake incoming transfers on a simulated phone by posting notices whose names end in a
 * number such as 1.8, then checks what the receiving daemon reports. The fixture prepares the
 * device, and post() sends one notice and moves the simulated clock. A test calls start() first,
 * posts, and reads the collected updates and removals. The tests cover the way from a number to
 * its end, the pace of the progress, and the conditions under which anything is played.
 */
#include <algorithm>

#include "Daemon/flicket-receive/TestReceiving.h"
#include "Daemon/flicket-receive/TestWorkspace.h"
#include "DemoApp/SDFlicketFakeTransfer.h"
#include "notewaved/Notewaved.h"
#include "platform/notices/DistributedCenter.h"
#include "platform/progress/Progress.h"
#include "platform/settings/DeviceFacts.h"

namespace {

struct FakeTransfers : TestReceiving {
    FakeTransfers() {
        // The internal build and the debug preference are both needed: the last test switches them
        // singly and nothing is played. They are set before a test calls start().
        phone.setFact(facts::internalBuild, true);
        phone.setPreference("EnableDebugMode", true);
        phone.install(builtManifest("com.velmar.notewaved"), notewavedMain);
        phone.publishInEachProgram<Workspace>(std::make_shared<NotingWorkspace>());
        sources.fakeTransfers = SDFlicketFakeTransfer::playInto;
    }

    // The updates are emptied after the notice is sent and before the clock moves, so a test sees
    // what the next five seconds bring and nothing from the transfer before.
    void post(const std::string& number) {
        phone.run([&] { DistributedCenter::current()->post("com.velmar.conveyd.fake.transfer." + number); });
        updates.clear();
        world.advance(5s);
    }
};

TEST_F(FakeTransfers, EachNameReachesItsHandlerAndItsEnd) {
    constexpr std::int64_t photos = 0x220, files = 0x1000020, links = 0x6000000, web = links | std::int64_t{1} << 39;
    // A link type is the common links bits plus one bit for its kind: link(27) is 0x6000000 |
    // 0x8000000 = 0xE000000. The one is 64 bits wide because the kinds go up to bit 39.
    const auto link = [](int bit) { return links | std::int64_t{1} << bit; };
    const struct {
        std::string number;
        std::int64_t types;  // these tell the handler
        std::string items;   // empty: no handler takes them
    } cases[] = {
        {"0.0", photos, "a photo"},
        {"0.1", photos, "3 photos"},
        {"0.2", photos, "a video"},
        {"0.3", photos, "2 photos and a video"},
        {"0.4", photos, "a photo"},
        {"1.0", files | 0x80, "a contact card"},
        {"1.1", files | 0x80, "a contact card"},
        {"1.2", files | 0x80, "a contact card"},
        {"1.3", files | 0x80, "3 contact cards"},
        {"1.4", 0x60, "a calendar event"},
        {"1.5", 0x60, "2 calendar events"},
        {"1.6", 0x2020, "the pass boarding_pass"},
        {"1.7", 0x2020, "2 passes"},
        {"1.8", 0x1020, "a voice recording"},
        {"1.9", 0x1020, "2 voice recordings"},
        {"1.10", files, "shopping_list.txt"},
        {"1.11", files, "2 files"},
        {"2.0", link(34), "a link to a book"},
        {"2.1", link(38), "a link to a podcast"},
        {"2.2", link(35), "a link to a course"},
        {"2.3", link(36), "a link to music"},
        {"2.4", link(36), "a link to a movie"},
        {"2.5", link(36), "a link to a TV show"},
        {"2.6", link(36), "a link to an audiobook"},
        {"3.0", link(31), "a link to a map"},
        {"4.0", web, "a link to example.org"},
        {"4.1", web, "3 web links"},
        {"4.2", web, "a link to example.org"},
        {"4.3", 0, ""},
        {"5.0", files | 0x4000, "one_page.pdf"},
        {"5.1", files | 0x4000, "2 PDF documents"},
        {"5.2", files, "Annual_Bulletin.odt"},
        {"5.3", files, "2 files"},
        {"5.4", 0x20, ""},
        {"5.5", files, "drawing.ssdw"},
        {"6.0", link(33), "the phone number +1 (800) 555-0100"},
        {"6.1", link(27), "a link for sharing locations"},
        {"6.2", 0x2000000, "a link that no app here opens"},
        {"6.3", 0x2000000, ""},
        {"6.4", link(37), "a link for Snapmere"},
        {"6.5", link(28), "a link to the Penmere document School Report"},
        {"6.6", link(29), "a link to a live presentation"},
        {"6.7", link(30), "a link to the shared document Minutes"},
        {"6.8", link(30), "a link to the shared presentation Outlook"},
        {"6.9", link(30), "a link to the shared spreadsheet Budget"},
        {"6.10", link(30), "3 links to shared documents"},
        {"7.0", files, "Plain text-"},
        {"7.1", files, "2 files"},
        {"7.2", 0, ""},
        {"7.3", files, "HTML text-"},
    };
    start();
    for (const auto& c : cases) {
        SCOPED_TRACE(c.number);
        post(c.number);
        ASSERT_FALSE(updates.empty());
        // Kept as an object of its own, since the answer below produces further updates while the
        // end is still compared with what was first asked.
        const SFFlicketTransfer asked = last();
        // A transfer counts as taken if at least one of its offered actions answers the sender.
        // The others can only be dismissed here, even when their items have a description.
        const bool isTaken = std::ranges::any_of(asked.possibleActions(), &SFFlicketAction::shouldUpdateUserResponse);
        EXPECT_EQ(asked.metaData.transferTypes, c.types);
        if (c.items.empty())
            EXPECT_EQ(asked.failureReason, SFFlicketTransferFailureReason::noHandler);
        else
            EXPECT_TRUE(asked.contentsDescription.starts_with("Ovrin\u00A0Tallowby wants to send you " + c.items))
                << asked.contentsDescription;
        isTaken ? accept() : dismiss();
        world.advance(20s);
        EXPECT_EQ(removals.back().identifier, asked.identifier);
        // There are three ends: accepted transfers complete, those without a handler stay failed,
        // and those that were described but merely dismissed are removed while still waiting for
        // an answer.
        EXPECT_EQ(removals.back().transferState, isTaken           ? State::completed
                                                 : c.items.empty() ? State::failed
                                                                   : State::waitingForAnswer);
        // An accepted transfer saves one address for each raw file it announced; a dismissed one
        // must save none.
        EXPECT_EQ(removals.back().savedURLs.size(), isTaken ? asked.metaData.rawFiles.size() : 0);
        for (const SFFlicketTransfer& update : updates)
            for (const char* mark : {"%", "_TEXT", "_TITLE"})
                EXPECT_EQ((update.contentsTitle + update.contentsDescription).find(mark), std::string::npos);
    }
    // The rows for group 2 end at 2.6, so this number lies just past them and must bring no update
    // at all.
    post("2.7");
    EXPECT_TRUE(updates.empty());
    // After all the transfers above, neither the downloads nor the temporary folder may hold
    // anything of theirs.
    EXPECT_FALSE(exists(downloads / "com.velmar.Flicket"));
    EXPECT_EQ(filesIn(phone.device.runFolder() / "tmp"), Texts{});
}

TEST_F(FakeTransfers, TheStepsComeHalfASecondApartUntilTheProgressIsCancelled) {
    start();
    post("1.8");
    const auto progress = daemon->run(Progress::allPublished).at(0);
    // Six steps of half a second make three seconds. After the first step 2.5 s remain and are
    // reported as 3, after the second 2, after the third 1.5 as 2, so the estimate is rounded up
    // to whole seconds.
    for (std::int64_t step = 0; const double secondsLeft : {3, 2, 2, 1, 1, 0}) {
        world.advance(500ms);
        EXPECT_EQ(progress->estimatedTimeRemaining(), secondsLeft);
        EXPECT_EQ(progress->completedUnitCount(), progress->totalUnitCount() / 6 * ++step);
    }
    // All units are done by now, yet the state changes only with the next half second.
    EXPECT_EQ(last().transferState, State::receiving);
    world.advance(500ms);
    EXPECT_EQ(last().transferState, State::received);
    EXPECT_EQ(last().bytesCopied, progress->totalUnitCount());
    world.advance(2s);
    EXPECT_FALSE(progress->subject());

    post("1.8");
    // Uncancelled, the transfer above was received 3.5 s after post() returned. Twenty seconds are
    // ample for that, so the state shows that the cancel stopped the steps for good.
    daemon->run(Progress::allPublished).at(0)->cancel();
    world.advance(20s);
    EXPECT_EQ(last().transferState, State::waitingForAnswer);
}

TEST_F(FakeTransfers, NothingIsPlayedWithoutBothSwitchesOrAfterAStop) {
    start();
    for (const auto& [internal, debug] : {std::pair{true, false}, {false, true}, {true, true}}) {
        // The manager is down while the switches change, so each round starts it under its own
        // pair. The pair with both on comes last and shows that playing works again after the
        // stops.
        daemon->run([&] { manager.lock()->stop(); });
        phone.setFact(facts::internalBuild, internal);
        phone.setPreference("EnableDebugMode", debug);
        daemon->run([&] { manager.lock()->start(); });
        post("3.0");
        EXPECT_EQ(updates.size(), internal && debug ? 1u : 0u);
    }
}

}  // namespace
