/*
 * Checks when lumend starts, stays and leaves, and that no work is lost between its lives. Each
 * test gets its own Life, a world with the devices ann, annsTablet and bob, whose time passes only
 * as the test steps or advances it. A test makes requests through an app, changes facts such as
 * network, power, account or server limits, and lets time pass. It then looks at lumend's starts
 * and exits and at what has reached the other devices. Many of the times rest on one rule: an idle
 * lumend leaves 40 seconds after its last work.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <set>

#include "platform/database/Database.h"
#include "platform/launch/NotifyName.h"
#include "platform/power/PowerFacts.h"
#include "platform/queues/FreeSpace.h"
#include "platform/queues/Semaphore.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/LockFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/testing/TestDisk.h"
#include "tests/photos/PhotoWorld.h"

using namespace glimvar;

namespace {

using Texts = std::vector<std::string>;

struct Life : testing::Test, PhotoWorld {
    // Replaces the whole bag, so an empty one lifts every limit that was set before.
    void setLimits(PhotoDevice& at, const Dictionary& bag) {
        at.device.setFact(facts::serverBags, Dictionary{{"0", bag}});
    }
    // The device must already know the photo, since the result of find is used unchecked. Only the
    // first asset counts.
    bool hasFile(PhotoDevice& at, const std::string& photo) { return !at.find(photo)->assets[0].path.empty(); }
};

TEST_F(Life, ComesAndGoesByItself) {
    ann.device.setFact(facts::wifi, false);
    ann.device.setFact(facts::cellularData, true);
    const std::string photo = ann.addToStream();
    // The two checks enclose the 40 seconds of idle time: lumend still runs at 39 and has left at
    // 41.
    world.advance(39s);
    EXPECT_TRUE(ann.lumend.running());
    world.advance(2s);
    EXPECT_EQ(ann.lumend.exitStatuses(), (std::vector{0, 0}));
    EXPECT_EQ(ann.jobs(), (Texts{"pluggedin", "wakeup"}));
    EXPECT_TRUE(ann.device.log->contains("Retrieved push tokens <private>."));

    ann.device.reboot();
    world.advance(1h);
    // Two of the three starts are the lives that ended above, so at most one is left for the
    // tablet and the reboot together.
    EXPECT_EQ(ann.lumend.starts() + annsTablet.lumend.starts(), 3);
    ann.device.setFact(facts::wifi, true);
    world.advance(7 * 24h);
    EXPECT_EQ(annsTablet.library(), Texts{photo});
    EXPECT_EQ(ann.library(), Texts{photo});
    // Two more than before: once wifi is back, the photo costs two starts in a whole week, and no
    // job stays behind.
    EXPECT_EQ(ann.lumend.starts() + annsTablet.lumend.starts(), 5);
    EXPECT_EQ(ann.jobs().size() + annsTablet.jobs().size(), 0u);
}

TEST_F(Life, ADeviceThatWasOffWhenItGotItsAccountHasTheStreamAfterItsStart) {
    PhotoDevice desk(*this, "Desk", "");
    const std::string photo = ann.addToStream();
    world.advance(1min);
    // The account is set during the reboot, so no running program sees it change. The start itself
    // has to notice it.
    desk.device.reboot([&] { *Facts(desk.device.device).set(facts::accountName, "ann@example.com"); });
    world.advance(1min);
    EXPECT_EQ(desk.library(), Texts{photo});
    const int starts = desk.lumend.starts();
    // Nothing has changed this time, so this reboot must not start lumend.
    desk.device.reboot();
    world.advance(1h);
    EXPECT_EQ(desk.lumend.starts(), starts);
}

TEST_F(Life, AnswersNobodyBeforeTheFirstUnlock) {
    bob.device.setFact(facts::lockState, facts::bagLocked);
    bob.device.reboot();
    int answers = 0;
    bob.app.run([&] {
        // The connection is kept in the program because the answer comes long after this function
        // has returned.
        keepInProgram(kondu::Connection::toService(kMSKonduServiceName, Program::current().mainQueue))
            ->remote<MSDaemonProtocols>()
            ->isBusyCompletionBlock([&](bool, const Error& error) { answers += !error; });
    });
    world.advance(1h);
    EXPECT_EQ(answers, 0);
    bob.device.setFact(facts::lockState, facts::bagUnlocked);
    // No time is advanced after the unlock: the request that has waited for an hour is itself
    // answered.
    EXPECT_EQ(answers, 1);
}

TEST_F(Life, StaysForRetriesThatAreNearAndLeavesTheLaterOnesToAJob) {
    cut(ann.device);
    const std::string album = ann.createAlbum();
    world.advance(25min);
    // The count is still 2 after 25 minutes of failed attempts, so the near retries were made
    // without a new start for each.
    EXPECT_EQ(ann.lumend.starts(), 2);
    EXPECT_EQ(*ann.ask(kMSGAIsInRetryStateFn), Value(true));
    world.advance(24h);
    EXPECT_FALSE(ann.lumend.running());
    // By now the retries are far apart and lumend leaves between them. The bound keeps it from
    // being started for each short wait.
    EXPECT_LT(ann.lumend.starts(), 16);
    joinAll();
    world.advance(24h);
    EXPECT_TRUE(annsTablet.find(album));
}

TEST_F(Life, WaitsForThePasswordWithOneAlert) {
    ann.device.setFact(facts::accountNeedsPassword, true);
    const std::string photo = ann.addToStream();
    ann.createAlbum();
    world.advance(3h);
    // Unlike a missing network, a missing password keeps lumend running. Two pieces of work wait
    // here, one for each realm, and share a single alert.
    EXPECT_TRUE(ann.lumend.running());
    EXPECT_EQ(ann.alerts->shown.size(), 1u);
    EXPECT_EQ(annsTablet.library(), Texts{});
    ann.device.setFact(facts::accountNeedsPassword, false);
    world.advance(1min);
    EXPECT_EQ(annsTablet.library(), Texts{photo});
    EXPECT_EQ(annsTablet.published(Realm::albums).size(), 1u);
    EXPECT_FALSE(ann.lumend.running());
}

TEST_F(Life, AsksForThePasswordAgainAfterARestartUnlessTheUserHasAnswered) {
    const auto alertsUntilRestart = [&](bool answers) {
        ann.device.setFact(facts::accountNeedsPassword, true);
        ann.createAlbum();
        world.advance(1min);
        if (answers) ann.alerts->answer(UserAlert::Answer::defaultButton);
        // Lets the answer be handled before the reboot ends the program.
        world.settle();
        ann.device.reboot();
        world.advance(5min);
        // Taking the list out leaves it empty, so the second call counts from 0 again.
        const std::size_t shown = std::exchange(ann.alerts->shown, {}).size();
        ann.device.setFact(facts::accountNeedsPassword, false);
        world.advance(5min);
        return shown;
    };
    EXPECT_EQ(alertsUntilRestart(true), 1u);
    // An answered alert is not repeated after the restart, which leaves 1. An open one is lost
    // with the program and shown again, which makes 2.
    EXPECT_EQ(alertsUntilRestart(false), 2u);
}

TEST_F(Life, APasswordGivenWithoutNetworkLeavesOnlyTheNetworkToWaitFor) {
    ann.device.setFact(facts::accountNeedsPassword, true);
    const std::string album = ann.createAlbum();
    ann.device.setFact(facts::wifi, false);
    ann.device.setFact(facts::accountNeedsPassword, false);
    world.advance(1h);
    // If lumend still thought that the password was missing, it would go on running, as it does in
    // the tests above.
    EXPECT_FALSE(ann.lumend.running());
    ann.device.setFact(facts::wifi, true);
    world.advance(1min);
    EXPECT_TRUE(annsTablet.find(album));
}

// The service pushes to the other devices only.
TEST_F(Life, WhatAnAcceptedAlbumHoldsComesThoughWorkStopsRightAfterTheAnswer) {
    // The pointer is shared with each program on the device, so a later change of space also
    // reaches those already running.
    const auto disk = std::make_shared<DiskTrouble>(DiskTrouble{INT64_MAX});
    bob.device.publishInEachProgram<DiskTrouble>(disk);
    const std::string album = ann.createAlbum(), photo = ann.addPhoto(album);
    ann.invite(album, "bob@example.com");
    world.advance(1min);
    const Model model = bob.app.run([] { return Client().model(Realm::albums); });
    *bob.app.run([&] { return Client().result(kMSGAModelSubscribeToAlbumWithGUIDFn, {{kMSGAAlbumGUIDKey, album}}); });
    // Stops at the first moment when the subscription has left the queue, before the content of
    // the album has come.
    ASSERT_TRUE(stepUntil([&] { return !model.hasEnqueuedActivities(); }));
    disk->space = 0;
    world.advance(1h);
    // Without this the test could pass although the photo had come before the disk was full.
    ASSERT_FALSE(bob.find(photo));
    // Bob's lumend must have kept for itself that the content is still outstanding, and fetch it
    // within a day.
    disk->space = INT64_MAX;
    world.advance(24h);
    EXPECT_TRUE(bob.find(photo));
}

TEST_F(Life, APhotoThatAClockHasHeldBackWhichRanAheadGoesOnceThatIsSetRight) {
    setLimits(ann, {{quotaKey, 0}});
    const Date right = world.engine.wallTime();
    world.engine.setWallTime(right.plusSeconds(10 * Date::secondsPerDay));
    const std::string photo = ann.addToStream();
    setLimits(ann, {});
    // The hold was dated by the fast clock and now lies more than ten days ahead. It has to be
    // recognized as impossible, or the photo would wait that long.
    world.engine.setWallTime(right);
    *ann.ask(kMSGARetryOutstandingActivitiesFn);
    world.advance(1min);
    EXPECT_EQ(annsTablet.library(), Texts{photo});
}

TEST_F(Life, WhatAClockHasDatedThatRanAheadCountsForTheQuotaNoLongerThanADay) {
    setLimits(ann, {{quotaKey, 1}});
    const Date right = world.engine.wallTime();
    world.engine.setWallTime(right.plusSeconds(10 * Date::secondsPerDay));
    ann.addToStream();
    world.engine.setWallTime(right);
    // The first photo is dated ten days ahead and uses up the quota of 1. After 25 hours it must
    // no longer count, although its date has not come yet.
    world.advance(25h);
    ann.addToStream();
    EXPECT_EQ(annsTablet.library().size(), 2u);
}

TEST_F(Life, TheQuotaHoldsAPhotoBackAndAlertsOnlyForMoreThanADay) {
    for (const int hours : {23, 25}) {
        setLimits(ann, {{quotaKey, 0}, {quotaRetryKey, hours * 3600}});
        const std::size_t before = annsTablet.library().size();
        ann.addToStream();
        // The limit is lifted at once, so only the hold already noted keeps the photo back, for
        // the full 23 or 25 hours.
        setLimits(ann, {});
        // Looks one minute before and one minute after the end of the hold.
        world.advance(1h * hours - 1min);
        EXPECT_EQ(annsTablet.library().size(), before);
        world.advance(2min);
        EXPECT_EQ(annsTablet.library().size(), before + 1);
    }
    // The hold of 23 hours shows no alert. That of 25 hours does, and its little more than one day
    // is rounded up to 2.
    ASSERT_EQ(ann.alerts->shown.size(), 1u);
    EXPECT_EQ(ann.alerts->shown[0].message, "Uploads will go on in 2 days.");
}

// An alert goes with its program.
TEST_F(Life, StaysUntilTheUserHasAnsweredTheAlertOfTheQuota) {
    setLimits(ann, {{quotaKey, 0}, {quotaRetryKey, 48 * 3600}});
    ann.addToStream();
    world.advance(12h);
    // An hour without network lets lumend leave, but here the alert is still open, and leaving
    // would take it away.
    EXPECT_TRUE(ann.lumend.running());
    ann.alerts->answer(UserAlert::Answer::defaultButton);
    world.advance(31min);
    EXPECT_FALSE(ann.lumend.running());
}

TEST_F(Life, APhotoBeyondTheQuotaHoldsUpNoRemoval) {
    const std::string early = ann.addToStream();
    setLimits(ann, {{quotaKey, 0}});
    const std::string late = ann.addToStream(), later = ann.addToStream();
    *ann.withClient([&](Client& client) { return client.deleteAssetCollections({{.GUID = early}, {.GUID = late}}); });
    EXPECT_EQ(annsTablet.published(Realm::stream), Texts{});
    setLimits(ann, {});
    world.advance(25h);
    EXPECT_EQ(annsTablet.published(Realm::stream), Texts{later + " " + later});
    // Only the file of the later photo is left at the service: that of the early one is deleted,
    // and that of the late one has not stayed there.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(ether.stateFolder / "files"), {}), 1);
}

TEST_F(Life, APauseHoldsTheStreamAndTheProgramForAMinute) {
    ann.callStream([](MSDaemonProtocols& lumend) { lumend.pauseForUUID({}); });
    world.settle();
    ann.addToStream();
    world.advance(59s);
    EXPECT_EQ(annsTablet.library().size(), 0u);
    world.advance(2s);
    EXPECT_EQ(annsTablet.library().size(), 1u);
    // The photo went about 60 seconds after the pause. With 40 idle seconds that makes 100, and
    // the clock now stands at 102.
    world.advance(41s);
    EXPECT_EQ(ann.lumend.exitStatuses(), (std::vector{0, 0}));
}

TEST_F(Life, OnBatteryDownloadsFollowTheBudget) {
    const std::string album = shareAlbum();
    bob.device.setFact(facts::externalPower, false);
    EXPECT_TRUE(hasFile(bob, ann.addPhoto(album))) << "for a minute after a push";

    // Both times are 0, so neither a push nor an app that has gone allows downloads on battery.
    setLimits(bob, {{kMSSSCKMaxActiveTimeAfterPush, 0}, {kMSSSCKMaxActiveTimeAfterLossOfForeground, 0}});
    const std::string first = ann.addPhoto(album);
    world.advance(1h);
    // Having nothing it may fetch, lumend must not stay for the photo either.
    EXPECT_FALSE(hasFile(bob, first) || bob.lumend.running());
    bob.device.setFact(facts::externalPower, true);
    world.advance(3s);
    EXPECT_TRUE(hasFile(bob, first));

    // Two apps are in front, and one stops pinging.
    bob.device.setFact(facts::externalPower, false);
    const auto ping = [&] { bob.app.run([] { keepInProgram(std::make_shared<Client>())->pingInForeground(); }); };
    ping();
    world.advance(5s);
    ping();
    world.advance(5s);
    // The first ping is now 10 seconds old and no longer counts, but the second, 5 seconds old,
    // still does. Five seconds later it has run out too.
    EXPECT_TRUE(hasFile(bob, ann.addPhoto(album)));
    world.advance(5s);
    EXPECT_FALSE(hasFile(bob, ann.addPhoto(album)));
}

TEST_F(Life, EachEventAllowsDownloadsForItsOwnTimeAlsoInALaterLife) {
    struct Case {
        const char* limit;
        Task event;
    };
    const std::string album = shareAlbum(), photo = ann.addPhoto(album);
    const auto refresh = [&](bool resets) {
        *bob.ask(kMSGAModelRefreshContentOfAlbumWithGUIDFn, {{kMSGAResetSyncKey, resets}});
    };
    // Deletes the file and asks for it again, so that the same photo can show at different times
    // whether downloads are allowed.
    const auto fetches = [&] {
        std::filesystem::remove(bob.find(photo)->assets[0].path);
        *bob.ask(kMSGAModelRetrieveAssetsFromAssetCollectionsWithGUIDs,
                 {{kMSGAAssetCollectionGUIDsKey, Array{photo}}, {kMSGAAssetTypeFlagsKey, int{MSAsset::picture}}});
        return hasFile(bob, photo);
    };
    // A program of its own, because one of the events kills it, while bob.app has to go on asking.
    TestProgram& photosApp = bob.device.client({.identifier = "photos", .entitlements = {{accessEntitlement, true}}});
    const Case cases[] = {
        {kMSSSCKMaxActiveTimeAfterPush, [&] { ann.comment(photo); }},
        {kMSSSCKMaxActiveTimeAfterLossOfForeground,
         [&] {
             photosApp.run([] { keepInProgram(std::make_shared<Client>())->pingInForeground(); });
             world.settle();
             photosApp.kill();
             // A ping counts for 8 seconds. Only then is the foreground lost, and the 100 seconds
             // begin.
             world.advance(8s);
         }},
        {kMSSSCKMaxActiveTimeAfterGlobalResetSync, [&] { refresh(true); }},
    };
    bob.device.setFact(facts::externalPower, false);
    for (const Case& each : cases) {
        SCOPED_TRACE(each.limit);
        Dictionary limits{{kMSSSCKMaxActiveTimeAfterPush, 0},
                          {kMSSSCKMaxActiveTimeAfterLossOfForeground, 0},
                          {kMSSSCKMaxActiveTimeAfterGlobalResetSync, 0}};
        // The other two stay at 0, so no event but the one under test can allow the download.
        limits[each.limit] = 100;
        setLimits(bob, limits);
        refresh(false);
        each.event();
        // Longer than the 40 seconds after which an idle lumend leaves, so its next life has to
        // know how much of the 100 seconds remains: 1 now, and none after 2 more.
        world.advance(99s);
        EXPECT_TRUE(fetches());
        world.advance(2s);
        EXPECT_FALSE(fetches());
    }
}

TEST_F(Life, ATimeForDownloadsBelongsToOnePerson) {
    setLimits(ann, {{kMSSSCKMaxActiveTimeAfterPush, 0}});
    ann.device.setFact(facts::externalPower, false);
    ann.app.run([] { keepInProgram(std::make_shared<Client>())->pingInForeground(); });
    // The ping has run out after 8 seconds. What still allows downloads is the time after the loss
    // of the foreground, which is not limited here.
    world.advance(9s);
    ann.device.setFact(facts::accountName, "bob@example.com");
    bob.addToStream();
    // The time was given to Ann. Bob's photo must not be fetched with it, though it is the same
    // device.
    EXPECT_EQ(ann.library(), Texts{});
    ann.device.setFact(facts::accountName, "ann@example.com");
    const std::string photo = annsTablet.addToStream();
    // Back in her account, Ann still has the rest of her time.
    EXPECT_EQ(ann.library(), Texts{photo});
}

TEST_F(Life, WhatIsInFocusComesFirst) {
    const std::string album = shareAlbum(), other = shareAlbum();
    cut(bob.device);
    const std::string photos[] = {ann.addPhoto(album), ann.addPhoto(album), ann.addPhoto(other)};
    // On battery, and with no time after a push, Bob learns of the three photos but fetches no
    // file. All three are then waiting when the focus is set.
    bob.device.setFact(facts::externalPower, false);
    setLimits(bob, {{kMSSSCKMaxActiveTimeAfterPush, 0}});
    joinAll();
    const Model model = bob.app.run([] { return Client().model(Realm::albums); });
    ASSERT_EQ(model.downloadCount(), 3u);
    *bob.ask(kMSGASetFocusAlbumFn, {{kMSGAAlbumGUIDKey, other}});
    *bob.ask(kMSGAModelSetFocusAssetCollectionGUIDFn, {{kMSGAAssetCollectionGUIDKey, photos[1]}});
    bob.app.run([] { *Facts().set(facts::externalPower, true); });
    std::vector<int> order;
    // Notes each photo the first time it has a file, which gives the order of the downloads.
    EXPECT_TRUE(stepUntil([&] {
        for (const int number : {0, 1, 2})
            if (!model.find(photos[number])->assets[0].path.empty() && !std::ranges::count(order, number))
                order.push_back(number);
        return order.size() == 3;
    }));
    // First the photo in focus, then the one in the album in focus, and last the one that is in
    // neither.
    EXPECT_EQ(order, (std::vector{1, 2, 0}));
}

TEST_F(Life, DevelopmentPushWakesItToo) {
    annsTablet.device.setPreference(preferenceDomain, "UseDevelopmentPush", true);
    annsTablet.device.reboot();
    // Started by hand so that it runs once with the new preference.
    annsTablet.lumend.start();
    world.advance(1min);
    // It must have left by itself, or the photo below would not show that a push wakes it.
    ASSERT_FALSE(annsTablet.lumend.running());
    EXPECT_TRUE(annsTablet.device.log->contains("Listening to dev push notifications"));
    const std::string photo = ann.addToStream();
    EXPECT_EQ(annsTablet.library(), Texts{photo});
}

TEST_F(Life, EachPingAnswersTheOneBeforeAndTheLastIsAnsweredWhenTheFocusEnds) {
    const Instant start = world.engine.now();
    const auto answers = std::make_shared<std::vector<Duration>>();
    // The plain pointer stays valid because the program keeps the connection.
    const auto lumend = bob.app.run([] {
        return keepInProgram(kondu::Connection::toService(kMSGAServiceName, Program::current().mainQueue)).get();
    });
    const auto ping = [&](bool inFront, Duration pause) {
        bob.app.run([&] {
            lumend->send({{kMSGAFunctionNameKey, kMSGASetIsUIForegroundFn},
                          {kMSGAPersonIDKey, signedInPersonID()},
                          {kMSGAIsUIForegroundKey, inFront}},
                         [this, answers, start](const auto& reply) {
                             // Only real answers are noted, each with the time since the start. A
                             // reply that is an error is left out.
                             if (reply) answers->push_back(world.engine.now() - start);
                         });
        });
        world.advance(pause);
    };
    ping(true, 5s);
    ping(true, 35s);
    ping(false, 39s);
    // The first ping is answered by the second at 5 seconds. The second has no follower and is
    // answered when its 8 seconds are over, at 13. The last one, at 40, says that the app is not
    // in front and adds no answer.
    EXPECT_EQ(*answers, (std::vector<Duration>{5s, 13s}));
    // The last request came at 40 seconds, so lumend leaves at 80: it still runs at 79 and is gone
    // at 81.
    EXPECT_TRUE(bob.lumend.running());
    world.advance(2s);
    EXPECT_FALSE(bob.lumend.running());
}

TEST_F(Life, TheAlbumsSayEveryThreeSecondsThatTheyAreBusy) {
    cut(bob.device);
    const Instant start = world.engine.now();
    const auto posts = std::make_shared<std::vector<Duration>>();
    bob.app.run([&] {
        keepInProgram(NotifyName(kMSGAStabilizedIdleStateDidChangeNotification)
                          .observe(Program::current().mainQueue,
                                   [this, posts, start] { posts->push_back(world.engine.now() - start); }));
    });
    bob.createAlbum();
    world.advance(8s);
    EXPECT_EQ(*bob.ask(kMSGAModelIsBusyFn), Value(true));
    joinAll();
    world.advance(30s);
    // The first three are three seconds apart. The network is back at 8, and the last post comes
    // at 9 instead of 10, as it tells that the work has ended.
    EXPECT_EQ(*posts, (std::vector<Duration>{1s, 4s, 7s, 9s}));
}

TEST_F(Life, WorkWaitsForSpaceAndNeverGoesOutUnderAnotherAccount) {
    const auto disk = std::make_shared<DiskTrouble>();
    ann.device.publishInEachProgram<DiskTrouble>(disk);
    const std::string album = ann.createAlbum();
    // The answer 1 shows that the default DiskTrouble leaves too little space, so the album is
    // still waiting.
    EXPECT_EQ(*ann.ask(kMSGAModelActivityIsThrottledByLackOfDiskSpaceFn), Value(1));
    world.advance(1h);
    EXPECT_EQ(ann.lumend.starts(), 2);

    disk->space = INT64_MAX;
    // There is room now, but the album belongs to Ann. In two days it may go neither to Bob nor
    // out in his name.
    ann.device.setFact(facts::accountName, "bob@example.com");
    world.advance(48h);
    EXPECT_FALSE(bob.find(album) || annsTablet.find(album) || ann.find(album));
    ann.device.setFact(facts::accountName, "ann@example.com");  // which starts it
    EXPECT_TRUE(world.advanceUntil([&] { return annsTablet.lumend.running(); }, 1s));
    world.settle();
    EXPECT_TRUE(annsTablet.find(album));
}

TEST_F(Life, AJobForTomorrowHoldsNothingBackThatCanGoToday) {
    const auto disk = std::make_shared<DiskTrouble>(DiskTrouble{1});
    bob.device.publishInEachProgram<DiskTrouble>(disk);
    ann.addPhoto(shareAlbum());  // it has no room there before tomorrow
    world.advance(1min);
    // Two kinds of work now wait on this device: the photo for space and the new album for a
    // network.
    bob.device.setFact(facts::wifi, false);
    const std::string album = bob.createAlbum();
    world.advance(1min);
    // Only a job can bring lumend back from here, and the one for the photo would come too late.
    ASSERT_FALSE(bob.lumend.running());
    bob.device.setFact(facts::cellularData, true);  // not enough for the stream, whose job would bring lumend as well
    world.advance(1min);
    EXPECT_TRUE(bob.find(album)->isPublished);
}

TEST_F(Life, WhatIsQueuedWhileAWriteFailsGoesAlsoAfterACrash) {
    ann.device.setFact(facts::wifi, false);
    world.advance(1min);
    // Both engines ask for a job when they start, and the request does once more.
    const testDisk::Trouble passing(ann.device.device.libraryFolder() / "Jobs", testDisk::Trouble::full, 0, 3);
    const Item photo = ann.newPhoto();
    // Queues the same photo on each call, so a second attempt may repeat what the first has
    // already stored.
    const auto add = [&] {
        return ann.withClient([&](Client& client) { return client.enqueueAssetCollections({photo}); });
    };
    // The second attempt is made only if the first is refused, as an app would do it. Once one is
    // accepted, the photo must not be lost.
    EXPECT_TRUE(add() || add());
    // Killed at once, so that nothing kept only in memory can help.
    ann.lumend.kill();
    ann.device.setFact(facts::wifi, true);
    world.advance(1h);
    EXPECT_EQ(annsTablet.library(), Texts{photo.GUID});
}

TEST_F(Life, APhotoThatCannotBeOpenedJustNowIsNotRefused) {
    ann.device.setFact(facts::wifi, false);
    const std::string photo = ann.addToStream();
    const Path folder = ann.device.device.libraryFolder() / "Photos" / photo, aside = folder.native() + ".aside";
    std::filesystem::rename(folder, aside);
    // Opening a link to itself fails with too many levels of links, not with a missing file. The
    // photo must not be taken for deleted.
    std::filesystem::create_symlink(folder, folder);  // which leads nowhere
    ann.device.setFact(facts::wifi, true);
    // The upload is tried during this minute, while the folder cannot be opened.
    world.advance(1min);
    std::filesystem::remove(folder);
    std::filesystem::rename(aside, folder);
    world.advance(1h);
    EXPECT_EQ(annsTablet.library(), Texts{photo});
}

TEST_F(Life, PhotosWaitWhileTheirLibraryIsAway) {
    for (const bool leavesAnEmptyFolder : {false, true}) {
        ann.device.setFact(facts::wifi, false);
        const std::string photo = ann.addToStream();
        const Path library = ann.device.device.libraryFolder() / "Photos", aside = library.native() + ".aside";
        std::filesystem::rename(library, aside);
        // With an empty folder in its place the library seems to be there, and only the photos
        // seem to be gone.
        if (leavesAnEmptyFolder) std::filesystem::create_directory(library);
        ann.device.setFact(facts::wifi, true);
        world.advance(1min);
        // Removes the empty folder, or does nothing if there is none. It would throw if anything
        // had been written there meanwhile.
        std::filesystem::remove(library);
        std::filesystem::rename(aside, library);
        world.advance(1h);
        // Counts only the photo of this round, since that of the first is in the library as well.
        EXPECT_EQ(std::ranges::count(annsTablet.library(), photo), 1) << leavesAnEmptyFolder;
    }
}

TEST_F(Life, ItIsStartedAgainUntilItCanReadItsStore) {
    ann.device.setFact(facts::wifi, false);
    const std::string photo = ann.addToStream();
    world.advance(1min);
    ASSERT_FALSE(ann.lumend.running());
    {
        // The trouble lasts until the end of this block. Wifi starts lumend while its store cannot
        // be read.
        const testDisk::Trouble trouble(ann.device.folder / "Store");
        ann.device.setFact(facts::wifi, true);
        world.advance(2min);
    }
    // Status 1 marks a life that failed. No event follows, so the start that sends the photo must
    // come from that failure.
    EXPECT_EQ(ann.lumend.exitStatuses().back(), 1);
    world.advance(2min);
    EXPECT_EQ(annsTablet.library(), Texts{photo});
}

TEST_F(Life, OnAFullDiskItIsNotStartedAgainAndAgain) {
    ann.device.setFact(facts::wifi, false);
    const std::string album = ann.createAlbum();
    std::optional<testDisk::Trouble> full(std::in_place, ann.device.folder);
    const int before = ann.lumend.starts();
    world.advance(24h);
    // With no free space for a day, at most one start is allowed, however often it would fail.
    EXPECT_LE(ann.lumend.starts() - before, 1);
    // Wifi comes back before there is space, so the work must survive a start on a full disk.
    ann.device.setFact(facts::wifi, true);
    full.reset();
    world.advance(1h);
    EXPECT_TRUE(annsTablet.find(album));
}

TEST_F(Life, ADamagedStoreIsNotTriedAgainEachMinute) {
    const Path store = ann.device.folder / "Store/Glimvar";
    // Each file keeps its name but gets 100,000 bytes that are no database. The store can be
    // opened, but it makes no sense.
    for (const std::filesystem::directory_entry& file : std::filesystem::directory_iterator(store))
        if (file.is_regular_file()) *replaceFile(file, Bytes(100'000, 7));
    ann.device.reboot();
    EXPECT_FALSE(ann.ask(kMSGAModelSetPublicAccessEnabledFn));
    world.advance(1h);
    // Status 0, unlike the 1 for a store that cannot be read, since another start would find the
    // same damage.
    EXPECT_EQ(ann.lumend.exitStatuses().back(), 0);
    EXPECT_FALSE(ann.lumend.running());
}

TEST_F(Life, ANewAccountServerLeavesThePersonHisAlbumsHisStreamAndWhatWaits) {
    struct Case {
        const char* server;
        Array furtherAddresses;
        bool isStoreOfEarlierVersion;  // which does not say whose all that is
    };
    const Case cases[] = {{"the first", {"ann@work.example"}, true},
                          {"anew", {"ann@work.example"}, true},
                          {"anew, without that address", {}, false}};
    const std::string album = shareAlbum();
    std::set<std::string> photos{ann.addToStream()};
    for (const Case& c : cases) {
        SCOPED_TRACE(c.server);
        // Shared and known to all before wifi goes. Its deletion then waits, like the new photo,
        // through the change of the server.
        const std::string removed = ann.addPhoto(album);
        const Path copy = annsTablet.find(removed)->assets[0].path;
        ASSERT_TRUE(exists(copy));
        ann.device.setFact(facts::wifi, false);
        photos.insert(ann.addToStream());
        *ann.ask(kMSGAModelDeleteAssetCollectionWithGUIDFn, {{kMSGAAssetCollectionGUIDKey, removed}});
        // Gives lumend time to leave before its store is changed from outside.
        world.advance(1min);
        for (PhotoDevice* device : {&ann, &annsTablet}) {
            const Path store = device->device.device.folder / "Store/Glimvar/glimvar.sqlite";
            if (c.isStoreOfEarlierVersion)
                *sql::Database::open(store, {})->run("DELETE FROM setting WHERE key = 'account'");
            // Both facts change in one call, so that no program sees the new server with the old
            // addresses. The account name stays the same in all three cases.
            device->app.run([&] {
                *Facts().change({{&facts::accountIdentifier, c.server}, {&facts::accountEmails, c.furtherAddresses}});
            });
        }
        ann.device.setFact(facts::wifi, true);
        world.advance(1min);
        for (PhotoDevice* device : {&ann, &annsTablet, &bob})
            EXPECT_TRUE(device->find(album) && !device->find(removed));
        // The deletion reached the tablet under the new server and removed its file as well, not
        // just the entry.
        EXPECT_FALSE(exists(copy));
        EXPECT_EQ(annsTablet.library(), Texts(photos.begin(), photos.end()));  // each once
        EXPECT_EQ(ann.published(Realm::stream).size(), photos.size());
        EXPECT_TRUE(ann.find(album)->isMine);
    }
}

TEST_F(Life, AJobThatWouldComeTooEarlyIsReplaced) {
    const auto disk = std::make_shared<DiskTrouble>(DiskTrouble{INT64_MAX});
    ann.device.publishInEachProgram<DiskTrouble>(disk);
    ann.device.setFact(facts::wifi, false);
    ann.createAlbum();
    world.advance(1min);
    // The job left behind waits for a network. With no space left that would be too early, so the
    // request has lumend look again and put a later job in its place.
    disk->space = 0;
    *ann.ask(kMSGAIsInRetryStateFn);
    world.advance(1min);
    const int starts = ann.lumend.starts();
    ann.device.setFact(facts::wifi, true);
    world.advance(23h);
    // If the old job were still there, wifi would have started lumend at once.
    EXPECT_EQ(ann.lumend.starts(), starts);
}

TEST_F(Life, ARequestAtTheMomentOfTheExitReachesTheNextLife) {
    // One nanosecond before the idle time ends and exactly at its end: lumend may still be there
    // or just be leaving.
    for (const Duration time : {40s - 1ns, Duration(40s)}) {
        *ann.ask(kMSGARetryOutstandingActivitiesFn);
        const std::string album = "album-" + std::to_string(time.count());
        *ann.withClient([&](Client& client) {
            *client.request(kMSGAIsInRetryStateFn);
            // Nobody signals this semaphore, so the wait lasts the full time. The same client then
            // asks again, on the connection it already has.
            Semaphore().wait(time);
            return client.request(kMSGAModelAddAlbumFn,
                                  {{kMSGAAlbumKey, Dictionary{{"GUID", album}, {"name", "Late"}}}});
        });
        EXPECT_TRUE(annsTablet.find(album));

        // The same for the stream, which has its own adapter. The photo must arrive once, neither
        // lost with the old life nor sent in both.
        const Item photo = ann.newPhoto();
        *ann.ask(kMSGARetryOutstandingActivitiesFn);
        *ann.withClient([&](Client& client) {
            *client.isStreamBusy();
            Semaphore().wait(time);
            return client.enqueueAssetCollections({photo});
        });
        EXPECT_EQ(std::ranges::count(annsTablet.library(), photo.GUID), 1);
    }
}

TEST_F(Life, TheTwoAdaptersReadTheEntitlementDifferentlyAndNoWakeWakesNobody) {
    // The first of the pair is the answer of the stream, the second that of the albums.
    const auto admits = [&](Value entitlement, Client::Wakes wakes) {
        return bob.device.client({.identifier = "other", .entitlements = {{accessEntitlement, entitlement}}}).run([&] {
            Client client(wakes);
            return std::pair(!client.isStreamBusy().error(), !client.request(kMSGAModelIsBusyFn).error());
        });
    };
    // The entitlement is right, but lumend is not running and the client may not wake it, so
    // nobody answers.
    EXPECT_EQ(admits(true, Client::Wakes::nobody), std::pair(false, false));
    EXPECT_FALSE(bob.lumend.running());
    // The order matters: the first round wakes lumend, and only because it then runs can the
    // second get answers without waking anybody.
    for (const auto wakes : {Client::Wakes::lumend, Client::Wakes::nobody}) {
        EXPECT_EQ(admits(true, wakes), std::pair(true, true));
        // The stream takes the number 1 for true, while the albums accept only a real true.
        EXPECT_EQ(admits(1, wakes), std::pair(true, false));
        EXPECT_EQ(admits(false, wakes), std::pair(false, false));
    }
}

}  // namespace
