/*
 * Posts notifications from simulated programs and follows each one through the banner, the card
 * with its extension and the response that reaches the poster. The fixture is itself the delegate
 * of the centers it makes, so responses from several programs gather in one list, heard, while
 * listed() shows what the home process still holds. Most checks weigh these two against each
 * other: an ending may remove the notification, send a response, do both or do neither. Posting
 * waits for its answer, so a test reads as a plain sequence of steps.
 */
#include "platform/apps/AppRegistry.h"
#include "platform/keystore/DeviceLock.h"
#include "platform/keystore/SoftServices.h"
#include "platform/plinthos/HomeFacts.h"
#include "platform/plinthos/Names.h"
#include "platform/usernotes/UserNotificationCenter.h"
#include "tests/screen/SpecimenWorld.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Turns a response into one line, such as "a opened" or "a dismissed"; the identifier of a custom
// action is kept as it is, as in "b reply".
struct Responses : UserNotificationCenterDelegate {
    void didReceiveResponse(const NotificationResponse& response) override {
        const std::string& action = response.actionIdentifier;
        heard.push_back(response.request.identifier + " " +
                        (action == kNotificationDismissAction   ? "dismissed"
                         : action == kNotificationDefaultAction ? "opened"
                                                                : action));
    }

    Texts heard;
};

// The order of the bases matters: SpecimenWorld, whose programs keep the centers, is destroyed
// before Responses, to which those centers point as their delegate.
struct UserNotes : testing::Test, Responses, SpecimenWorld {
    // The program owns the center, so callers may ignore the returned reference. The bundle
    // decides whose notifications the center speaks for, and two programs can make centers for the
    // same one.
    UserNotificationCenter& makeCenter(TestProgram& program, const std::string& bundle = "com.example.poster") {
        return *program.keep(program.run([&] {
            auto made = std::make_unique<UserNotificationCenter>(bundle, Program::current().mainQueue);
            made->delegate = this;
            return made;
        }));
    }

    Error post(TestProgram& program, UserNotificationCenter& itsCenter, const NotificationRequest& request) {
        // Starts out as an error, so a request that is not answered by the time the world settles
        // counts as failed.
        Error answer = posixError(posix::inProgress);
        program.run([&] { itsCenter.addNotificationRequest(request, [&](Error error) { answer = error; }); });
        world.settle();
        return answer;
    }
    Error post(const std::string& identifier, NotificationContent content) {
        return post(poster, center, {identifier, content});
    }

    // Takes the last notification in the list, so at least one must be there. It is opened by its
    // number, not through its banner.
    Result<void> openNewest() {
        const std::uint64_t number = screen.notifications().back().get("number", 0ull);
        return screen.perform([&](auto& home, auto done) { home.openNotification(number, done); });
    }

    Texts listed() {
        Texts identifiers;
        for (const Dictionary& each : screen.notifications()) identifiers.push_back(each.get("identifier", ""));
        return identifiers;
    }

    // Must stay above center, whose initializer uses it.
    TestProgram& poster = screen.requester();
    UserNotificationCenter& center = makeCenter(poster);
    // The category "specimen" is the one the extension serves; tests of the plain banner use
    // "none" instead.
    const NotificationContent withExtension{.body = "one", .categoryIdentifier = "specimen"};
};

TEST_F(UserNotes, OnlyAddingStartsTheHomeProcess) {
    Texts answers;
    poster.run([&] {
        // With nothing posted, these four calls are settled without the home process: permission
        // is granted, the removal has no effect, the replacement fails and the list is empty.
        center.requestAuthorization([&](bool granted) { answers.push_back(granted ? "granted" : ""); });
        center.removeAllNotifications();
        center.replaceContentForRequestWithIdentifier(
            "a", {}, [&](Error error) { answers.push_back(error ? "not there" : ""); });
        center.getDeliveredNotifications([&](auto all) { answers.push_back(std::to_string(all.size())); });
    });
    world.settle();
    EXPECT_THAT(answers, ElementsAre("granted", "not there", "0"));
    EXPECT_EQ(screen.home.starts(), 0);

    poster.run([&] {
        // The three requests take effect in the order they were made, so only "b" is left. A
        // removal by the poster itself is not reported as a dismissal.
        center.addNotificationRequest({"a"});
        center.addNotificationRequest({"b"});
        center.removeNotificationsWithIdentifiers({"a"});
    });
    EXPECT_THAT(listed(), ElementsAre("b"));
    EXPECT_THAT(heard, IsEmpty());
}

TEST_F(UserNotes, WithoutAnExtensionTheBannerAnswers) {
    EXPECT_FALSE(post("quiet", {.title = "Quiet", .categoryIdentifier = "none", .suppressesDefaultAction = true}));
    // With its default action suppressed, "quiet" neither goes away nor sends a response when
    // opened; it is still there to be cleared at the end.
    ASSERT_TRUE(screen.tap("Open"));
    EXPECT_FALSE(post("a", {.title = "First", .categoryIdentifier = "none"}));
    // The same identifier replaces the notification, so the banner shows "Second" and a single "a
    // opened" is heard.
    EXPECT_FALSE(post("a", {.title = "Second", .body = "Text", .categoryIdentifier = "none"}));
    EXPECT_THAT(screen.text(),
                testing::StartsWith("Notification a, page Banner\n  Second\n  Text\n  [Open] [Clear]\n"));
    ASSERT_TRUE(screen.tap("Open"));
    EXPECT_FALSE(post("b", {.actions = {{"reply", "Reply"}}}));
    ASSERT_TRUE(screen.tap("Reply"));
    EXPECT_THAT(listed(), ElementsAre("quiet"));
    ASSERT_TRUE(screen.tap("Clear"));
    EXPECT_THAT(heard, ElementsAre("a opened", "b reply", "quiet dismissed"));
}

TEST_F(UserNotes, BannersWaitForACardThatDoesNotAllowThem) {
    raisePlain();
    post("a", {.title = "News"});
    EXPECT_FALSE(screen.shows("News"));
    // This card allows banners but waits behind the first. Only after "Done" is it on top, and
    // then the banner shows while the card below can still be tapped.
    raisePlain({{"banners", true}});
    ASSERT_TRUE(screen.tap("Done"));
    EXPECT_TRUE(screen.shows("News"));
    EXPECT_TRUE(screen.tap("Count"));
}

TEST_F(UserNotes, EachOpeningHasAControllerOfItsOwnAndEndsInOneWay) {
    const auto remove = [this] { poster.run([this] { center.removeNotificationsWithIdentifiers({"a"}); }); };
    // Each row gives a way to end the opened notification, the responses it must cause and what
    // stays listed. Closing, locking or switching off keeps the notification; removal by the
    // poster takes it away silently; a dismissal or a forwarded action takes it away and is heard.
    const struct {
        const char* name;
        Task end;
        Texts heard, listed;
    } cases[] = {
        {"closed", [this] { *screen.tap("Close"); }, {}, {"a"}},
        {"tap beside", [this] { *screen.tapBeside(); }, {}, {"a"}},
        {"lock", [this] { phone.setFact(facts::uiLocked, true); }, {}, {"a"}},
        {"screen off", [this] { phone.setFact(facts::screenOn, false); }, {}, {"a"}},
        {"removed", remove, {}, {}},
        {"by the extension", [this] { *screen.tap("Done"); }, {"a dismissed"}, {}},
        {"action: dismiss", [this] { *screen.tap("Dismiss"); }, {"a dismissed"}, {}},
        {"action: forward", [this] { *screen.tap("Forward"); }, {"a forward"}, {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // Undoes the "screen off" row. The lock set by an earlier row is not undone, so the rows
        // after it run with uiLocked still true.
        phone.setFact(facts::screenOn, true);
        post("a", withExtension);
        ASSERT_TRUE(openNewest());
        // Reaches the extension that is already open instead of making a second one, and "Stay" is
        // an action that leaves it open, so the row's own ending starts from a live extension.
        post("a", {.body = "two", .categoryIdentifier = "specimen"});
        ASSERT_TRUE(screen.tap("Stay"));
        EXPECT_THAT(takeEvents(), ElementsAre("extension: received one", "extension: appeared",
                                              "extension: received two", "extension: response stay"));
        EXPECT_THAT(screen.text(), testing::ContainsRegex("two.*This is extension.*Stay"));
        EXPECT_EQ(screen.look().layers.at(1).info.preferredHeight, 320);

        c.end();
        // Other events may come along, such as the extension's own response, so only these two are
        // required.
        EXPECT_THAT(takeEvents(), testing::IsSupersetOf({"extension: disappeared", "extension: freed"}));
        // Empties heard so that the next row starts from nothing.
        EXPECT_EQ(std::exchange(heard, {}), c.heard);
        EXPECT_EQ(listed(), c.listed);
        EXPECT_FALSE(screen.shows("This is extension"));
    }
}

TEST_F(UserNotes, AnActionThatNeedsAuthenticationWaitsForThePasscode) {
    *setDevicePasscode(phone.device, "2580");
    phone.run([] { *DeviceLock().lock(); });
    post("a", withExtension);
    ASSERT_TRUE(openNewest());
    takeEvents();
    // Cancelling the passcode page drops the action but leaves the notification open, so "Secret"
    // can be tapped again.
    ASSERT_TRUE(screen.tap("Secret"));
    ASSERT_TRUE(screen.tap("Cancel"));
    ASSERT_TRUE(screen.tap("Secret"));
    EXPECT_TRUE(screen.shows("It confirms \"Secret\"."));
    phone.run([] { *DeviceLock().unlock(asBytes("2580")); });
    EXPECT_THAT(takeEvents(), IsEmpty());  // whoever unlocks need not be who has tapped

    phone.run([] { *DeviceLock().lock(); });
    ASSERT_TRUE(openNewest());
    takeEvents();
    ASSERT_TRUE(screen.tap("Secret"));
    // Only the passcode typed into the page that "Secret" brought up lets the action through,
    // which is why heard holds a single entry for three taps.
    ASSERT_TRUE(screen.type("2580"));
    ASSERT_TRUE(screen.pressReturn());
    EXPECT_THAT(heard, ElementsAre("a secret"));
}

TEST_F(UserNotes, HeldCardsStartNoExtension) {
    phone.setFact(facts::holdCards, true);
    post("a", withExtension);
    ASSERT_TRUE(openNewest());
    // The opening itself succeeds, but the specimen program is not launched for it.
    EXPECT_EQ(specimen.starts(), 0);
}

TEST_F(UserNotes, TheyOutliveTheirPosterButNotTheHomeProcess) {
    TestProgram& early = screen.addRequester("early");
    post(early, makeCenter(early), {"orphan"});
    early.kill();
    for (const char* identifier : {"a", "b", "c"}) post(identifier, {});
    poster.run([&] { center.removeNotificationsWithIdentifiers({"b"}); });
    // Clears "c", the newest banner, since "b" is already withdrawn and "a" lies further back.
    ASSERT_TRUE(screen.tap("Clear"));
    EXPECT_THAT(listed(), ElementsAre("orphan", "a"));

    screen.home.kill();
    world.advance(1min);
    // The death of the home process dismisses what was left. "a" is reported to its living poster,
    // while nobody is there to hear of "orphan".
    EXPECT_THAT(heard, ElementsAre("c dismissed", "a dismissed"));
    // With nothing to show, the home process is not brought back even after a minute; the next
    // post starts it, with an empty list.
    EXPECT_FALSE(screen.home.running());
    EXPECT_FALSE(post("d", {}));
    EXPECT_THAT(listed(), ElementsAre("d"));
}

TEST_F(UserNotes, OpeningOneLaunchesItsAppWhichHearsTheResponseLater) {
    phone.publishInEachProgram<AppRegistry>(std::make_shared<AppRegistry>(
        std::vector<AppRecord>{{.bundleIdentifier = specimenIdentifier, .service = specimenApp}}));
    TestProgram& tool = screen.addRequester("tool");
    post(tool, makeCenter(tool, specimenIdentifier), {"a"});
    // Leaves the notification without a living center, so the response to "Open" has to wait until
    // one is made for the same bundle.
    tool.kill();

    ASSERT_TRUE(screen.tap("Open"));
    EXPECT_TRUE(screen.shows("This is app window"));
    makeCenter(poster, specimenIdentifier);
    world.settle();
    EXPECT_THAT(heard, ElementsAre("a opened"));
}

TEST_F(UserNotes, AreBoundedAndNeedTheEntitlement) {
    TestProgram& other = screen.addRequester("other");
    post(other, makeCenter(other, "com.example.other"), {"kept"});
    // One mebibyte is refused, while the 512,000 bytes of each post below are accepted.
    EXPECT_TRUE(post("huge", {.userInfo = {{"data", Bytes(1 << 20)}}}));
    for (int number = 0; number < 17; ++number)
        EXPECT_FALSE(post(std::to_string(number), {.userInfo = {{"data", Bytes(500 << 10)}}}));
    // The seventeenth post pushes out the oldest, "0", and leaves 16. "kept" is older still but
    // belongs to another poster, so it does not count towards this bound.
    EXPECT_THAT(heard, ElementsAre("0 dismissed"));
    EXPECT_EQ(listed().front(), "kept");

    TestProgram& stranger = phone.client({.identifier = "stranger"});
    const Error refusal = post(stranger, makeCenter(stranger), {"x"});
    EXPECT_TRUE(refusal.is(plinthos::errorDomain, static_cast<int>(plinthos::Failure::notEntitled)));
}

}  // namespace
