/*
 * Follows the wallet app through launches, time in the background, kills, permission questions and
 * its built-in performance tests. The tests run against a simulated device whose clock they move
 * themselves, so limits can be checked to the second or the millisecond. Most act through the
 * screen, as a user would, and compare the text of the top page; some reach into the program to
 * build a screen stack, stall its main queue or damage its data. The fixture adds the two steps
 * that recur, a stay in the background and a batch of tickets.
 */
#include "platform/apps/Workspace.h"
#include "platform/passes/WalletPassLibrary.h"
#include "platform/plinthos/PlinthosServices.h"
#include "platform/ui/AlertController.h"
#include "platform/values/Files.h"
#include "tests/wallet/WalletWorld.h"
#include "wallet/ticketra/TKQAppDelegate.h"
#include "wallet/ticketra/TKQApplication.h"

namespace {

using testing::HasSubstr;
using testing::StartsWith;
using Event = ApplicationEvent::Kind;

struct Life : testing::Test, WalletWorld {
    // Returns nothing because a fatal assertion can leave only a void function; a failed press
    // ends this step but not the test that called it.
    void spendInBackground(Duration time) {
        ASSERT_TRUE(screen.pressHomeButton());
        world.advance(time);
        bringToFront();
    }

    // Leaves the app in the background, so callers bring it forward again. Numbers start at 1 on
    // each call, and a count of 0 just presses the home button.
    void addTickets(int count) {
        ASSERT_TRUE(screen.pressHomeButton());  // in front, the app would read all passes after each
        for (int number = 1; number <= count; ++number)
            addTicket(formatText(R"({"description": "Ticket %d"})", number));
    }
};

TEST_F(Life, AScreenInTheMiddleOfSomethingOutlastsTwoMinutesInTheBackground) {
    struct Case {
        std::string url;
        Duration away;
        const char* page;
    };
    const std::string pass = "wallet://pass/" + addTicket(R"({"description": "Ferry"})");
    // Details and top-up give way to the pass after a single second. The terms stay, and setup
    // stays for 120 seconds but is gone at 121, so the limit itself still counts as short enough.
    const Case cases[] = {
        {pass + "/details", 1s, "Pass"},          {"wallet://payment-setup", 120s, "Setup"},
        {"wallet://payment-setup", 121s, "Pass"}, {"wallet://peer-terms", 1s, "Screen"},
        {"wallet://peer-top-up", 1s, "Pass"},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(each.url);
        open(each.url);
        spendInBackground(each.away);
        EXPECT_EQ(screen.topPage(), each.page);
    }
}

TEST_F(Life, TheFirstOrTheLastOfANavigationStackKeepsItEvenUnderAnAlert) {
    bringToFront();
    // The keeper is the place of the one screen, of three, that refuses automatic dismissal. At 0
    // or 2 the whole stack must stay, while in the middle, at 1, it does not help.
    for (const int keeper : {0, 1, 2}) {
        SCOPED_TRACE(keeper);
        // This is a plain pointer that is read after the app may have dismissed the stack, so what
        // keep holds has to outlast that.
        const auto navigation =
            ticketra
                .keep(ticketra.run([&] {
                    const auto made = std::make_shared<ui::NavigationController>();
                    for (int place = 0; place < 3; ++place) {
                        const auto plain =
                            std::make_shared<WalletPlainScreen>("BILL", std::vector<WalletPlainScreen::Argument>());
                        plain->disablesAutomaticDismissal = place == keeper;
                        made->pushViewController(plain, ui::Animated::no);
                    }
                    const auto cards =
                        static_cast<TKQApplication&>(Application::current()).delegate->cardsViewController();
                    cards->presentViewController(made, ui::Animated::no);
                    // The alert lies on top of the stack, so the app has to look beneath it to
                    // find the screen that refuses.
                    made->presentViewController(ui::makeAlert("Sure?", "", {{"OK"}}), ui::Animated::no);
                    return made;
                }))
                .get();
        spendInBackground(1s);
        EXPECT_EQ(navigation->isInWindow(), keeper != 1);
    }
}

TEST_F(Life, AfterAFetchTheStackComesWithTheReload) {
    EXPECT_EQ(send({Event::fetch}), "new data");
    EXPECT_EQ(top(), "") << "it was launched into the background";
    addTicket(R"({"description": "Ferry"})");
    // The test launches the app directly in order to stop the clock before the stack arrives:
    // nothing at 349 ms, all of it at 350 ms.
    phone.run([] {
        PLSLaunchApplicationWithIdentifier(WalletAppBundleIdentifier, LaunchInto::foreground, [](const Error&) {});
    });
    world.advance(349ms);
    EXPECT_FALSE(screen.shows("Wallet"));
    world.advance(1ms);
    EXPECT_EQ(top(), "Start: Wallet | Ferry | Pass");
    // A fetch while the app is in front must not take the page away.
    EXPECT_EQ(send({Event::fetch}), "new data");
    EXPECT_EQ(screen.topPage(), "Start");
}

TEST_F(Life, TheInitialStateCoversNeitherALinksPassNorARestoredOne) {
    EXPECT_EQ(send({Event::fetch}), "new data");
    addCard("Everyday", WalletPass::Kind::credit);  // a change, so that the stack comes later than the link
    open("wallet://credit");
    EXPECT_THAT(top(), StartsWith("Pass: Everyday"));
    ASSERT_TRUE(screen.pressHomeButton());
    // Killed after it went to the background, the app has to bring the pass back from what it
    // saved.
    ticketra.kill();
    bringToFront();
    EXPECT_THAT(top(), StartsWith("Pass: Everyday"));
}

TEST_F(Life, ABalanceIsReadWhenItsPassIsTapped) {
    const std::string card = addCard("Cash", WalletPass::Kind::peer, "20");
    bringToFront();
    // The payment is stored while the list is already in front, so $20 less $5 appears only if the
    // tap reads the balance anew.
    phone.run([&] {
        *WalletStore().addTransaction(
            {.identifier = "a", .passUniqueID = card, .amount = "5", .currencyCode = "USD", .merchantName = "Bakery"});
    });
    tap("Cash");
    EXPECT_THAT(top(), HasSubstr("Balance | $15.00"));
}

TEST_F(Life, ADamagedDatabaseOfCardsKeepsNoTicketOut) {
    addCard("Cash", WalletPass::Kind::peer, "20");
    bringToFront();
    *replaceFile(phone.device.libraryFolder() / "Wallet/Payments.sqlite", asBytes(std::string(4096, 'x')));
    // The 4096 bytes written over the file are no database, and the ticket has to appear although
    // the cards cannot be read from it.
    addTicket(R"({"description": "Ferry"})");
    world.advance(1s);
    EXPECT_THAT(top(), HasSubstr("Ferry"));
}

TEST_F(Life, ALongStackShowsFiftyAtATime) {
    bringToFront();
    EXPECT_EQ(screen.topPage(), "Welcome");
    // With 51 tickets the second page holds exactly one, which checks both the cut after 50 and a
    // range that begins and ends at 51.
    addTickets(51);
    bringToFront();
    screen.savePage("long");
    EXPECT_THAT(top(), StartsWith("Start: Wallet | 1 to 50 of 51 | Ticket 1 | Pass | Ticket 2 |"));
    tap("Next");
    EXPECT_EQ(top(), "Start: Wallet | 51 to 51 of 51 | Ticket 51 | Pass");
    tap("Ticket 51");
    EXPECT_EQ(top(), "Pass: Ticket 51");
}

TEST(WithoutTheProgram, APassOpensByDoingNothing) {
    // Optional, so that no answer at all differs from the answer Error(), which means success.
    std::optional<Error> answer;
    TestWorld world;
    TestScreen screen(world.addDevice());
    screen.device.run([&] {
        Workspace::current()->openURL("carrelet://pass/a", Workspace::Sensitive::no,
                                      [&](Error error) { answer = error; });
    });
    world.settle();
    EXPECT_EQ(answer, Error());
    EXPECT_FALSE(screen.home.running());
}

TEST(Location, IsAskedForByStatusDeviceAndCard) {
    struct Case {
        const char *status, *deviceClass;
        bool activated;
        std::string button;
        const char* afterRefusal;
    };
    // A case without a button expects no question. Someone who already allowed use is asked for
    // more only on a phone with an activated card, and a refusal then leaves "when-in-use" in
    // place instead of turning it into "denied".
    const Case cases[] = {
        {"not-determined", "phone", false, "Allow While in Use", "denied"},
        {"not-determined", "tablet", true, "Always Allow", "denied"},
        {"when-in-use", "phone", true, "Always Allow", "when-in-use"},
        {"when-in-use", "phone", false},
        {"when-in-use", "tablet", true},
        {"denied", "phone", true},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(formatText("%s %s %d", each.status, each.deviceClass, each.activated));
        WalletWorld w;
        w.phone.setFact(facts::locationAuthorization, each.status);
        w.phone.setFact(facts::deviceClass, each.deviceClass);
        // The flag changes just the second card's state, 2 or 3, so the app has to look past the
        // first card to find it.
        w.phone.setFact(facts::paymentAccounts,
                        Array{Dictionary{{"feature", 2},
                                         {"cards", Array{Dictionary{{"state", 1}},
                                                         Dictionary{{"state", each.activated ? 2 : 3}}}}}});
        w.bringToFront();
        if (each.button.empty()) {
            EXPECT_EQ(w.screen.topPage(), "Welcome");
            continue;
        }
        EXPECT_THAT(w.screen.text(), HasSubstr(each.button));
        w.tap("Don’t Allow");
        EXPECT_EQ(Facts(w.phone.device).get(facts::locationAuthorization), each.afterRefusal);
        // The app is left and reopened without being killed, so this is still the same run.
        ASSERT_TRUE(w.screen.pressHomeButton());
        w.bringToFront();
        EXPECT_EQ(w.screen.topPage(), "Welcome") << "it asks once in a run";
    }
}

TEST(SideButton, IsTakenOnlyWithFaceRecognitionAndWithoutFailForward) {
    for (const auto& [face, failForward] : {std::pair(true, false), {false, false}, {true, true}}) {
        WalletWorld w;
        w.phone.setFact(facts::faceRecognition, face);
        w.phone.setFact(facts::failForward, failForward);
        w.addCard("Everyday", WalletPass::Kind::credit);
        w.open("wallet://pass/" + w.addCard("Tram", WalletPass::Kind::transit));
        ASSERT_TRUE(w.screen.perform([](auto& home, auto done) { home.pressSideButtonTwice(done); }));
        const bool taken = face && !failForward;
        EXPECT_THAT(w.top(), StartsWith(taken ? "Screen: Pay with this card | Card | Tram" : "Pass: Tram"));
        // The flag compares as a number: one suppression if the button is taken, none otherwise.
        // The in-use assertion below does not depend on it.
        EXPECT_EQ(w.phone.log->count("suppression is taken"), taken);
        EXPECT_EQ(w.phone.log->count("in-use assertion is taken"), 1);
        w.world.advance(1s);
        if (taken) w.screen.savePage("payment");

        ASSERT_TRUE(w.screen.pressHomeButton());
        // Leaving the app does not release the assertion at once: it is still held after 1900 ms
        // and gone 100 ms later.
        w.world.advance(1900ms);
        EXPECT_EQ(w.phone.log->count("in-use assertion is released"), 0);
        w.world.advance(100ms);
        EXPECT_EQ(w.phone.log->count("in-use assertion is released"), 1);
    }
}

TEST_F(Life, TheNineTestsFinishAndNoOtherNameRuns) {
    // Without the internal-build fact even a known test name is refused.
    EXPECT_THAT(send({Event::test, "deletePassFromLibrary"}), HasSubstr("internal-build"));
    phone.setFact(facts::internalBuild, true);
    for (const int count : {0, 60}) {
        addTickets(count);
        for (const char* name : {"ScrollCardList", "selectCard", "getPassesFromLibrary", "loadGroupsSynchronously",
                                 "deletePassFromLibrary", "presentEditPassesList", "scrollEditPassesList",
                                 "selectInEditPassesList", "deleteInEditPassesList"})
            EXPECT_EQ(send({Event::test, name}), "started, finished") << name << " with " << count;
    }
    // Of the 60 tickets, deletePassFromLibrary and deleteInEditPassesList removed one each; in the
    // round with none there was nothing to remove.
    EXPECT_EQ(phone.run([] { return WalletPassLibrary().load()->size(); }), 58u);
    // Leaves the list at its last part, 51 to 58, where the refused names below must also leave
    // it.
    send({Event::test, "scrollCardList"});
    for (const char* name : {"presentEditPassesWithCompletion", "gotoBaseTestState", ""}) {
        EXPECT_EQ(send({Event::test, name}), "failed: the app has no such test");
        EXPECT_THAT(top(), StartsWith("Start: Wallet | 51 to 58 of 58"));
    }
}

TEST_F(Life, APresentationThatHangsFailsItsTestAndMayEndLate) {
    phone.setFact(facts::internalBuild, true);
    bringToFront();
    const auto mainQueue = ticketra.program().mainQueue;
    phone.run([&] {
        // Both timers sit on a queue other than the app's main queue; on the suspended queue
        // itself the resume would not run.
        Queue::current()->after(4500ms, [=] { mainQueue->suspend(); });
        Queue::current()->after(10s, [=] { mainQueue->resume(); });
    });
    EXPECT_EQ(send({Event::test, "presentEditPassesList"}), "started, failed: Presentation timeout.");
    // By now the presentation may have ended late, and it must not leave its screen in front.
    EXPECT_EQ(screen.topPage(), "Welcome");
}

}  // namespace
