/*
 * Tests the card kit from outside and inside: what its pages show, how a card follows the finger,
 * and how and why it ends. CardKit raises the finished specimen card through the screen and reads
 * the reason of its end from the log. OpenCards serves a card class of its own, so that a test can
 * call the card's methods within its program. Time is simulated and moves in exact steps, which
 * lets the tests check an animation one millisecond before its end and at its end. Some tests also
 * save pages as pictures.
 */
#include "Cardstage/kit/CSGBaseMainController.h"
#include "Cardstage/kit/CSGTopAnimator.h"
#include "Cardstage/kit/ResultPage.h"
#include "Cardstage/kit/StartPage.h"
#include "notewaved/Notewaved.h"
#include "platform/keystore/SoftServices.h"
#include "platform/log/LogControl.h"
#include "platform/notices/DistributedCenter.h"
#include "platform/plinthos/HomeFacts.h"
#include "platform/plinthos/HomeUserAlerts.h"
#include "platform/plinthos/PlinthosServices.h"
#include "platform/plinthos/SystemUIService.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/ui/Window.h"
#include "platform/usernotes/UserNotificationCenter.h"
#include "tests/screen/SpecimenWorld.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

constexpr const char* boxIdentifier = "11111111-2222-3333-4444-555555555555";

// A card whose insides a test may use.
struct OpenCard : CSGBaseMainController {
    using CSGBaseMainController::compactVariant;
    using CSGBaseMainController::CSGBaseMainController;
    using CSGBaseMainController::pageNamed;
    using CSGBaseMainController::releasePages;
    using CSGBaseMainController::show;
    using CSGBaseMainController::vcNav;

    // Changes to the result page directly, with a single row of status 0, without walking through
    // the pages before it.
    void showResult() {
        show(pageNamed<ResultPage>("Done",
                                   std::vector<ResultRow>{{.statuses = {0}, .image = ResultPage::successSign()}}));
    }

private:
    // An empty pagebook gives a card without any page, which must still be able to end.
    std::shared_ptr<ui::ViewController> firstPage() override {
        return flow.pagebook.empty() ? nullptr : newPage<StartPage>(ui::Pagebook::startPage);
    }
};

struct CardKit : testing::Test, SpecimenWorld {
    CardKit() { phone.install(builtManifest("com.velmar.notewaved"), notewavedMain); }

    void raise(Dictionary userInfo = {}) {
        // reason() counts lines in the log, so those of an earlier card have to go first.
        phone.log->clear();
        alert = screen.raise({specimenCards, "SpecimenCard"}, std::move(userInfo));
        screen.look();
        world.advance(350ms);
    }

    // Why the card has ended; -1 while it has not.
    int reason() {
        // Lets a second pass, which gives a card that is going time to finish. Tests also rely on
        // this call to move the clock.
        world.advance(1s);
        const std::string prefix = "Dismissing with reason ";
        // Holds in both directions: a card that has ended has logged exactly one reason, and one
        // that is still up has logged none.
        EXPECT_EQ(phone.log->count(prefix), alert->hasEnded());
        for (const LogEntry& entry : phone.log->entries())
            if (entry.text.starts_with(prefix)) return std::stoi(entry.text.substr(prefix.size()));
        return -1;
    }

    double ofPage(const char* property) {
        // Reads from the top page of the last layer, and gives -1 if the page lacks the property.
        return screen.look().layers.back().scene.top()->properties.get(property, -1.0);
    }

    void begin() {
        *screen.tap("Begin");
        world.advance(500ms);
    }

    // The right code leads on, four pages are confirmed as they come up, and the two seconds let
    // the working page finish by itself.
    void walkToResult() {
        begin();
        *screen.type("7315");
        for (int page = 0; page < 4; ++page) *screen.tap("Continue");
        world.advance(2s);
    }

    std::shared_ptr<TestAlert> alert;
};

TEST_F(CardKit, TheSpecimenShowsEveryKindOfElement) {
    raise();
    EXPECT_THAT(screen.text(), HasSubstr("It gets its network and account from this phone."));
    EXPECT_TRUE(screen.look().layers[0].info.statusBarHidden);
    *screen.tap("Begin");
    // The button does not answer again while the connection is being made.
    EXPECT_FALSE(screen.tap("Begin"));
    EXPECT_TRUE(screen.shows("Connecting…"));
    EXPECT_THAT(screen.look().layers[0].info.awakeReasons, ElementsAre("com.velmar.Cardstage.Specimen"));
    screen.savePage("connecting");

    world.advance(500ms);
    *screen.type("1234");
    // Four wrong digits turn the label red. The next digits start a new code, so 73 and then 15
    // make the right one, 7315.
    EXPECT_EQ(screen.element("infoLabel").properties.at("color"), "red");
    *screen.type("73");
    screen.savePage("wrong");
    *screen.type("15");

    EXPECT_EQ(screen.element("pickerView").properties.get("selected", -1), 2);
    *screen.tap("Office");
    *screen.tap("Continue");
    EXPECT_TRUE(phone.log->contains("Room 4"));

    *screen.type("Office TV");
    screen.savePage("typed");
    *screen.pressReturn();
    EXPECT_THAT(screen.text(), HasSubstr("80"));

    *screen.tap("Close");
    screen.savePage("over a card");
    *screen.tap("Cancel");
    world.advance(1s);
    *screen.tap("Continue");

    *screen.tap("aboutLink");
    EXPECT_EQ(screen.topPage(), "About");
    *screen.tap("Done");
    world.advance(1s);
    *screen.tap("Continue");
    EXPECT_EQ(screen.topPage(), "Working");
    world.advance(2s);

    EXPECT_EQ(screen.topPage(), "Done");
    // The card keeps the screen awake while there is work to do, as seen at the connecting step,
    // and must let go of it with the result.
    EXPECT_THAT(screen.look().layers[0].info.awakeReasons, ElementsAre());
    *screen.tap("Done");
    EXPECT_EQ(reason(), 5);
    EXPECT_THAT(alert->events, ElementsAre("activated", "deactivated", "invalidated"));
}

TEST_F(CardKit, EveryWayOutGivesItsReasonOnce) {
    // Posts the notice that a device is being set up. Only one that names this card's device and
    // says it needs no more setup ends the card.
    const auto setupBegins = [&](const char* device, bool needsSetup) {
        phone.run([&] {
            DistributedCenter::current()->post("com.velmar.sharing.DeviceSetup", {},
                                               Dictionary{{"deviceID", device}, {"needsSetup", needsSetup}});
        });
    };
    const auto swipe = [&](double points, double speed) { *screen.drag(points), *screen.drop(speed); };
    struct Case {
        const char* name;
        Task act;
        int reason;
    };
    // A card goes if it was dragged more than 210 points or let go faster than 500: 211 at rest
    // goes, 210 at 500 stays, and 10 at 501 goes. At 420 it is gone without being let go. Once
    // setup has begun here, neither the notice, a tap beside it nor a swipe ends it.
    const Case cases[] = {
        {"close, then home", [&] { *screen.tap("Close"), *screen.pressHomeButton(); }, 5},
        {"beside", [&] { *screen.tapBeside(); }, 1},
        {"home", [&] { *screen.pressHomeButton(); }, 4},
        {"beyond half", [&] { swipe(211, 0); }, 19},
        {"up to half", [&] { swipe(210, 500); }, -1},
        {"fast", [&] { swipe(10, 501); }, 19},
        {"exactly off the screen", [&] { *screen.drag(420); }, 19},
        {"lock", [&] { phone.setFact(facts::uiLocked, true), phone.setFact(facts::uiLocked, false); }, 21},
        {"set up elsewhere", [&] { setupBegins(boxIdentifier, false); }, 16},
        {"still needs setup", [&] { setupBegins(boxIdentifier, true); }, -1},
        {"another device", [&] { setupBegins("11111111-2222-3333-4444-000000000000", false); }, -1},
        {"begun here",
         [&] { *screen.tap("Begin"), setupBegins(boxIdentifier, false), *screen.tapBeside(), swipe(400, 900); }, -1},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        raise({{"deviceIdentifier", boxIdentifier}});
        c.act();
        EXPECT_EQ(reason(), c.reason);
        // A card that stayed is closed with the home button, so each case ends without a card on
        // the screen.
        if (c.reason < 0) *screen.pressHomeButton();
        // Asked a second time, a second later, to show that no other reason has followed the
        // first.
        EXPECT_EQ(reason(), c.reason < 0 ? 4 : c.reason);
        EXPECT_THAT(screen.look().layers, ElementsAre());
    }
}

TEST_F(CardKit, ASwipedCardIsNotAnimatedAgain) {
    raise();
    *screen.drag(300), *screen.drop();
    // The dimming is already at its final value when the finger lets go. The alert still lasts the
    // 350 ms the card needs to leave, and no second exit is added to that.
    EXPECT_EQ(ofPage("dimming.alpha"), 0);
    world.advance(349ms);
    EXPECT_FALSE(alert->hasEnded());
    world.advance(1ms);
    EXPECT_TRUE(alert->hasEnded());
}

TEST_F(CardKit, TheCardsPlaceIsASumOfRestKeyboardAndDrag) {
    raise();
    *screen.act(screen::onTopPage(screen.look(), screen::Action::Kind::measured, 480));
    *screen.drag(100);
    // Eight points at rest less the drag of 100 leave the margin at -92.
    EXPECT_EQ(ofPage("bottomMargin"), 8 - 100);
    EXPECT_DOUBLE_EQ(ofPage("dimming.alpha"), 0.8);
    *screen.drop();
    begin();

    // The code page brings the keyboard, and its 216 points are added to the resting eight: 224.
    EXPECT_EQ(ofPage("bottomMargin"), 8 + 216);
    *screen.drag(300);
    // With the keyboard up, a drag of 300 moves the card by 100 only, and the dimming stays full.
    // Even a fast release then brings it back instead of ending it.
    EXPECT_EQ(ofPage("bottomMargin"), 8 + 216 - 100);
    EXPECT_EQ(ofPage("dimming.alpha"), 1);
    *screen.drop(900);
    EXPECT_EQ(ofPage("bottomMargin"), 8 + 216);
    EXPECT_EQ(reason(), -1);
}

TEST_F(CardKit, WhatIsDraggedGoesBackWhenAnAlertTakesTheFinger) {
    TestProgram& daemon = screen.addRequester("com.velmar.conveyd");
    raise();
    *screen.drag(50);
    EXPECT_EQ(ofPage("bottomMargin"), 8 - 50);
    daemon.run([&] {
        *daemon.keep(std::make_shared<HomeUserAlerts>(HomeUserAlerts::StartsHomeProcess::yes))
             ->show({.header = "Turn on Bluetooth?"}, [](auto) {});
    });
    world.advance(1s);
    *screen.tap("OK");
    // The finger was never lifted from the card. The alert took it over, and the card has to
    // return to its place by itself.
    EXPECT_EQ(ofPage("bottomMargin"), 8);
    EXPECT_EQ(reason(), -1);
}

TEST_F(CardKit, APageChangeWaitsUntilADraggedCardIsBack) {
    raise();
    *screen.tap("Begin");
    *screen.drag(90);
    // Connecting takes 500 ms, and then the dragged card needs 350 ms to get back, so the page
    // changes at 850 ms and not before.
    world.advance(849ms);
    EXPECT_EQ(screen.topPage(), "Start");
    world.advance(1ms);
    EXPECT_EQ(screen.topPage(), "Code");

    *screen.drag(120);  // still the same finger
    // The cancelled drag stays cancelled: the same finger moving on no longer shifts the card from
    // 8 + 216.
    EXPECT_EQ(ofPage("bottomMargin"), 8 + 216);
    EXPECT_FALSE(phone.log->contains("_dragCancelHandler"));
}

TEST_F(CardKit, OnATabletItDissolvesAndCannotBeDragged) {
    phone.setFact(facts::deviceClass, "tablet");
    phone.setFact(facts::homeButtonType, 3);
    raise();
    EXPECT_EQ(ofPage("dissolves"), 1);
    *screen.drag(400), *screen.drop(900), *screen.pressHomeButton();
    // On a phone each of these three acts could end the card; here none does.
    EXPECT_EQ(reason(), -1);
}

TEST_F(CardKit, AResultOpensItsAddressAfterTheCardHasGone) {
    raise({{"status", 301000}});
    walkToResult();
    screen.savePage("no Wi-Fi");
    *screen.tap("Open Wi-Fi Settings");
    // The tap must not open the address while the card is still up. The second that passes in
    // reason() lets the card go, and only then do the settings appear.
    EXPECT_FALSE(screen.shows("settings:page=WIFI"));
    EXPECT_EQ(reason(), 12);
    EXPECT_TRUE(screen.shows("settings:page=WIFI"));
    screen.savePage("settings");
}

TEST_F(CardKit, OnlyAnInternalBuildOffersAProblemReport) {
    for (const bool isInternal : {false, true}) {
        phone.setFact(facts::internalBuild, isInternal);
        raise({{"status", -6722}});
        walkToResult();
        EXPECT_THAT(screen.text(), HasSubstr("(Error -6722)"));
        screen.savePage(isInternal ? "internal" : "failed");
        EXPECT_EQ(screen.element("internalErrorLabel").text().starts_with("Internal: "), isInternal);
        // The button can be tapped only in an internal build, so the tap itself fails in the other
        // round.
        EXPECT_EQ(static_cast<bool>(screen.tap("reportBugButton")), isInternal);
        world.advance(1s);
        *screen.tap("OK");
        EXPECT_EQ(reason(), 5);
    }
    // The internal round came last, so its report address is what the screen shows. Names are
    // percent-encoded in it: "Specimen & Co" becomes Specimen%20%26%20Co, which keeps the
    // ampersand from starting a new field.
    EXPECT_THAT(screen.text(),
                HasSubstr("bugloft://new?Classification=Major&ComponentID=1001&ComponentName=Specimen%20%26%20Co&"));
    EXPECT_THAT(screen.text(), HasSubstr("&Title=Specimen%20failed%3A%20OSStatus%20-6722"));
}

// Serves cards of the OpenCard class from a program of its own and keeps hold of the latest one,
// so that tests can reach inside.
struct OpenCards : CardKit {
    void raise(CardFlow given = {.pagebook = "Specimen"}) {
        // The flow has to be in place before the alert is raised, because the card is built from
        // it.
        flow = given;
        alert = screen.raise({"open", "Open"});
        screen.look();
        world.advance(350ms);
    }
    void run(const std::function<void(OpenCard&)>& task) {
        // The task runs inside the card's program and needs a card that still exists.
        program.run([&] { task(*card.lock()); });
        world.settle();
    }

    CardFlow flow;
    // Weak, so that the test does not keep the card alive and can see when it has really gone.
    std::weak_ptr<OpenCard> card;
    // Declared after flow and card, which its start routine uses when it makes a card.
    TestProgram& program = phone.install({.identifier = "open", .services = {"open"}}, [this] {
        ui::Bundle::setMain("specimen");
        const auto make = [this] {
            const auto made = std::make_shared<OpenCard>(flow);
            card = made;
            return made;
        };
        *Program::current().shared<Subscription>() = ui::serveCards("open", {{"Open", make}});
    });
};

TEST_F(OpenCards, APageChangeBringsAFlyingCardBack) {
    raise();
    *screen.drag(300), *screen.drop();
    // The released card needs 350 ms to leave, so at 200 ms it is still on its way out and can be
    // called back.
    world.advance(200ms);
    run(&OpenCard::showResult);
    world.advance(1s);
    EXPECT_EQ(screen.topPage(), "Done");
    EXPECT_EQ(ofPage("dimming.alpha"), 1);
    EXPECT_FALSE(alert->hasEnded());
}

TEST_F(OpenCards, NoFingerCatchesACardThatIsOnItsWayBackForAPageChange) {
    raise();
    *screen.drag(50);
    // The page change cancels the drag that is under way. The 300 points that follow would
    // otherwise be more than enough to end the card.
    run(&OpenCard::showResult);
    *screen.drop();
    *screen.drag(300), *screen.drop();
    world.advance(1s);
    EXPECT_FALSE(alert->hasEnded());
    EXPECT_EQ(screen.topPage(), "Done");
}

TEST_F(OpenCards, ASecondCancelRunsBothCompletionsInOrder) {
    raise();
    *screen.drag(50);
    run([](OpenCard& open) {
        const auto start = open.vcNav->topViewController();
        // The card is being dragged, so this page change has to wait for it to come back.
        open.showResult();
        // Cancelling again while the first completion is pending must not lose it. When this one
        // runs, the top page is no longer the start page, so the waiting page change has already
        // been carried out.
        open.vcNav->cancelProxCardDraggingWithCompletion([&] { EXPECT_NE(open.vcNav->topViewController(), start); });
        CSGTransitionToViewController(open.vcNav, start);
        EXPECT_THAT(open.vcNav->viewControllers(), ElementsAre(start));
    });
    // One line for the one cancel that met a pending completion; the transition after it finds
    // none.
    EXPECT_EQ(phone.log->count("_dragCancelHandler should always be nil here."), 1);
}

TEST_F(OpenCards, TheAlertEndsAndTheCompletionRunsWhateverWasDropped) {
    for (const char* pagebook : {"Specimen", ""}) {
        raise({.pagebook = pagebook});
        int completions = 0;
        run([&](OpenCard& open) {
            // Drops the pages before the card is dismissed, so its end may not depend on them. The
            // empty pagebook goes further and never had a page.
            open.releasePages();
            for (int call = 0; call < 2; ++call) open.dismiss(CSGDismissReasonFinished, [&] { ++completions; });
        });
        world.advance(350ms);
        // The second dismissal is ignored together with its completion.
        EXPECT_EQ(completions, 1);
        EXPECT_TRUE(alert->hasEnded());
        // Nothing may hold the card once its alert has ended.
        EXPECT_TRUE(card.expired());
    }
}

TEST_F(OpenCards, APublicLogShowsTheUserInfoWithoutItsSecrets) {
    program.run([] { (void)LogControl("?.*:level=chatty,.*:flags=public"); });
    screen.raise({"open", "Open"}, {{"name", "Kitchen"}, {"activationCode", "planted"}});
    // The name must appear, or the absence of the activation code would only mean that nothing had
    // been logged.
    EXPECT_THAT(phone.log->text(),
                AllOf(HasSubstr("Main configuration: "), HasSubstr("Kitchen"), Not(HasSubstr("planted"))));
}

TEST_F(OpenCards, AMissingPageEndsOnlyThatAlert) {
    raise({.pagebook = "Absent"});
    // The missing page reaches the requester as this alert's error. The program goes on and serves
    // the next card from the same process, hence the single start.
    EXPECT_THAT(alert->error.text, HasSubstr("Absent/Start.json: No such file"));
    raise();
    EXPECT_EQ(screen.topPage(), "Start");
    EXPECT_EQ(program.starts(), 1);
}

TEST_F(OpenCards, TheFirstHomePressOnALockedScreenOnlyUnlocks) {
    phone.run([&] { *setDevicePasscode(phone.device, "1234"); });
    for (const bool locked : {false, true}) {
        phone.setFact(facts::uiLocked, locked);
        raise({.pagebook = "Specimen", .ignoresFirstHomePress = true});
        int presses = 0;
        // Counts the presses until the card ends. The limit of three keeps a card that never ends
        // from holding up the test.
        for (; !alert->hasEnded() && presses < 3; ++presses, world.advance(1s)) *screen.pressHomeButton();
        EXPECT_EQ(presses, locked ? 2 : 1);
    }
}

TEST_F(OpenCards, OrientationsAndCompactPagesFollowTheScreen) {
    struct Case {
        const char *deviceClass, *size, *orientation;
        ui::OrientationMask mask;
        const char* page;
    };
    // A phone stays at mask 2 even when it is held sideways, while a tablet follows its
    // orientation. The page named Scan gives way to its small variant at 320x568 but not at
    // 375x667.
    const Case cases[] = {
        {"phone", "375x667", "portrait", 2, "Scan"},
        {"phone", "320x568", "portrait", 2, "ScanSmall"},
        {"phone", "", "landscape-left", 2, "ScanSmall"},
        {"tablet", "", "landscape-left", 16, "ScanSmall"},
    };
    raise();
    // The same card is asked each time, so its answers have to follow the facts and not what held
    // when it was raised.
    for (const Case& c : cases) {
        phone.setFact(facts::deviceClass, c.deviceClass);
        phone.setFact(facts::screenSize, c.size);
        phone.setFact(facts::orientation, c.orientation);
        run([&](OpenCard& open) {
            EXPECT_EQ(open.supportedInterfaceOrientations(), c.mask);
            EXPECT_EQ(open.compactVariant("Scan"), c.page);
        });
    }
}

TEST_F(OpenCards, TheTopAnimatorSlidesInAndOut) {
    raise({});
    run([](OpenCard& open) {
        const auto navigation =
            CSGCommonNavController::withFirstPage(ui::Pagebook("Specimen").instantiate<StartPage>("Start"));
        // The delegate has to be set before the controller is presented, since it supplies the
        // animation.
        navigation->setTransitioningDelegate(std::make_shared<CSGTopAnimator>());
        open.presentViewController(navigation, ui::Animated::yes);
    });
    // Both values are at their goal as soon as the page is presented; the 400 ms that follow are
    // for the animation.
    EXPECT_EQ(ofPage("translation"), 0);
    EXPECT_EQ(ofPage("dimming.black"), 0.6);
    world.advance(400ms);
    *screen.pressHomeButton();
    // Sliding out takes 400 ms as well, and the alert lasts until the final millisecond.
    world.advance(399ms);
    EXPECT_EQ(ofPage("translation"), -1);
    EXPECT_EQ(ofPage("dimming.alpha"), 0);
    world.advance(1ms);
    EXPECT_TRUE(alert->hasEnded());
}

// For the contact sheet.
TEST_F(CardKit, TheHomeProcessShowsItsOwnPages) {
    // Makes sure that the expected page is on top before its picture is saved under the given
    // name.
    const auto reach = [&](const char* page, const char* state) {
        EXPECT_EQ(screen.topPage(), page);
        screen.savePage(state);
    };
    TestProgram& daemon = screen.addRequester("com.velmar.conveyd");
    screen.look();
    daemon.run([&] {
        *daemon.keep(std::make_shared<HomeUserAlerts>(HomeUserAlerts::StartsHomeProcess::yes))
             ->show({.header = "Turn on Bluetooth?",
                     .message = "Flicket needs it to find devices nearby.",
                     .defaultButton = "Turn On",
                     .otherButton = "Cancel"},
                    [](auto) {});
    });
    reach("Alert", "of a daemon");
    *screen.tap("Cancel");

    daemon.run([&] {
        auto& center =
            *daemon.keep(std::make_unique<UserNotificationCenter>("com.velmar.conveyd", Program::current().mainQueue));
        // Two requests from one program, one that names a category and one with an action of its
        // own, give the banners the next picture shows.
        center.addNotificationRequest(
            {"a", {.title = "Office TV", .body = "Open to type on this phone.", .categoryIdentifier = "specimen"}});
        center.addNotificationRequest(
            {"b", {.title = "Ada’s watch", .body = "It can unlock this phone.", .actions = {{"on", "Turn On"}}}});
    });
    reach("Banner", "two");
    // The card is raised while the banners are up, and they must stay on top of it.
    raise();
    reach("Banner", "over a card");
    *screen.pressHomeButton();
    world.advance(1s);
    *screen.perform([number = screen.notifications()[0].get("number", 0u)](auto& home, auto done) {
        home.openNotification(number, done);
    });
    reach("Plain", "opened");
    *screen.tap("Close");
    *screen.tap("Clear");

    // The passcode has to be set before the screen is locked, so that there is something to ask
    // for. Later just two of its four digits are typed, which leaves the page open for the
    // picture.
    phone.run([&] { *setDevicePasscode(phone.device, "1234"); });
    phone.setFact(facts::uiLocked, true);
    daemon.run([] { PLSRequestPasscodeUnlockUI([](bool) {}); });
    *screen.type("12");
    reach("Passcode", "typing");
    *screen.tap("Cancel");

    // The page is put together in code instead of coming from a pagebook: one item in the content
    // section. The daemon keeps what is returned so that the window stays up for the picture.
    daemon.run([&] {
        daemon.keep(openSystemUIWindow([](std::shared_ptr<screen::Stage> stage) {
            const auto pill = std::make_shared<ui::ViewController>(ui::Page("Pill"));
            const ui::View item = ui::View::make(screen::kinds::item);
            item.set("name", "DoneCheck"), item.set("text", "Stylus"), item.set("detail", "Paired");
            pill->page.section(screen::kinds::content).addSubview(item);
            return std::make_shared<ui::Window>(pill, std::move(stage), screen::styles::pill);
        }));
    });
    reach("Pill", "over a banner");
}

}  // namespace
