/*
 * Drives a simulated phone from its test screen and checks what comes of touches, typing, the
 * passcode page, user alerts, orientation and the renderer's window. The fixtures mix in
 * SpecimenWorld, which supplies the phone, the screen, the clock and the specimen program behind
 * the cards. Code that must act as a certain program is passed to that program's run(), and
 * answers that travel over queues are read after settle() or advance(). Cards, locks and recorded
 * events carry over from step to step, so the order of lines within a test matters.
 */
#include "platform/keystore/DeviceLock.h"
#include "platform/keystore/SoftServices.h"
#include "platform/kondu/Listener.h"
#include "platform/plinthos/Display.h"
#include "platform/plinthos/HomeFacts.h"
#include "platform/plinthos/HomeProcess.h"
#include "platform/plinthos/HomeUserAlerts.h"
#include "platform/plinthos/PlinthosServices.h"
#include "platform/plinthos/Renderer.h"
#include "platform/plinthos/SystemUIService.h"
#include "platform/settings/LockFacts.h"
#include "tests/screen/SpecimenWorld.h"
#include "tests/specimen/PlainContents.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using Kind = screen::Action::Kind;

struct Input : testing::Test, SpecimenWorld {
    // Builds the gesture by hand, so a test decides each field of the action itself. The front
    // layer is looked up at each call because the gesture has to carry that layer's number.
    Result<void> send(screen::Action action) {
        return screen.act(screen::Gesture{screen.look().layers.front().info.number, std::move(action)});
    }
    screen::ElementId idOf(std::string_view outlet) { return screen.element(outlet).id; }
};

TEST_F(Input, ReachesTheCardAndASecureTextReachesNoViewer) {
    raisePlain();
    EXPECT_EQ(phone.run(BLXHIDServicesLastUserEventTime), std::nullopt);
    // Moves the clock off its start, so that the event time compared below cannot be mistaken for
    // the moment the world began.
    world.advance(7s);
    ASSERT_TRUE(screen.tap("Count"));
    ASSERT_TRUE(screen.tap("Green"));
    // Backspace takes a character, not a byte: "hé12" becomes "hé1", shown as three bullets
    // although é is two bytes in UTF-8. The card keeps the real text, as "Submitted hé1" proves
    // after Return.
    ASSERT_TRUE(screen.type("hé12"));
    ASSERT_TRUE(screen.pressBackspace());
    EXPECT_EQ(
        screen.text(),
        "Card PlainCard, page Plain\n  This is card\n  Counted 1\n  <•••> (has the focus)\n  ( ) Red\n  (x) Green\n"
        "  [Count] [Done] [Disabled, disabled]\n");
    EXPECT_EQ(phone.run(BLXHIDServicesLastUserEventTime), world.engine.now());

    ASSERT_TRUE(screen.pressReturn());
    EXPECT_TRUE(screen.shows("Submitted hé1"));
    // The error lists the buttons that can be tapped, so "Disabled" is on the page but not in the
    // list.
    EXPECT_EQ(screen.tap("Pear").error().text, "No button \"Pear\" here. There are: Red, Green, Count, Done.");
}

TEST_F(Input, ThatNoFingerCouldGiveIsRefusedByTheHomeProcess) {
    raisePlain();
    const screen::Element page = *screen.look().layers.front().scene.top();
    // These two are found by their place in the tree, so a change to the order of elements on the
    // plain page has to be followed here.
    const screen::ElementId picker = page.children[0].children[3].id, hidden = page.children[1].children[2].id;
    // Each row breaks one rule. The picker has two options, Red at 0 and Green at 1, so 2 and -1
    // lie just outside it; "\xff" is not valid UTF-8, and 77 is cast to a Kind to stand for a
    // value outside the enumeration.
    const screen::Action refused[] = {
        {Kind::tap, hidden},
        {Kind::tap, idOf("disabledButton")},
        {Kind::tap, picker},
        {Kind::tap, 999},
        {Kind::choose, picker, 2},
        {Kind::choose, picker, -1},
        {Kind::type, idOf("countButton"), 0, "a"},
        {Kind::type, idOf("field"), 0, "\xff"},
        {Kind::drag, page.id, std::nan("")},
        {static_cast<Kind>(77), page.id},
    };
    // Prints the index of the row that was wrongly accepted, for example 4 for the choice of
    // option 2.
    for (const screen::Action& action : refused) EXPECT_FALSE(send(action)) << &action - refused;
    // The same picker takes a valid index, so the refusals above are due to the values and not to
    // the picker.
    EXPECT_TRUE(send({Kind::choose, picker, 1}));
}

TEST_F(Input, NeedsTheEntitlement) {
    raisePlain();
    Error lost, tapped;
    TestProgram& stranger = screen.requester();
    stranger.run([&] {
        // Created inside run() so that Program::current() is the stranger, and kept by that
        // program because the errors arrive after the lambda has returned. The button is pressed
        // even before start(), and both paths must report the same refusal.
        auto& viewer = *stranger.keep(std::make_unique<ScreenViewer>(Program::current().mainQueue));
        viewer.changed = [](const auto&) { FAIL(); };
        viewer.lost = [&](Error error) { lost = error; };
        viewer.pressHomeButton([&](Error error) { tapped = error; });
        viewer.start();
    });
    world.settle();
    EXPECT_TRUE(lost.is(plinthos::errorDomain, static_cast<int>(plinthos::Failure::notEntitled)));
    EXPECT_EQ(tapped, lost);
}

TEST_F(Input, PassesBesideASystemWindowWhichGoesWithItsSubscription) {
    raisePlain();
    Subscription& window = specimen.keep(specimen.run([] { return openSystemUIWindow(makePlainPill); }));
    // Drops the events of opening the card and the pill, so that the list checked after cancel()
    // starts with the tap beside.
    takeEvents();
    // The tap lands in the pill, the typed letter in the card's field and the tap beside goes to
    // the card: hence "Counted 1" with an empty field above "Counted 0" with one bullet.
    ASSERT_TRUE(screen.tap("Count"));
    ASSERT_TRUE(screen.type("a"));
    ASSERT_TRUE(screen.tapBeside());
    EXPECT_THAT(screen.text(),
                testing::ContainsRegex("This is pill\n  Counted 1\n  <> .*This is card\n  Counted 0\n  <•>"));

    specimen.run([&] { window.cancel(); });
    EXPECT_THAT(takeEvents(), ElementsAre("card: tap beside", "pill: disappeared", "pill: freed"));
    EXPECT_FALSE(screen.shows("This is pill"));

    const Error started = phone.run([] {
        // Starts out as an error, so a reply that does not come within the 5s fails the check
        // below. The pill's service must still answer after its window is gone.
        Error answer = posixError(posix::timedOut);
        kondu::Connection::toService(specimenPill, Program::current().mainQueue)
            ->synchronousRemote<SystemUIServiceProtocol>(5s)
            ->startThisPleaseWithCallback([&](Error error) { answer = error; });
        return answer;
    });
    EXPECT_FALSE(started);
}

struct Passcode : testing::Test, SpecimenWorld {
    Passcode() { *setDevicePasscode(phone.device, "2580"); }

    // Adds one entry to answers when the request is decided, which may be long after this returns:
    // settle() only lets the page come up, or an immediate answer arrive.
    void request() {
        screen.requester().run(
            [this] { PLSRequestPasscodeUnlockUI([this](bool unlocked) { answers.push_back(unlocked); }); });
        world.settle();
    }
    void lock() {
        phone.run([] { *DeviceLock().lock(); });
        world.settle();
    }
    bool isLocked() { return phone.run(PLSGetScreenLockStatus).locked; }

    std::vector<bool> answers;
};

TEST_F(Passcode, LiesAboveACardAndAsksUntilItIsRight) {
    lock();
    const auto alert = raisePlain();
    request();
    EXPECT_THAT(layout(), ElementsAre(specimenCards, "passcode"));
    // The passcode page covers the card, so the card's own button is out of reach.
    EXPECT_FALSE(screen.tap("Done"));

    ASSERT_TRUE(screen.type("1111"));
    ASSERT_TRUE(screen.pressReturn());
    // A wrong code shakes the field and leaves the request open; no answer is given until the code
    // is right or the page is cancelled.
    EXPECT_EQ(screen.element("passcodeField").properties.get(screen::keys::shakes, 0), 1);
    EXPECT_TRUE(isLocked());
    EXPECT_THAT(answers, IsEmpty());

    // The extra é is removed whole by one backspace, which leaves the four characters of the right
    // code.
    ASSERT_TRUE(screen.type("2580é"));
    ASSERT_TRUE(screen.pressBackspace());
    EXPECT_EQ(screen.element("passcodeField").text(), "••••");
    ASSERT_TRUE(screen.tap("Unlock"));
    EXPECT_THAT(answers, ElementsAre(true));
    EXPECT_FALSE(isLocked());
    EXPECT_EQ(Facts(phone.device).get(facts::lockState), facts::bagUnlocked);
    // Being covered by the passcode page and uncovered again sends the alert no event.
    EXPECT_THAT(alert->events, ElementsAre("activated"));
    EXPECT_THAT(layout(), ElementsAre(specimenCards));

    request();  // on an unlocked device it is still checked
    // Return with nothing typed does not settle the request; the second answer, false, comes from
    // Cancel.
    ASSERT_TRUE(screen.pressReturn());
    ASSERT_TRUE(screen.tap("Cancel"));
    EXPECT_THAT(answers, ElementsAre(true, false));
    EXPECT_FALSE(phone.log->contains("2580"));
}

TEST_F(Passcode, EndsWithTheScreenAnotherUnlockOrTheHomeProcess) {
    lock();
    request();
    // The three requests end in different ways: the screen going off and the death of the home
    // process both answer false, while an unlock made elsewhere answers true.
    phone.setFact(facts::screenOn, false);
    phone.run(PLSUndimScreen);
    request();
    screen.home.kill();
    world.advance(5s);
    EXPECT_THAT(layout(), IsEmpty());
    request();
    phone.run([] { *DeviceLock().unlockUnchecked(); });
    world.settle();
    EXPECT_THAT(answers, ElementsAre(false, false, true));

    *setDevicePasscode(phone.device, "");
    lock();
    EXPECT_FALSE(phone.run(PLSGetScreenLockStatus).passcodeSet);
    // Nothing is typed here: with no passcode set, the request itself unlocks the device and
    // answers true.
    request();
    EXPECT_THAT(answers, ElementsAre(false, false, true, true));
    EXPECT_FALSE(isLocked());
}

TEST(UserAlertsOnScreen, LieOnTopOneAtATimeAndEachGetsOneAnswer) {
    using enum UserAlert::Answer;
    // Declared before the world, and so destroyed after it, because callbacks held by the world's
    // programs write here.
    std::vector<std::pair<std::string, UserAlert::Answer>> answers;
    SpecimenWorld w;
    TestProgram &daemon = w.screen.requester(), &starter = w.screen.addRequester("starter");
    daemon.program().publish<UserAlerts>(std::make_shared<HomeUserAlerts>(HomeUserAlerts::StartsHomeProcess::no));
    starter.program().publish<UserAlerts>(std::make_shared<HomeUserAlerts>(HomeUserAlerts::StartsHomeProcess::yes));
    // Returns only the error of raising the alert; the user's answer comes later through the
    // callback. That is why name is captured by value, as the parameter is gone by then. It is
    // also the alert's identifier, by which withdrawUserAlert() finds it.
    const auto show = [&](TestProgram& program, std::string name) {
        const Error error = program.run([&] {
            return showUserAlert({name, "Why", "Yes", "No", name},
                                 [&, name](auto answer) {
                                     answers.push_back({name, answer});
                                 })
                .error();
        });
        w.world.settle();
        return error;
    };

    // The daemon's alerts do not start the home process, so this one is refused while none is
    // running. The starter's "orphan" then brings it up, and the daemon's next four are accepted.
    EXPECT_TRUE(show(daemon, "early").is(posix::domain, posix::notSupported));
    EXPECT_FALSE(show(starter, "orphan"));
    for (const char* name : {"a", "b", "c", "d"}) EXPECT_FALSE(show(daemon, name));
    w.phone.setFact(facts::uiLocked, true);
    w.raisePlain();
    // Ends "orphan" with its program, so it appears nowhere in answers and "a" is on top.
    starter.kill();
    EXPECT_THAT(
        w.screen.text(),
        testing::StartsWith("Alert, page Alert\n  a\n  Why\n  [Yes] [No]\nCard PlainCard, page Plain (covered)"));

    // Each of the four ends differently: a by Yes, b by withdrawal, c by No, and d by the death of
    // the home process.
    ASSERT_TRUE(w.screen.tap("Yes"));
    daemon.run([] { withdrawUserAlert("b"); });
    ASSERT_TRUE(w.screen.tap("No"));
    w.screen.home.kill();
    EXPECT_THAT(answers, ElementsAre(std::pair("a", defaultButton), std::pair("b", dismissed),
                                     std::pair("c", otherButton), std::pair("d", dismissed)));
}

TEST(Display, TurnsWithTheFactWithoutAHomeProcess) {
    std::vector<screen::Orientation> heard;
    SpecimenWorld w;
    TestProgram& program = w.screen.requester();
    program.keep(program.run([&] {
        return screen::observeOrientation(Program::current().mainQueue, [&](auto now) { heard.push_back(now); });
    }));
    w.phone.setFact(facts::screenSize, "320x568");
    w.phone.setFact(facts::orientation, "landscape-left");
    // Only the turn is heard, neither the initial orientation nor the change of size. The size is
    // stored upright, so 320x568 reads as 568 by 320 in landscape.
    EXPECT_THAT(heard, ElementsAre(screen::Orientation::landscapeLeft));
    EXPECT_EQ(screen::size(Facts(w.phone.device)), (screen::Size{568, 320}));
    EXPECT_EQ(w.screen.home.starts(), 0);
}

TEST(RendererWindow, IsAskedForWhileSomethingShowsButNotForEver) {
    struct Counting : Renderer {
        void showWindow() override { ++asked; }
        void drawPicture(kondu::Reply<Bytes, Error>) override {}
        int asked = 0;
    };
    const auto renderer = std::make_shared<Counting>();
    SpecimenWorld w(0, TestScreen::Display::yes);
    // This body runs again at each start of the program, while the one renderer is shared by all
    // of them, so asked adds up across crashes.
    TestProgram& program = w.phone.install({.identifier = "renderer", .services = {Renderer::service}}, [renderer] {
        const auto listener = kondu::Listener::named(Renderer::service, Program::current().mainQueue);
        listener->accepted = [renderer](const std::shared_ptr<kondu::Connection>& connection) {
            connection->exportObject<Renderer>(renderer);
            connection->resume();
        };
        listener->resume();
        // Publishing keeps the listener alive after this function returns. It is resumed only
        // after accepted is set, so no connection can come in without a handler.
        Program::current().publish<kondu::Listener>(listener);
    });
    w.screen.look();
    EXPECT_EQ(program.starts(), 0);

    w.raisePlain();
    ASSERT_TRUE(w.screen.tap("Count"));
    EXPECT_EQ(renderer->asked, 1);
    // Stops early once a killed program is not started again. The total of 4 is the first request
    // plus three more after crashes.
    for (int crashes = 0; crashes < 6 && program.running(); ++crashes) {
        program.kill();
        w.world.advance(5s);
    }
    EXPECT_EQ(renderer->asked, 4);

    ASSERT_TRUE(w.screen.tap("Done"));
    w.raisePlain();
    w.world.advance(1min);
    // A card raised after the screen was empty is asked for again, and just once in the whole
    // minute.
    EXPECT_EQ(renderer->asked, 5);
}

}  // namespace
