// What becomes of a message with time: it goes as SMS, is given up, or expires.

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

#include "platform/chatter/ChatNews.h"
#include "platform/chatter/Verdicts.h"
#include "platform/chatterbase/MessageSettings.h"
#include "platform/chatterbase/RelaymoorProtocol.h"
#include "platform/jobs/Jobs.h"
#include "platform/queues/TimeAsleep.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/testing/TestDisk.h"
#include "tests/conversations/TestConversations.h"

namespace {

// Follows messages that do not get through, on simulated devices whose clocks, radios and disks
// the tests disturb. A test sends from Ann's phone, moves time or changes a fact, and compares
// what the devices have stored with what Ann's app was told. world.advance lets time pass for all
// devices, while sleepFor and turnClock move only Ann's clock. sleepFor also adds to asleep, the
// object her programs share, and so a sleep differs from a clock that was set. The GUID of a
// message sent with say is its text, hence stored and errorsToldOf are asked by text.
struct Fallback : testing::Test, TestConversations {
    Fallback() {
        ann.publishInEachProgram<TimeAsleep>(asleep);
        // With both numbers on accounts, a message to a number starts out as Quillet. A test that
        // empties Bob's list takes the way of a recipient without an account instead.
        ann.setFact(facts::accountPhones, Array{annsNumber});
        bob.setFact(facts::accountPhones, Array{bobsNumber});
    }

    // Keeps the order and the repetitions of what the app heard, so a comparison with a vector of
    // one error also proves that it was told once.
    std::vector<SendError> errorsToldOf(const std::string& guid) {
        std::vector<SendError> errors;
        for (const auto& [name, arguments] : app(ann).heard)
            if (const auto news = ChatNews::from(name, arguments))
                for (const IMItem& item : news->items)
                    if (item.guid == guid && item.error != SendError::none) errors.push_back(item.error);
        return errors;
    }

    // Of Ann's phone.
    void sleepFor(Duration time) {
        // Both have to grow by the same time: the clock alone would look like one that was set, as
        // in turnClock.
        asleep->value += time;
        ann.clock.setAhead(ann.clock.ahead() + toSeconds(time));
        world.settle();
    }
    void turnClock(double days) {
        ann.clock.setAhead(ann.clock.ahead() + days * Date::secondsPerDay);
        world.settle();
    }
    // Makes today the day for cleaning up attachments, then has the daemon look at the age of
    // messages. The minute at the end gives both deletions time to finish before a test looks.
    void deleteOldMessages() {
        const auto now = static_cast<time_t>(ann.clock.wallTime().since1970);  // its weekday for files, too
        // tm_wday counts from 0 for Sunday and the preference from 1, so a Wednesday, 3, is
        // written as 4.
        ann.setPreference(kCHBTextAppBundleIdentifier, "TargetAttachmentCleanupDate",
                          std::localtime(&now)->tm_wday + 1);
        ann.post(keepMessagesChangedName);
        world.advance(1min);
    }

    // Initialised before the constructor's body runs, which hands it to Ann's programs. The tests
    // keep the same object, so a later change of its value reaches them without another call.
    const std::shared_ptr<TimeAsleep> asleep = std::make_shared<TimeAsleep>();
};

TEST_F(Fallback, WhatIsNotDeliveredGoesAsSMSInOrderAndArrivesOnceAlsoAfterARestart) {
    say(ann, bobsNumber, "delivered");
    bob.setFact(facts::wifi, false);
    // The texts are not in alphabetical order, so sending by GUID instead of by time would show.
    for (const char* text : {"z first", "a second"}) say(ann, bobsNumber, text);
    say(ann, bobsAddress, "to an address");
    const IMItem before = stored(ann, "z first");
    app(ann).leave();
    world.advance(100s);
    ann.reboot();
    // 100 s before the restart and 195 s after it make 295 s, just short of five minutes. The next
    // 10 s pass that limit, so the wait counts from the sending and does not begin again with the
    // restart.
    world.advance(195s);
    EXPECT_EQ(textsOn(bob), Texts{"delivered"});
    // Nothing of the daemon is running at this point, so it has to be started again in time for
    // the fallback.
    EXPECT_FALSE(parleydOf(ann).running());
    world.advance(10s);

    EXPECT_EQ(textsOn(bob), (Texts{"delivered", "z first", "a second"}));
    const IMItem after = stored(ann, "z first");
    // The fallback changes the row in place: the same row ID, the other service, and one flag
    // more.
    EXPECT_EQ(std::tie(after.rowID, after.service, after.flags),
              std::tuple(before.rowID, "SMS", before.flags | messageFlag::downgraded));
    const IMDChat chat = chatOn(ann, std::string("Quillet/45/") + bobsNumber);
    EXPECT_EQ(chat.properties.get(kCHBChatPropertyAutoDowngradedMessageCount, 0), 2);

    say(ann, bobsNumber, "sooner in this chat");
    // Two messages of this chat have already been downgraded, and now 28 s are enough where the
    // first ones needed five minutes.
    world.advance(28s);
    EXPECT_EQ(stored(bob, "sooner in this chat").service, "SMS");

    bob.setFact(facts::wifi, true);
    world.advance(2min);
    // The Quillet copies reach Bob only now. Those that he already has as SMS must not appear a
    // second time, while the one to an address, which had no SMS to go by, arrives for the first
    // time.
    EXPECT_EQ(textsOn(bob), (Texts{"delivered", "z first", "a second", "sooner in this chat", "to an address"}));
    EXPECT_NE(stored(ann, "sooner in this chat").timeDelivered, 0) << "by the receipt of its first copy";
    EXPECT_FALSE(parleydOf(ann).run([] { return jobs::find(Relaymoor::jobName); }));
    EXPECT_FALSE(helpersOf(ann).at(postwrightServiceName)->running());
}

TEST_F(Fallback, WhatAClockHasDatedThatRanAheadNeverGoesAsSMSAndExpiresAtOnce) {
    const Date right = world.engine.wallTime();
    world.engine.setWallTime(right.plusSeconds(Date::secondsPerDay));
    bob.setFact(facts::wifi, false);
    say(ann, bobsNumber, "to a number");
    app(ann).request(sendRequest, sendArguments(ann, bobsAddress,
                                                {.text = "expiring", .quilletOnlyMarker = IMItem::expiringMarker}));
    // From here on both messages carry a date a day in the future. An age reckoned from that date
    // would stay negative during the 11 minutes that follow.
    world.engine.setWallTime(right);
    world.advance(11min);
    EXPECT_EQ(stored(ann, "expiring"), IMItem());
    EXPECT_THAT(textsOn(bob), testing::IsEmpty());
    bob.setFact(facts::wifi, true);
    world.advance(1min);
    EXPECT_EQ(stored(bob, "to a number").service, "Quillet");
}

TEST_F(Fallback, AClockThatIsBehindForAMomentRedatesNothingThatHasArrived) {
    say(ann, bobsAddress, "early");
    const Date right = world.engine.wallTime();
    world.advance(1min);
    const MessageTime sent = stored(ann, "early").time;
    EXPECT_NE(stored(ann, "early").timeDelivered, 0);
    // The clock now shows a time 40 days before "early" was sent, and "behind" is sent under it.
    // The date that "early" was stored with has to survive this.
    world.engine.setWallTime(right.plusSeconds(-40 * Date::secondsPerDay));
    say(ann, bobsAddress, "behind");
    world.advance(2min);
    EXPECT_EQ(stored(ann, "early").time, sent);
}

TEST_F(Fallback, AClockThatIsSetGivesNoMessageUp) {
    // Zero is the plain case for comparison. In each round the messages wait four minutes without
    // a connection, well below the fifteen after which one is given up, so an error could come
    // only from the clock's jumps.
    for (const int days : {0, 1, -1, 365, -365}) {
        const std::string text = "before " + std::to_string(days), later = "after " + std::to_string(days);
        cut(ann);
        say(ann, bobsAddress, text);
        ann.clock.setAhead(days * Date::secondsPerDay);
        // "before" is dated by the right clock and "after" by the wrong one, so one of the two
        // looks far too old or too new whichever way the clock goes.
        say(ann, bobsAddress, later);
        world.advance(2min);
        ann.clock.setAhead(0);
        world.advance(2min);
        joinAll();
        world.advance(2min);
        for (const std::string& each : {text, later}) {
            EXPECT_EQ(stored(bob, each).text, each);
            EXPECT_THAT(errorsToldOf(each), testing::IsEmpty()) << each;
        }
    }
}

TEST_F(Fallback, AClockThatWasCorrectedByLessThanAMinuteAndIsThenSetGivesNoMessageUp) {
    // setAhead sets the whole offset and does not add to it. The clock goes from right to a
    // microsecond or half a minute ahead, and then to a year ahead, while the message has waited
    // about ten seconds.
    for (const double seconds : {1e-6, 30.0}) {
        const std::string text = std::to_string(seconds);
        say(ann, bobsAddress, "before " + text);
        cut(ann);
        ann.clock.setAhead(seconds);
        say(ann, bobsAddress, text);
        ann.clock.setAhead(365 * Date::secondsPerDay);
        world.advance(10s);
        EXPECT_THAT(errorsToldOf(text), testing::IsEmpty());
        ann.clock.setAhead(0);
        joinAll();
        world.advance(2min);
    }
}

TEST_F(Fallback, AClockThatIsSetWronglyTwiceGivesNoMessageUp) {
    say(ann, bobsAddress, "early");
    cut(ann);
    say(ann, bobsAddress, "fresh");
    // Each step moves the clock further from the last wrong value, not from the right one. By the
    // last check "fresh" has waited only some 30 seconds.
    for (const int days : {1, 365, 3650}) {
        ann.clock.setAhead(days * Date::secondsPerDay);
        world.advance(10s);
        EXPECT_EQ(stored(ann, "fresh").error, SendError::none) << days;
    }
}

TEST_F(Fallback, AClockThatIsSetGivesNoMessageUpAlsoOnAFullDiskOrAfterARestart) {
    constexpr double year = 365 * Date::secondsPerDay;
    say(ann, bobsAddress, "early");
    cut(ann);
    {
        // The trouble lasts as long as this object, so the clock jumps while nothing can be
        // written in Ann's folder, and the disk has room again before "late" is sent.
        const testDisk::Trouble full(ann.device.folder);
        ann.clock.setAhead(year);
        world.settle();
    }
    say(ann, bobsAddress, "late");
    // Killed before the second jump, so the daemon that ran under the first wrong time is not
    // there to see the clock change.
    parleydOf(ann).kill();
    ann.clock.setAhead(2 * year);
    world.advance(10s);
    EXPECT_EQ(stored(ann, "late").error, SendError::none);
    joinAll();
    world.advance(2min);
    EXPECT_EQ(textsOn(bob), (Texts{"early", "late"}));
}

TEST_F(Fallback, AClockThatWasWrongForAWhileMakesNothingOldAndNoDateChanges) {
    say(ann, bobsAddress, "early");
    ann.setPreference(kCHBTextAppBundleIdentifier, keepMessageForDaysKey, 30);
    // At -40 the message itself is dated beyond the 30 days once the clock is right again; at 40
    // it is "early" that looks too old while the clock is wrong. Neither may be deleted.
    for (const int days : {-40, 40}) {
        const std::string text = std::to_string(days);
        world.engine.setWallTime(world.engine.wallTime().plusSeconds(days * Date::secondsPerDay));
        say(ann, bobsAddress, text);
        const MessageTime sent = stored(ann, text).time;
        ann.post(keepMessagesChangedName);
        world.advance(1min);
        EXPECT_NE(stored(ann, "early"), IMItem()) << "a clock that is ahead makes nothing old";
        world.engine.setWallTime(world.engine.wallTime().plusSeconds(-days * Date::secondsPerDay));
        ann.post(keepMessagesChangedName);
        world.advance(1min);
        say(ann, bobsAddress, "after " + text);
        for (TestDevice* device : {&ann, &annsOther, &bob}) EXPECT_NE(stored(*device, text), IMItem()) << device->name;
        EXPECT_EQ(stored(ann, text).time, sent);
    }
}

TEST_F(Fallback, AClockThatIsAheadAlsoAfterARestartOrManySleepsMakesNothingOldForADay) {
    constexpr int sleeps = 40;
    ann.setPreference(kCHBTextAppBundleIdentifier, keepMessageForDaysKey, 30);
    say(ann, bobsAddress, "early");
    attach(app(ann), "draft", "content");
    world.settle();
    const Path draft = (**Chatterstore(ann.device).attachments.attachmentWithGUID("draft")).path;
    const timespec time{static_cast<time_t>(ann.clock.wallTime().since1970)}, both[]{time, time};
    // Gives the file its date from Ann's simulated clock, since the age of the draft is judged
    // against that clock.
    utimensat(AT_FDCWD, draft.c_str(), both, 0);
    // The events build on each other and the clock stays a year ahead throughout. Up to the last
    // check about 13.5 hours have gone by: 40 sleeps of 5 minutes, 10 hours of running and a
    // minute for each deletion.
    const std::pair<const char*, Task> events[] = {
        {"set", [&] { turnClock(365); }},
        {"sleeps",
         [&] {
             for (int count = 0; count < sleeps; ++count) sleepFor(5min);
         }},
        {"restarts", [&] { ann.reboot(); }},
        {"restarts again", [&] { ann.reboot(); }},
        {"sends", [&] { say(ann, bobsAddress, "later"); }},
        {"runs for hours", [&] { world.advance(10h); }},
    };
    for (const auto& [what, happens] : events) {
        happens();
        deleteOldMessages();
        ASSERT_NE(stored(ann, "early"), IMItem()) << what;
        ASSERT_TRUE(exists(draft)) << what;
    }
    // Brings the time since the clock was set to more than 28 hours, or over 25 without the
    // sleeps. Past a day the clock is believed: "early" is then a year old and goes, while
    // "later", sent under the new time, stays.
    world.advance(15h);
    say(ann, bobsAddress, "a day later");
    deleteOldMessages();
    EXPECT_EQ(stored(ann, "early"), IMItem()) << "so it is believed";
    EXPECT_FALSE(exists(draft));
    EXPECT_NE(stored(ann, "later"), IMItem());
}

TEST_F(Fallback, AMessageWaitsForItsNetworkOverASleep) {
    say(ann, bobsAddress, "early");
    cut(ann);
    for (const char* text : {"evening", "next evening"}) {
        say(ann, bobsAddress, text);
        // "evening" lies through both sleeps, 120 hours in all, with only seconds awake. The 16
        // minutes awake after the loop are what gives it up.
        sleepFor(60h);
        world.advance(10s);
        EXPECT_EQ(stored(ann, text).error, SendError::none);
    }
    world.advance(16min);
    EXPECT_EQ(stored(ann, "evening").error, SendError::timedOut);
}

TEST_F(Fallback, AMessageIsNoYoungerThanWhenItWasTakenWhateverItsSendersClockShows) {
    ann.clock.setAhead(Date::secondsPerDay);
    bob.setFact(facts::wifi, false);
    const Date sent = world.engine.wallTime();
    say(ann, bobsAddress, "from tomorrow");
    world.advance(48h);
    bob.setFact(facts::wifi, true);
    world.advance(1min);
    // The sender's clock would put the date a day off and the arrival two days off, so only the
    // time at which the message was taken passes within 60 seconds.
    EXPECT_LT(std::abs(dateFromNanoseconds(stored(bob, "from tomorrow").time).secondsSince(sent)), 60);
}

TEST_F(Fallback, ANumberWithoutAnAccountGetsSMSAtOnceAndNobodyHearsOfAFailure) {
    bob.setFact(facts::accountPhones, Array());
    // Posted without waiting in between, so the second is on its way before the first has been
    // answered, and the order must hold all the same.
    for (const char* text : {"one", "two"}) app(ann).post(sendRequest, sendArguments(ann, bobsNumber, {.text = text}));
    world.settle();
    EXPECT_EQ(textsOn(bob), (Texts{"one", "two"}));
    // The downgraded flag is absent: this message was not moved to SMS after a wait but went that
    // way from the start.
    EXPECT_EQ(stored(ann, "one").flags, messageFlag::finished | messageFlag::fromMe | messageFlag::sent);
    EXPECT_THAT(errorsToldOf("one"), testing::IsEmpty());
    EXPECT_THAT(textsOn(annsOther), testing::IsEmpty());

    ann.setPreference(quilletPreferencesDomain, smsFallbackEnabledKey, false);
    say(ann, bobsNumber, "refused");
    EXPECT_EQ(errorsToldOf("refused"), std::vector{SendError::noSuchRecipient});
    ann.setPreference(quilletPreferencesDomain, smsFallbackEnabledKey, true);
    // Longer than the five minutes after which an undelivered message would go as SMS, so
    // "refused" had its chance once the setting was back on.
    world.advance(6min);
    say(ann, bobsNumber, "three");
    world.advance(2s);
    EXPECT_EQ(textsOn(bob), (Texts{"one", "two", "three"})) << "a failure that was told is final";
}

TEST_F(Fallback, WhatIsUndeliveredGoesOnceThereIsASIMOrTheUserAllowsIt) {
    bob.setFact(facts::wifi, false);
    ann.setFact(facts::simStatus, "absent");
    say(ann, bobsNumber, "without a SIM");
    world.advance(6min);
    ann.setFact(facts::simStatus, "ready");
    world.advance(2s);
    EXPECT_EQ(textsOn(bob), Texts{"without a SIM"});

    ann.setPreference(quilletPreferencesDomain, smsFallbackEnabledKey, false);
    say(ann, bobsNumber, "not allowed");
    app(ann).leave();
    world.advance(6min);
    // The preference is written before the change is posted, so that whoever is woken by the post
    // reads the new value.
    ann.setPreference(quilletPreferencesDomain, smsFallbackEnabledKey, true);
    ann.post(smsFallbackChangedName);
    world.advance(2s);
    EXPECT_EQ(textsOn(bob), (Texts{"without a SIM", "not allowed"}));
}

TEST_F(Fallback, NeitherAGroupOfTwoNorTheUsersOwnNumberGetsSMS) {
    // The group has Bob's number as its one other member, which makes it look like a chat with
    // him. It still has to end in an error and not in an SMS.
    join(ann, "chatOfBoth", {bobsNumber});
    bob.setFact(facts::accountPhones, Array());
    say(ann, "chatOfBoth", "to a group");
    say(ann, annsNumber, "to herself");
    world.advance(6min);
    EXPECT_EQ(errorsToldOf("to a group"), std::vector{SendError::noSuchRecipient});
    for (const char* guid : {"to a group", "to herself"}) EXPECT_EQ(stored(ann, guid).service, "Quillet") << guid;
}

TEST_F(Fallback, AFileThatIsTooLargeForAnMMSIsStillWholeWhenTheFirstCopyArrives) {
    bob.setFact(facts::wifi, false);
    const std::string content(700'000, 'x');
    attach(app(ann), "card.vcf", content);
    app(ann).post(sendRequest, sendArguments(ann, bobsNumber, {.text = "large", .fileTransferGUIDs = {"card.vcf"}}));
    world.advance(6min);
    // The fallback was tried and failed. The Quillet copy is still waiting, and its arrival takes
    // this error away again.
    EXPECT_EQ(errorsToldOf("large"), std::vector{SendError::other});

    bob.setFact(facts::wifi, true);
    world.advance(2min);
    EXPECT_EQ(stored(ann, "large").error, SendError::none);
    // Compared byte for byte on both devices: the attempt at an MMS must leave the sender's own
    // file as it was.
    for (const TestDevice* device : {&ann, &bob}) EXPECT_TRUE(fileOf(*device, "large") == content) << device->name;
}

TEST_F(Fallback, WithoutANetworkAMessageToANumberGoesAsSMSAndAnyOtherIsGivenUp) {
    ann.setFact(facts::wifi, false);
    say(ann, bobsNumber, "to a number");
    say(ann, bobsAddress, "too late");
    world.advance(14min);
    say(ann, bobsAddress, "in time");
    EXPECT_THAT(errorsToldOf("too late"), testing::IsEmpty());
    // Makes 15 minutes and 2 seconds for "too late" but only 62 seconds for "in time", so just the
    // first is given up.
    world.advance(62s);
    EXPECT_EQ(errorsToldOf("too late"), std::vector{SendError::timedOut});
    ann.setFact(facts::wifi, true);
    world.advance(1min);
    EXPECT_EQ(textsOn(bob), (Texts{"to a number", "in time"}));
    EXPECT_FALSE(hasStandingJob(ann));

    ann.setFact(facts::wifi, false);
    // Stores the message anew without its error, which makes it one to be sent. The radio is off
    // at that moment, so it also has to wait for the network.
    app(ann).request("updateMessage:", {archive(IMItem{.guid = "too late"})});
    world.advance(1min);
    ann.setFact(facts::wifi, true);
    world.advance(1min);
    EXPECT_EQ(textsOn(bob).back(), "too late") << "it was sent again by hand";
}

TEST_F(Fallback, OneThatWasGivenUpOnItsWayLosesItsErrorWhenItArrives) {
    say(ann, bobsAddress, "first");
    cut(ann);
    say(ann, bobsAddress, "slow");
    world.advance(16min);
    EXPECT_EQ(stored(ann, "slow").error, SendError::timedOut);
    // The arrival has to clear the error in a new daemon, which can know of the message only from
    // what was stored.
    parleydOf(ann).kill();
    joinAll();
    world.advance(2min);
    EXPECT_EQ(textsOn(bob), (Texts{"first", "slow"}));
    EXPECT_EQ(stored(ann, "slow").error, SendError::none);
    EXPECT_TRUE(stored(ann, "slow").isSent());
}

TEST_F(Fallback, AnExpiringMessageGoesThreeMinutesAfterItWasSentOrPlayedUnlessItIsSaved) {
    for (const char* text : {"fleeting", "saved"})
        app(ann).request(sendRequest,
                         sendArguments(ann, bobsAddress, {.text = text, .quilletOnlyMarker = IMItem::expiringMarker}));
    // Two minutes on, the sender's copy is marked as expired but still there; it goes after three.
    // Bob's has not begun to run, as he has not played it yet.
    world.advance(125s);
    EXPECT_EQ(stored(ann, "fleeting").expireState, IMItem::expiredState);
    EXPECT_EQ(stored(bob, "fleeting").expireState, 0);
    for (const char* guid : {"fleeting", "saved"}) app(bob).request("markPlayedForMessageGUID:", {guid});
    app(bob).request("markSavedForMessageGUID:", {"saved"});
    app(bob).leave();
    parleydOf(bob).kill();

    world.advance(60s);
    for (const TestDevice* device : {&ann, &annsOther}) EXPECT_EQ(textsOn(*device), Texts{"saved"}) << device->name;
    EXPECT_EQ(app(ann).take("historicalMessageGUIDsDeleted:chatGUIDs:queryID:").at(0).at(0), Array{"fleeting"});
    // Bob's three minutes count from his playing it, 125 s after the sending: 60 + 115 = 175 s is
    // still too early, and 10 s more are enough, although his app has left and his daemon was
    // killed.
    world.advance(115s);
    EXPECT_EQ(textsOn(bob), (Texts{"fleeting", "saved"}));
    world.advance(10s);
    EXPECT_EQ(textsOn(bob), Texts{"saved"});
}

TEST_F(Fallback, AVerdictThatNoLongerHoldsChangesNothing) {
    say(ann, bobsNumber, "delivered");
    app(ann).request(sendRequest,
                     sendArguments(ann, bobsAddress, {.text = "saved", .quilletOnlyMarker = IMItem::expiringMarker}));
    app(ann).request("markSavedForMessageGUID:", {"saved"});
    ASSERT_EQ(stored(ann, "saved").expireState, IMItem::savedExpireState);
    const std::vector<IMItem> before = itemsOn(ann);
    // Hands the daemon verdicts that were overtaken: an SMS for a message already delivered, and
    // an expiry for one already saved. The results differ, but in each case the items must stay
    // equal to those taken before.
    inDaemon(ann, [](IMDaemon& daemon) {
        const auto about = [](const char* guid, const auto& entry) {
            return Dictionary{{guid, recordFields::encode(entry)}};
        };
        EXPECT_FALSE(*applyRoutes(daemon.hub, about("delivered", RouteEntry{smsServiceName}), SendError::none));
        EXPECT_TRUE(applyWatchdog(daemon.hub, about("delivered", WatchdogEntry{true})));
        EXPECT_TRUE(applyExpiry(daemon.hub, about("saved", ExpireEntry{IMItem::expiredState, true})));
    });
    EXPECT_EQ(itemsOn(ann), before);
}

TEST_F(Fallback, TheDaemonHasOldMessagesDeletedOnceADayAndPostsTheSetUpAgain) {
    ann.setPreference(kCHBTextAppBundleIdentifier, keepMessageForDaysKey, 1);
    say(ann, bobsAddress, "old");
    // Takes away what was posted so far, so that the count below covers only the 73 hours.
    app(ann).take("setupComplete:info:");
    world.advance(73h);
    EXPECT_THAT(textsOn(ann), testing::IsEmpty());
    EXPECT_EQ(app(ann).take("setupComplete:info:").size(), 2u);
    EXPECT_EQ(textsOn(bob), Texts{"old"});
}

}  // namespace
