/*
 * Raises cards from one program into another and checks the events the requester hears, those the
 * card records and what stays in the display layout. An alert normally goes from "activated"
 * through "deactivated" to "invalidated"; the tests vary who ends it, what fails on the way and
 * what makes it wait. The layout is kept as a fact of the device that other parties may write as
 * well, so several tests check that the home process takes out its own entry and leaves the others
 * alone.
 */
#include "platform/plinthos/HomeFacts.h"
#include "platform/plinthos/Names.h"
#include "platform/plinthos/PlinthosServices.h"
#include "platform/testing/TestDisk.h"
#include "tests/screen/SpecimenWorld.h"

namespace {

using plinthos::Failure;
using testing::ElementsAre;
using testing::IsEmpty;

struct Alerts : testing::Test, SpecimenWorld {};

// Compares domain and code only, so the message of an error does not matter.
bool failedWith(const Error& error, Failure failure) {
    return error.is(plinthos::errorDomain, static_cast<int>(failure));
}

// Names no alert, which means the one on top.
Result<void> dismissTop(SpecimenWorld& w) {
    return w.screen.perform([](auto& home, auto done) { home.dismissAlert(std::nullopt, done); });
}

TEST(AlertEnds, HoweverItEndsTheCardDisappearsOnceAndNothingOfItStays) {
    // What the requester hears when the card is ended from the screen's side. Three endings
    // differ: after its own invalidate() or its own death it hears nothing more, and the death of
    // the home process skips "deactivated" and brings an error.
    const Texts gone{"activated", "deactivated", "invalidated"};
    const struct {
        const char* name;
        std::function<void(SpecimenWorld&, TestAlert&)> end;
        Texts want;
    } cases[] = {
        {"its button", [](auto& w, auto&) { *w.screen.tap("Done"); }, gone},
        {"the home button", [](auto& w, auto&) { *w.screen.pressHomeButton(); }, gone},
        {"a viewer", [](auto& w, auto&) { *dismissTop(w); }, gone},
        {"the window", [](auto& w, auto&) { *w.screen.perform(&plinthos::ViewerRequests::closeWindow); }, gone},
        {"screen off", [](auto& w, auto&) { w.phone.setFact(facts::screenOn, false); }, gone},
        {"lock", [](auto& w, auto&) { w.phone.setFact(facts::uiLocked, true); }, gone},
        {"the handle",
         [](auto& w, auto& alert) { w.screen.requester().run([&] { alert.handle->invalidate(); }); },
         {"activated"}},
        {"the requester's end", [](auto& w, auto&) { w.screen.requester().kill(); }, {"activated"}},
        {"the home process's end",
         [](auto& w, auto&) { w.screen.home.kill(); },
         {"activated", "invalidated with an error"}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // A new world for each row, since some rows kill a program or leave the screen locked or
        // dark.
        SpecimenWorld w;
        // An entry that is not the card's, which must survive each of the endings.
        w.phone.setFact(facts::displayLayout, Array{"search"});
        // The homeButton entry lets the press in the second row end the card; a card raised
        // without it stays up.
        const auto alert = w.raisePlain({{"homeButton", true}, {"awake", true}});
        EXPECT_THAT(w.takeEvents(), ElementsAre("card: configured", "card: will appear", "card: appeared"));
        EXPECT_THAT(w.layout(), ElementsAre("search", specimenCards));
        EXPECT_THAT(w.screen.text(), testing::HasSubstr("Keeps the screen awake: specimen"));
        w.world.advance(10min);  // the alert keeps its program alive

        c.end(w, *alert);
        w.world.advance(5s);
        EXPECT_THAT(w.takeEvents(), ElementsAre("card: disappeared", "card: freed"));
        EXPECT_EQ(alert->events, c.want);
        EXPECT_THAT(w.layout(), ElementsAre("search"));
        EXPECT_EQ(w.screen.text(), "");
        // Once the card is gone nothing holds its program any more, so it must have stopped within
        // these two minutes.
        w.world.advance(2min);
        EXPECT_FALSE(w.specimen.running());
    }
}

TEST_F(Alerts, OneThatFailsEndsWithAnErrorAndMakesRoomForTheNext) {
    const struct {
        PLSRemoteAlertDefinition definition;
        const char* flag;
        Error want;
    } cases[] = {
        {{specimenCards, "NoSuchCard"}, "", makeError(Failure::unknownClass, "")},
        {{"com.example.nobody", "PlainCard"}, "", makeError(Failure::programEnded, "")},
        {{specimenCards, "PlainCard"}, "silent", makeError(Failure::notConfigured, "")},
        {{specimenCards, "PlainCard"}, "huge", makeError(Failure::tooMuch, "")},
        {{specimenCards, "PlainCard"}, "broken", posixError(posix::badMessage)},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.want.description());
        // The second alert is raised right behind the failing one, so its activation shows that
        // the failure freed the place.
        const auto failing = screen.raise(c.definition, {{c.flag, true}}), next = raisePlain();
        // A card that never reports being configured is given 15s: at 14s only that row is still
        // waiting, and one second later it has ended too.
        world.advance(14s);
        EXPECT_EQ(failing->hasEnded(), !failedWith(c.want, Failure::notConfigured));
        world.advance(1s);
        EXPECT_TRUE(failing->error.is(c.want.domain, c.want.code)) << failing->error.description();
        EXPECT_THAT(next->events, ElementsAre("activated"));
        // Ends the card that did work, so the next row finds an empty screen; the program is
        // started again at the end of the row.
        specimen.kill();
        EXPECT_THAT(next->events, ElementsAre("activated", "invalidated with an error"));
        EXPECT_THAT(layout(), IsEmpty());
        specimen.start();
    }
}

TEST_F(Alerts, OneWaitsForTheScreenAndForItsTurnUnlessTheTopOneAllowsStacking) {
    phone.setFact(facts::screenOn, false);
    phone.setFact(facts::uiLocked, true);
    // Raised while the screen is dark and locked, so none of the three starts the card program
    // yet.
    const auto below = raisePlain({{"name", "below"}, {"stacking", true}}), above = raisePlain({{"name", "above"}}),
               last = raisePlain({{"name", "last"}});
    EXPECT_FALSE(specimen.running());

    ASSERT_TRUE(screen.perform(&plinthos::ViewerRequests::touch));
    phone.setFact(facts::uiLocked, false);
    // "below" allows stacking, so "above" appears with it. "above" does not, so "last" has to wait
    // although "below" would let it on.
    EXPECT_THAT(below->events, ElementsAre("activated"));
    EXPECT_THAT(above->events, ElementsAre("activated"));
    EXPECT_THAT(last->events, IsEmpty());
    ASSERT_TRUE(screen.pressHomeButton());  // which it has not asked for

    takeEvents();
    // Reaches the top card, "above". Its place goes to "last", again over "below", and the layout
    // has one entry for the two cards.
    ASSERT_TRUE(screen.tap("Done"));
    EXPECT_THAT(takeEvents(), ElementsAre("above: disappeared", "above: freed", "last: configured", "last: will appear",
                                          "last: appeared"));
    EXPECT_THAT(layout(), ElementsAre(specimenCards));
}

TEST_F(Alerts, ALockThatCameFirstDoesNotEndTheCardThoughItIsAnnouncedLater) {
    screen.look();
    *Facts(phone.device).set(facts::uiLocked, true);  // off the queues: nobody is told
    const auto alert = raisePlain();
    // Changing another fact goes through the queues and brings the earlier lock to notice. The
    // lock was there before the card, so it must not end it.
    phone.setFact(facts::lessMotion, true);
    EXPECT_THAT(alert->events, ElementsAre("activated"));
}

TEST_F(Alerts, ADroppedHandleLeavesItsCardUpWhichGetsTheEndpoint) {
    const auto alert = screen.raise(screen.requester(), {specimenCards, "PlainCard"}, {{}, Endpoint{3, 77}});
    // Letting go of the handle is not the same as invalidate(): the card stays up, and the alert
    // still learns of its end.
    screen.requester().run([&] { alert->handle.reset(); });
    EXPECT_EQ(takeEvents().front(), "card: configured with endpoint 77");
    ASSERT_TRUE(screen.tap("Done"));
    EXPECT_TRUE(alert->hasEnded());
}

TEST_F(Alerts, AHeldOneIsActivatedWithoutItsProgramAndStaysUntilItIsDismissed) {
    phone.setFact(facts::holdCards, true);
    const Dictionary userInfo{{"color", 5u}, {"data", Bytes{1, 2}}, {"nested", Dictionary{{"on", true}}}};
    const auto first = raisePlain(userInfo), second = raisePlain();
    // Locking would end a card that is really shown, but a held one stays and the second goes on
    // waiting.
    phone.setFact(facts::uiLocked, true);
    EXPECT_THAT(first->events, ElementsAre("activated"));
    EXPECT_THAT(second->events, IsEmpty());
    // The dictionary must come back equal, with its unsigned number, bytes and nested dictionary.
    EXPECT_EQ(screen.alerts().at(0).at("userInfo"), Value(userInfo));
    EXPECT_THAT(layout(), ElementsAre(specimenCards));

    ASSERT_TRUE(dismissTop(*this));
    EXPECT_THAT(first->events, ElementsAre("activated", "deactivated", "invalidated"));
    EXPECT_THAT(second->events, ElementsAre("activated"));
    EXPECT_EQ(specimen.starts(), 0);
}

TEST_F(Alerts, ACardWhoseEndCouldNotBeWrittenLeavesTheLayoutLater) {
    raisePlain();
    const Path notes = phone.device.runFolder() / "plinthos-layout.plist";
    remove(notes);
    // A directory in place of the file makes the write fail, so the entry stays in the layout
    // after the card has ended. Once the directory is gone, a later attempt succeeds within 10s.
    create_directory(notes);
    ASSERT_TRUE(screen.tap("Done"));
    EXPECT_THAT(layout(), ElementsAre(specimenCards));
    remove(notes);
    world.advance(10s);
    EXPECT_THAT(layout(), IsEmpty());
}

TEST_F(Alerts, AnElementThatSomebodyElsePutInTheLayoutStays) {
    // The entry is there before the card is raised, so it is not the home process's own, and
    // neither the end of the card nor a restart may remove it.
    phone.setFact(facts::displayLayout, Array{specimenCards});
    raisePlain();
    ASSERT_TRUE(screen.tap("Done"));
    screen.home.restart();
    EXPECT_THAT(layout(), ElementsAre(specimenCards));
}

TEST_F(Alerts, AreRefusedWithoutTheEntitlementBeyondTheBoundAndWithoutAHomeScreen) {
    const auto unentitled = screen.raise(phone.client({.identifier = "a"}), {specimenCards, "PlainCard"}, {});
    EXPECT_TRUE(failedWith(unentitled->error, Failure::notEntitled));

    // One requester may have 16 alerts, shown and waiting together. The 17th is refused, but
    // another requester can still raise one, so the bound is not shared.
    for (int raised = 0; raised < 16; ++raised) EXPECT_FALSE(raisePlain()->hasEnded());
    EXPECT_TRUE(failedWith(raisePlain()->error, Failure::tooMuch));
    EXPECT_FALSE(screen.raise(screen.addRequester("b"), {specimenCards, "PlainCard"}, {})->hasEnded());

    EXPECT_TRUE(phone.run(PLSCheckHomeScreenIsAlive));
    phone.setFact(facts::homeScreen, false);
    // Without a home screen the requester does not even get a handle.
    EXPECT_EQ(raisePlain()->handle, nullptr);
    EXPECT_FALSE(phone.run(PLSCheckHomeScreenIsAlive));
}

TEST_F(Alerts, TheNextLifeClearsTheLayoutAsSoonAsItCanReadWhatIsItsOwn) {
    raisePlain();
    // Adds a foreign entry beside the card's own, so the restarted process must tell the two apart
    // by its notes.
    phone.setFact(facts::displayLayout, Array{"somebody's", specimenCards});
    {
        // Lasts to the end of the block, so the new home process starts without being able to read
        // its notes. It must not guess meanwhile, and clears its own entry once the folder is
        // readable again.
        const testDisk::Trouble unreadable(phone.device.runFolder(), testDisk::Trouble::unreadable);
        screen.home.restart();
    }
    world.advance(10s);
    EXPECT_THAT(layout(), ElementsAre("somebody's"));
}

}  // namespace
