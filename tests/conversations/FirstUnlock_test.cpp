// The unprotected file, from a device's start until its rows are in the real store.

#include <gmock/gmock.h>

#include "platform/chatter/store/KeepwellClient.h"
#include "platform/chatter/store/KeepwellProtocol.h"
#include "platform/chatter/store/ProtectionMerge.h"
#include "platform/chatterbase/MessageSettings.h"
#include "platform/launch/NotifyName.h"
#include "platform/plinthos/PlinthosServices.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/LockFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/testing/TestDisk.h"
#include "tests/conversations/TestConversations.h"

namespace {

// Follows the second, unprotected store that takes a device's messages while it is locked after a
// restart, and the move of its rows into the real one at the first unlock. A test prepares Ann's
// history, calls startLocked, lets things arrive or writes rows itself, calls unlock, and then
// looks at the real store. Chatterstore(ann.device) opens whichever store applies at that moment,
// while real() names the protected file, so a test can tell the two apart. switches counts how
// often programs were told to change over.
struct FirstUnlock : testing::Test, TestConversations {
    void startLocked() {
        // Set before the restart, so that the daemon finds the device locked from its first
        // moment.
        ann.setFact(facts::lockState, facts::bagLocked);
        ann.reboot();
        world.advance(5s);
    }
    void unlock() {
        ann.setFact(facts::lockState, facts::bagUnlocked);
        world.advance(5s);
    }
    std::uint64_t switches() {
        return ann.run([] { return NotifyName(storeSwitchCompletedName).posts(); });
    }
    Chatterstore real() const { return {ann.device, StoreFile::pathOn(ann.device)}; }
    Texts realGUIDs() const { return guidsOf(*real().messages.messagesAfterRow(0, 100)); }
    TestProgram& keepwell() const { return *helpersOf(ann).at(keepwell::serviceName); }

    // The entitlement is also part of the identifier, so clients with different entitlements are
    // different programs, each holding just the one right.
    TestProgram& clientWith(const std::string& entitlement) {
        return ann.client({.identifier = "with." + entitlement,
                           .entitlements = {{"com.velmar.private.chattercore." + entitlement, true}}});
    }
    static Result<std::int64_t> greatestRowFor(TestProgram& client) {
        return client.run([] { return KeepwellClient().greatestRow(); });
    }
};

TEST_F(FirstUnlock, AClockThatWasWrongBeforeItGivesNoMessageUp) {
    startLocked();
    say(ann, bobsAddress, "first");
    // "unsent" is dated an hour early. Once the clock is right it looks 60 minutes old, far beyond
    // the limit for giving up, after a wait of about a minute.
    ann.clock.setAhead(-3600);
    ann.setFact(facts::wifi, false);
    say(ann, bobsAddress, "unsent");
    unlock();
    parleydOf(ann).kill();
    ann.clock.setAhead(0);
    world.advance(1min);
    ann.setFact(facts::wifi, true);
    world.advance(2min);
    EXPECT_EQ(stored(bob, "unsent").text, "unsent");
}

TEST_F(FirstUnlock, WhatCameMeanwhileJoinsTheHistoryAndWhatWaitedGoes) {
    join(ann, "chatOfBoth", {bobsAddress});
    say(ann, "chatOfBoth", "to the group");
    say(bob, annsAddress, "to be deleted");
    say(ann, bobsAddress, "to be read");
    app(ann).request("chat:updateProperties:", {"Quillet/45/bob@example.com", Dictionary{{"colour", "red"}}});
    ann.setFact(facts::wifi, false);
    say(ann, bobsAddress, "unsent");
    startLocked();
    // Taken after the restart and compared before the unlock: whatever arrives meanwhile must
    // leave the real file untouched.
    const std::string stamp = *real().file.modificationStamp();
    ann.setFact(facts::wifi, true);

    say(bob, annsAddress, "while locked");
    app(bob).request("markReadForMessageGUID:", {"to be read"});
    app(bob).request("chat:updateDisplayName:", {"Quillet/43/chatOfBoth", "Hikers"});
    app(annsOther).request("deleteMessageWithGUIDs:queryID:", {Array{"to be deleted"}, {}});
    world.advance(1min);
    EXPECT_EQ(textsOn(ann), Texts{"while locked"});
    EXPECT_EQ(*real().file.modificationStamp(), stamp);
    // The network is back, but the message lies in the real store, which cannot be read yet.
    EXPECT_EQ(stored(bob, "unsent"), IMItem());

    // The daemon that took these messages is gone before the unlock, so the move can rely only on
    // what the second file holds.
    parleydOf(ann).kill();
    unlock();
    EXPECT_FALSE(unprotectedDatabaseExists(ann.device));
    EXPECT_EQ(switches(), 1u);
    // What was deleted on the other device meanwhile is gone from the history, and the new message
    // comes after the older rows.
    EXPECT_EQ(textsOn(ann), (Texts{"to the group", "to be read", "unsent", "while locked"}));
    EXPECT_NE(stored(ann, "to be read").timeRead, 0);
    EXPECT_EQ(stored(bob, "unsent").text, "unsent");
    EXPECT_EQ(chatOn(ann, "Quillet/43/chatOfBoth").displayName, "Hikers");
    // The chat had a message in the second file too, and joining the two must keep the properties
    // that only the real store knew.
    EXPECT_EQ(chatOn(ann, "Quillet/45/bob@example.com").properties.get("colour", ""), "red");
    EXPECT_EQ(real().messages.lastMessageOf(chatOn(ann, "Quillet/45/bob@example.com"))->value().text, "while locked");
}

TEST_F(FirstUnlock, AnEarlierNameOfAGroupThatCameMeanwhileDoesNotReplaceTheLast) {
    join(ann, "chatLunch", {bobsAddress});
    say(ann, "chatLunch", "1");
    const std::string lunch = "Quillet/43/chatLunch";
    bob.setFact(facts::wifi, false);
    // Bob renames the group first but without a network, so his name reaches Ann after her own.
    // The time of the renaming has to decide, not that of the arrival.
    app(bob).request("chat:updateDisplayName:", {lunch, "Earlier"});
    world.advance(1s);
    app(ann).request("chat:updateDisplayName:", {lunch, "Later"});
    startLocked();
    bob.setFact(facts::wifi, true);
    world.advance(5s);
    unlock();
    EXPECT_EQ(chatOn(ann, lunch).displayName, "Later");
}

TEST_F(FirstUnlock, WhatCameMeanwhileIsNotifiedUnlessItWasReadOrDeleted) {
    for (const std::string place : {"1", "2"}) {
        startLocked();
        ann.run([] {  // whoever holds the device opens the app
            PLSLaunchApplicationWithIdentifier(kCHBTextAppBundleIdentifier, LaunchInto::foreground,
                                               [](const Error&) {});
        });
        for (const std::string text : {"read", "deleted", "new"}) say(bob, annsAddress, text + place);
        EXPECT_TRUE(screenOf(ann).notifications().empty());
        app(annsOther).request("markReadForMessageGUID:", {"read" + place});
        app(annsOther).request("deleteMessageWithGUIDs:queryID:", {Array{"deleted" + place}, {}});
        const int starts = appOf(ann).starts();
        // In the first round the daemon that received the messages lives through the unlock; in
        // the second a new one has to find out what to notify.
        if (place == "2") parleydOf(ann).kill();
        unlock();
        EXPECT_EQ(appOf(ann).starts(), starts + 1);
    }
    // Only the second round's message is left: the check in the loop shows that the restart had
    // emptied the screen before it.
    ASSERT_EQ(screenOf(ann).notifications().size(), 1u);
    EXPECT_EQ(screenOf(ann).notifications()[0].get("identifier", ""), "new2");
}

TEST_F(FirstUnlock, ASecondCopyOfAKnownOrDeletedMessageLeavesNoFile) {
    ann.setFact(facts::accountPhones, Array{annsNumber});
    bob.setFact(facts::accountPhones, Array{bobsNumber});
    world.settle();
    ann.setFact(facts::wifi, false);
    for (const std::string guid : {"kept", "deleted"}) {
        attach(app(bob), guid + ".vcf", guid);
        app(bob).post(sendRequest,
                      sendArguments(bob, annsNumber, {.text = guid, .fileTransferGUIDs = {guid + ".vcf"}}));
    }
    // Lets both messages reach Ann as SMS while she is off the network. Their Quillet copies come
    // later, while she is locked, when the store that knows the GUIDs cannot be asked.
    world.advance(6min);
    app(ann).request("deleteMessageWithGUIDs:queryID:", {Array{"deleted"}, {}});
    startLocked();
    ann.setFact(facts::wifi, true);
    world.advance(1min);
    ASSERT_EQ(fileOf(ann, "deleted"), "deleted");

    unlock();
    EXPECT_EQ(textsOn(ann), Texts{"kept"});
    EXPECT_EQ(fileOf(ann, "kept"), "kept");
    // One file for "kept" in all: the second copies of both messages brought files of their own,
    // which must go with the rows that are not taken over.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(real().attachments.folder), {}), 1);
}

TEST_F(FirstUnlock, WhoeverHasTheSecondFileOpenTurnsToTheRealStore) {
    say(ann, bobsAddress, "history");
    startLocked();
    TestListener& listener = app(ann);
    // Stays open across the unlock. The same object writes "before" into the second file and
    // "after" into the real one.
    Chatterstore writer(ann.device);
    *writer.messages.storeItem({.guid = "before"});
    *writer.messages.storeItem({.guid = "history", .text = "a stranger's, under a GUID that is known"});
    TestProgram& keyboard = clientWith("interface.database-access");
    // Two rows, counted in the second file; the one message of the history is not among them.
    EXPECT_EQ(*greatestRowFor(keyboard), 2);

    unlock();
    EXPECT_EQ(keepwell().exitStatuses().at(0), 0);
    *writer.messages.storeItem({.guid = "after"});
    say(bob, annsAddress, "received");
    EXPECT_EQ(realGUIDs(), (Texts{"history", "before", "after", "received"}));
    // The row that came under a known GUID must not replace the text that was there first.
    EXPECT_EQ(stored(ann, "history").text, "history");
    EXPECT_EQ(*greatestRowFor(keyboard), stored(ann, "received").rowID);
    EXPECT_FALSE(unprotectedDatabaseExists(ann.device));
    EXPECT_EQ(switches(), 1u);
    EXPECT_EQ(listener.take("setupComplete:info:").size(), 1u);
}

TEST_F(FirstUnlock, ARefusedClientSetsOffNothingAndAFailedMoveLosesNothing) {
    // Set before the restart because it concerns the real store: a trigger there refuses the rows,
    // and the move fails until that is dropped.
    setDiskFull(ann, true);
    startLocked();
    *Chatterstore(ann.device).messages.storeItem({.guid = "first"});
    unlock();
    EXPECT_FALSE(greatestRowFor(clientWith("relaymoor")));
    EXPECT_EQ(ann.log->count("need to delete temp db"), 0);

    say(bob, annsAddress, "second");
    world.advance(5min);
    // The bounds hold both ways: the move is tried again by itself, but not more than about once a
    // minute.
    EXPECT_THAT(ann.log->count("ProtectionDelete: has failed"), testing::AllOf(testing::Ge(2), testing::Le(6)));
    EXPECT_EQ(switches(), 0u);

    *real().file.run("DROP TRIGGER diskFull");
    world.advance(2min);
    EXPECT_EQ(realGUIDs(), (Texts{"first", "second"}));
    EXPECT_EQ(switches(), 1u);
}

TEST_F(FirstUnlock, AFailureThatPassesTurnsNobodyToTheRealStoreBeforeTheMove) {
    using enum testDisk::Trouble::Kind;
    const auto opensSecondFile = [&](testDisk::Trouble::Kind kind, int callsBefore) {
        return ann.run([&] {
            // Lets callsBefore calls through, fails one, and then lets all pass. With 0 to 7 the
            // single failure hits each early step of opening the store in turn.
            const testDisk::Trouble once(ann.folder, kind, callsBefore, 1);
            Chatterstore store(ann.device);
            // The first question may meet the failure, which valueOr lets pass; an outright "no"
            // does not pass. The second has to succeed and say that this is the second file.
            return store.file.isUnprotected().valueOr(true) && *store.file.isUnprotected();
        });
    };
    // Keeps the move from succeeding after the unlock, so that the second file is still there to
    // be opened.
    setDiskFull(ann, true);
    startLocked();
    *Chatterstore(ann.device).messages.storeItem({.guid = "first"});
    unlock();
    for (const auto kind : {unreadable, full})
        for (int callsBefore = 0; callsBefore < 8; ++callsBefore)
            EXPECT_TRUE(opensSecondFile(kind, callsBefore)) << "trouble " << kind << " after " << callsBefore;

    // One that is damaged does not hide the history.
    *StoreFile::removeUnprotected(ann.device);
    *replaceFile(StoreFile::unprotectedPathOn(ann.device), Bytes(4096, 'x'));
    EXPECT_FALSE(opensSecondFile(full, 0));
}

TEST_F(FirstUnlock, AMoveThatWasCutShortIsMadeAgain) {
    startLocked();
    Chatterstore second(ann.device);
    for (const char* guid : {"read since", "deleted since"}) *second.messages.storeItem({.guid = guid});
    *second.deferred.addNewsOf("read since");
    *second.file.run("CREATE TRIGGER noMark BEFORE UPDATE OF moved ON store BEGIN SELECT RAISE(ABORT, 'crash'); END");
    // The trigger aborts the setting of the mark, so the move reports failure and the second file
    // stays in use. The changes that follow have to reach the real store with the next attempt.
    EXPECT_FALSE(deleteUnprotectedDatabase(ann.device));
    *second.file.run("DROP TRIGGER noMark");
    *second.messages.storeItem({.guid = "read since", .timeRead = 7});
    *second.messages.deleteMessageGUIDs({"deleted since"});
    EXPECT_TRUE(deleteUnprotectedDatabase(ann.device));
    EXPECT_EQ(realGUIDs(), Texts{"read since"});
    EXPECT_EQ(real().messages.itemWithGUID("read since")->value().timeRead, 7);
    // The news was there at both attempts and must be entered once.
    EXPECT_EQ(real().deferred.all()->size(), 1u);

    // A marked file that a restart has left behind takes no more rows.
    *second.messages.storeItem({.guid = "moved"});
    *second.file.run("UPDATE store SET moved = 1");
    *Chatterstore(ann.device).messages.storeItem({.guid = "new"});
    EXPECT_TRUE(deleteUnprotectedDatabase(ann.device));
    // "moved" lay in a file whose mark said that it was done with, so it is not copied again,
    // while "new" has found its way into the real store.
    EXPECT_EQ(realGUIDs(), (Texts{"read since", "new"}));
}

TEST_F(FirstUnlock, KeepwellGivesARangeOfRowsThatIsLargerThanAFrame) {
    *real().file.run(
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n LIMIT 22) "
        "INSERT INTO message (GUID, payload) SELECT i, zeroblob(1000000) FROM n");
    // The lower bound is excluded and the upper included: rows 2 to 21 are 20 rows of a million
    // bytes each, and row 22 shows that the range ends where it was asked to.
    const auto items = clientWith("chatterstore.data-detection-access").run([] {
        return KeepwellClient().messagesBetweenRows(1, 21);
    });
    ASSERT_EQ(items->size(), 20u);
    EXPECT_EQ(items->front().guid, "2");
    EXPECT_EQ(items->back().guid, "21");
}

}  // namespace
