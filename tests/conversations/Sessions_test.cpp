// What the sessions do between devices: messages, receipts, groups, deletions and calls.

#include <gtest/gtest.h>

#include <csignal>

#include "platform/chatter/sessions/Letter.h"
#include "platform/contacts/ContactStore.h"
#include "platform/qdn/Topics.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/LockFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/testing/TestDisk.h"
#include "tests/conversations/TestConversations.h"
#include "tests/neighbourhood/TestCorrespondent.h"

namespace {

// A chat is named after the other side, so Ann's chat with Bob bears his address and his chat with
// her bears hers. 43 is the style of a group.
constexpr const char *annsChatWithBob = "Quillet/45/bob@example.com", *lunch = "Quillet/43/chatLunch";

// The item is the last argument of the latest call. If nothing was told or it cannot be decoded,
// an empty item comes back, so that a comparison fails instead of the test crashing.
IMItem lastItemIn(const std::vector<Array>& told) {
    return told.empty() ? IMItem() : unarchive<IMItem>(told.back().back()).value_or(IMItem());
}

struct Sessions : testing::Test, TestConversations {
    // Hiding a table makes the daemon's queries on it fail while the rest of the database works.
    // The caller has to rename it back before looking at the store again.
    static void renameTable(const TestDevice& device, const char* from, const char* to) {
        *Chatterstore(device.device).file.run(formatText("ALTER TABLE %s RENAME TO %s", from, to));
    }
};

TEST_F(Sessions, AMessageGoesToBobAndAnnsOtherDeviceAndItsReceiptsComeBack) {
    // The capitals in the address make no difference: both messages end up in the same
    // conversation.
    say(ann, "Bob@Example.com", "one");
    say(ann, bobsAddress, "two");
    EXPECT_EQ(lastItemIn(app(ann).take("messageSent:")).guid, "two");
    for (const TestDevice* device : {&ann, &annsOther, &bob}) EXPECT_EQ(textsOn(*device), (Texts{"one", "two"}));
    EXPECT_EQ(screenOf(bob).notifications().size(), 2u);
    // Ann's other device gets a copy of what she sent, marked as her own, and therefore shows no
    // notification.
    EXPECT_TRUE(screenOf(annsOther).notifications().empty());
    EXPECT_EQ(stored(bob, "one").handle, annsAddress);
    EXPECT_TRUE(stored(annsOther, "one").isFromMe() && stored(annsOther, "one").isSent());
    EXPECT_TRUE(stored(ann, "one").timeDelivered && !stored(ann, "one").timeRead);

    // Reading covers everything up to the named message, so this marks the first message as well.
    // Playing and saving concern only the message they name.
    app(bob).request("markReadForMessageGUID:", {"two"});
    app(bob).request("markPlayedForMessageGUID:", {"one"});
    app(bob).request("markSavedForMessageGUID:", {"two"});
    for (const TestDevice* device : {&ann, &annsOther}) {
        const IMItem one = stored(*device, "one"), two = stored(*device, "two");
        EXPECT_TRUE(one.timeRead && two.timeRead && one.timePlayed && one.has(messageFlag::played) && !two.timePlayed);
        EXPECT_EQ(two.expireState, IMItem::savedExpireState);
    }

    app(bob).request(sendRequest,
                     sendArguments(bob, annsAddress,
                                   {.text = "liked", .associatedMessageGUID = "one", .associatedMessageType = 2000}));
    EXPECT_TRUE(stored(ann, "liked").isMessageAcknowledgment());
    app(annsOther).request("markReadForMessageGUID:", {"liked"});
    EXPECT_TRUE(stored(ann, "liked").timeRead) << "read on one of her devices is read on all";
    // A standing job brings the daemon back for work that waits. When all receipts are settled
    // there is none, and the job must be gone.
    world.advance(5s);
    EXPECT_EQ(app(ann).take("unreadCountChanged:").back(), Array{0});
    EXPECT_FALSE(hasStandingJob(ann));
}

TEST_F(Sessions, AReadReceiptSparesAMessageThatAnotherDevicesHasOvertaken) {
    say(ann, bobsAddress, "early");
    // Without Wi-Fi this message waits on Ann's device, while her other device sends one that was
    // typed a second later.
    ann.setFact(facts::wifi, false);
    say(ann, bobsAddress, "overtaken");
    world.advance(1s);
    say(annsOther, bobsAddress, "later");
    // Bob has only the early and the later message at this point. Judged by date alone, the
    // receipt would also cover the overtaken one, which was typed before the later one but had not
    // reached him.
    app(bob).request("markReadForMessageGUID:", {"later"});
    ann.setFact(facts::wifi, true);
    EXPECT_EQ(textsOn(bob), (Texts{"early", "later", "overtaken"}));
    EXPECT_TRUE(stored(ann, "early").timeRead && stored(ann, "later").timeRead);
    EXPECT_FALSE(stored(ann, "overtaken").timeRead);
}

TEST_F(Sessions, AReadReceiptSparesWhatHasNotArrivedHoweverItIsDated) {
    say(ann, bobsAddress, "first");
    // With her clock an hour behind, Ann's next message could be dated before the first, and a
    // comparison of dates would then count it as read.
    ann.clock.setAhead(-3600);
    ann.setFact(facts::wifi, false);
    say(ann, bobsAddress, "unsent");
    app(bob).request("markReadForMessageGUID:", {"first"});
    // The cut comes before Wi-Fi returns, so the waiting message still cannot reach Bob while his
    // receipt, already under way, can reach Ann.
    cut(ann, bob);
    ann.setFact(facts::wifi, true);
    world.advance(1s);
    EXPECT_TRUE(stored(ann, "first").timeRead);
    EXPECT_FALSE(stored(ann, "unsent").timeRead);
}

TEST_F(Sessions, AWaitingMessageThatIsDeletedNeverGoes) {
    // The first round deletes the message while the daemon that took it still runs; the second
    // restarts the daemon, so that the waiting message has been read back from the store.
    for (const char* text : {"one", "two"}) {
        cut(ann);
        say(ann, bobsAddress, text);
        // Wrapping the literal in a string compares the characters; two plain pointers would only
        // be compared by address.
        if (text == std::string("two")) parleydOf(ann).restart();
        world.advance(5s);
        EXPECT_EQ(stored(ann, text).text, text);
        app(ann).request("deleteMessageWithGUIDs:queryID:", {Array{text}, {}});
        joinAll();
        // A minute gives any pending attempt time to fire. The message after it proves that the
        // connection works again, so the absence of the deleted one means something.
        world.advance(1min);
        say(ann, bobsAddress, std::string("after ") + text);
    }
    for (const TestDevice* device : {&ann, &annsOther, &bob})
        EXPECT_EQ(textsOn(*device), (Texts{"after one", "after two"}));
}

TEST_F(Sessions, ARepeatedRequestOnlyTellsHowTheMessageStands) {
    say(ann, bobsAddress, "hello");
    // Otherwise the news of the first sending could be mistaken for the answer to the repeated
    // request.
    app(ann).heard.clear();
    // The same GUID with another text is not a new message: Ann is told the stored item as it
    // stands, and Bob does not get the other text.
    app(ann).request(sendRequest, sendArguments(ann, bobsAddress, {.guid = "hello", .text = "other"}));
    EXPECT_EQ(lastItemIn(app(ann).take("messageSent:")), stored(ann, "hello"));
    EXPECT_EQ(textsOn(bob), Texts{"hello"});
}

TEST_F(Sessions, WhatCannotBeSentFailsWithItsErrorAndReachesNobody) {
    // The group exists but none of its members has an account, unlike the dinner group below,
    // which was never joined and fails with a different error.
    join(ann, "chatLunch", {"noone@example.com", "nobody@example.com"});
    const struct {
        const char* name;
        std::string to, service;
        IMItem message;
        SendError error;
    } cases[] = {
        {"no account", "nobody@example.com", quilletServiceName, {}, SendError::noSuchRecipient},
        {"no member with one", "chatLunch", quilletServiceName, {}, SendError::noSuchRecipient},
        {"a device", "device:" + idOf(bob), quilletServiceName, {}, SendError::noSuchRecipient},
        {"no such number", "+14155550199", smsServiceName, {}, SendError::noSuchRecipient},
        {"no such group", "chatDinner", quilletServiceName, {}, SendError::other},
        {"too long",
         bobsAddress,
         quilletServiceName,
         {.text = std::string(messageTextSizeMax + 1, 'x')},
         SendError::other},
        {"an attachment", bobsAddress, quilletServiceName, {.fileTransferGUIDs = {"file"}}, SendError::attachment},
    };
    // Each case is copied because its name becomes the GUID of its message, which the table leaves
    // open.
    for (auto c : cases) {
        SCOPED_TRACE(c.name);
        c.message.guid = c.name;
        app(ann).request(sendRequest, sendArguments(ann, c.to, c.message, c.service));
        EXPECT_EQ(lastItemIn(app(ann).take("messageUpdated:")).error, c.error);
    }
    EXPECT_TRUE(app(ann).take("messageSent:").empty());
    EXPECT_TRUE(itemsOn(bob).empty() && itemsOn(annsOther).empty());
    // A failure is final, so no job may stay behind to try again.
    world.advance(5s);
    EXPECT_FALSE(hasStandingJob(ann));
}

TEST_F(Sessions, WhatWaitsGoesByItselfAfterARestartAndWaitsForBobWithoutLimit) {
    bob.stop();
    // Two obstacles are kept apart here: Ann's missing Wi-Fi holds the messages on her device,
    // while Bob's stopped phone later leaves them with the service.
    ann.setFact(facts::wifi, false);
    for (const char* text : {"one", "two"}) say(ann, bobsAddress, text);
    EXPECT_TRUE(hasStandingJob(ann) && !stored(ann, "one").isSent());
    ann.reboot();
    ann.setFact(facts::wifi, true);
    // Sent means that the service has taken the message; Bob's phone is still off.
    EXPECT_TRUE(stored(ann, "two").isSent());
    world.advance(5s);
    EXPECT_FALSE(hasStandingJob(ann));

    // With both of Ann's devices stopped, nobody but the service can deliver the messages after
    // the 45 days.
    for (TestDevice* device : {&ann, &annsOther}) device->stop();
    world.advance(45 * 24h);
    bob.reboot();
    EXPECT_EQ(textsOn(bob), (Texts{"one", "two"}));
}

TEST_F(Sessions, WhatWasSentToSomebodyWhoIsAwayOutlastsAPowerCut) {
    bob.stop();
    say(ann, bobsAddress, "hello");
    ASSERT_TRUE(stored(ann, "hello").isSent());
    // The copy must be made before the state is lost. It then takes the place of that state, so
    // Bob gets only what had been synced by the time the message counted as sent.
    const Path left = world.folder() / "left";
    testDisk::copySynced(ether.stateFolder, left);
    ether.loseState();
    rename(left, ether.stateFolder);
    bob.reboot();
    EXPECT_EQ(textsOn(bob), Texts{"hello"});
}

TEST_F(Sessions, ASignOutDropsWhatWaitsButALockedSIMOrALogOutDoesNot) {
    ann.setFact(facts::airplaneMode, true);
    say(ann, bobsAddress, "dropped");
    say(ann, bobsNumber, "by SMS", smsServiceName);
    // Another account name amounts to signing out of the old one, so the message waiting there
    // fails. The locked SIM only takes its account away for a time, and the SMS keeps waiting.
    ann.setFact(facts::accountName, "zoe@example.com");
    ann.setFact(facts::simStatus, "locked");
    EXPECT_EQ(stored(ann, "dropped").error, SendError::other);
    EXPECT_EQ(app(ann).take("accountRemoved:").size(), 3u);

    // The SIM's account is absent at this moment, so this log-out does not keep the SMS from going
    // once the SIM is ready again.
    app(ann).request("logoutAllAccounts");
    parleydOf(ann).restart();
    world.advance(5s);
    say(ann, bobsAddress, "logged out");
    ann.setFact(facts::airplaneMode, false);
    ann.setFact(facts::simStatus, "ready");
    say(bob, "zoe@example.com", "for Zoe");
    EXPECT_EQ(textsOn(bob), (Texts{"by SMS", "for Zoe"}));
    // An empty item means that nothing is stored: while logged out, Ann's device does not take the
    // message for Zoe.
    EXPECT_EQ(stored(ann, "for Zoe"), IMItem());

    app(ann).request("loginAccount:", {accountOf(ann)});
    // The message written while logged out goes after the login, under the address that the
    // account has now.
    EXPECT_EQ(stored(bob, "logged out").handle, "zoe@example.com");
    EXPECT_EQ(stored(ann, "for Zoe").text, "for Zoe");
}

TEST_F(Sessions, ASIMThatWasLockedForAMomentKeepsItsSettings) {
    const std::string account = accountOf(ann, smsServiceName);
    app(ann).request("setBlockList:account:", {Array{bobsNumber}, account});
    ann.setFact(facts::simStatus, "locked");
    // The restart happens while the SIM is locked, so the block list must come back from the store
    // and not from the memory of the daemon that took it.
    parleydOf(ann).restart();
    ann.setFact(facts::simStatus, "ready");
    say(bob, annsNumber, "blocked", smsServiceName);
    EXPECT_TRUE(chatOn(ann, std::string("SMS/45/") + bobsNumber).isFiltered);

    // The log-out is a setting too: an unlocked SIM must not log the account in again, so the next
    // message stays with the service.
    app(ann).request("logoutAccount:", {account});
    ann.setFact(facts::simStatus, "locked");
    ann.setFact(facts::simStatus, "ready");
    say(bob, annsNumber, "waits", smsServiceName);
    EXPECT_EQ(textsOn(ann), Texts{"blocked"});
}

TEST_F(Sessions, WhatWasGivenUpWhileItWaitedForItsTurnIsNotSent) {
    say(ann, bobsAddress, "0");  // later ones need not ask whether Bob exists
    // Only the storage service is cut off. The attachment cannot be uploaded, and the message
    // after it has to wait for its turn although it has no attachment itself.
    cut(ann, ether::ServiceID::storage);
    attach(app(ann), "file", "content");
    app(ann).request(sendRequest, sendArguments(ann, bobsAddress, {.text = "1", .fileTransferGUIDs = {"file"}}));
    say(ann, bobsAddress, "2");
    // After sixteen minutes the second message has timed out in the queue. When the connection
    // returns, neither it nor the one it waited for may still go.
    world.advance(16min);
    EXPECT_EQ(stored(ann, "2").error, SendError::timedOut);
    joinAll();
    world.advance(2min);
    EXPECT_EQ(textsOn(bob), Texts{"0"});
}

TEST_F(Sessions, WhatHasGoneWhileTheDiskWasFullCountsAsSentSoonAfter) {
    ann.setFact(facts::wifi, false);
    say(ann, bobsAddress, "hello");
    // The message is stored before the disk fills up, so it can still be read and sent, but the
    // mark that it has gone cannot be written.
    setDiskFull(ann, true);
    ann.setFact(facts::wifi, true);
    world.advance(1s);
    EXPECT_EQ(textsOn(bob), Texts{"hello"});
    EXPECT_FALSE(stored(ann, "hello").isSent());
    setDiskFull(ann, false);
    // The daemon must remember that the message has gone and write the mark within about a minute
    // of there being room.
    world.advance(61s);
    EXPECT_TRUE(stored(ann, "hello").isSent());
}

TEST_F(Sessions, AFullDiskHoldsMessagesAndTheirReceiptsBack) {
    // Bob's app has to be connected before the disk fills up, or it would miss the news. That news
    // comes once, however many messages fail to be stored.
    app(bob);
    setDiskFull(bob, true);
    for (const char* text : {"one", "two"}) say(ann, bobsAddress, text);
    world.advance(90s);
    EXPECT_EQ(app(bob).take("databaseFull").size(), 1u);
    // The service has taken both messages, but Bob's device could not store them, so it must not
    // confirm their delivery.
    EXPECT_TRUE(stored(ann, "two").isSent() && !stored(ann, "one").timeDelivered);

    setDiskFull(bob, false);
    say(ann, bobsAddress, "three");
    world.advance(31s);
    // The held messages keep their place before the one that was sent after there was room again.
    EXPECT_EQ(textsOn(bob), (Texts{"one", "two", "three"}));
    EXPECT_EQ(app(bob).take("databaseNoLongerFull").size(), 1u);
    EXPECT_TRUE(stored(ann, "one").timeDelivered);
}

TEST_F(Sessions, AReceiptFromBeforeTheFirstUnlockIsFollowedOnceThereIsRoomAgain) {
    say(ann, bobsAddress, "hello");
    // The receipt is laid straight into the store of deferred letters, as if it had come while the
    // message store could not yet be opened.
    const Letter receipt{
        .kind = Letter::Kind::receipt, .item = {{"GUID", "hello"}}, .receipt = Receipt::read, .time = 1};
    *Chatterstore(ann.device).deferred.add(bobsAddress, recordFields::encode(receipt));
    // With a full disk the receipt cannot be applied. It must stay in the deferred store until
    // there is room, not be dropped after a failed attempt.
    setDiskFull(ann, true);
    ann.setFact(facts::wifi, false);
    world.advance(5s);
    setDiskFull(ann, false);
    world.advance(1min);
    EXPECT_TRUE(stored(ann, "hello").timeRead);
}

TEST_F(Sessions, AnAnswerComesFromTheAddressThatWasWrittenTo) {
    ann.setFact(facts::accountPhones, Array{annsNumber});
    // The same number is written in two ways. Both must come down to the one form in bobsNumber,
    // or his account and his SIM would count as different addresses.
    bob.setFact(facts::accountPhones, Array{"415-555-0102"});
    bob.setFact(facts::phoneNumber, "(415) 555-0102");
    ann.setFact(facts::wifi, false);
    say(ann, "(415) 555-0102", "without Wi-Fi", smsServiceName);
    EXPECT_EQ(chatOn(bob, std::string("SMS/45/") + annsNumber).lastAddressedHandle, bobsNumber);
    ann.setFact(facts::wifi, true);

    say(ann, bobsNumber, "to his number");
    // Bob names no sender here. His answer leaves from the number that Ann wrote to, not from his
    // e-mail address.
    say(bob, annsNumber, "from it");
    EXPECT_EQ(stored(ann, "to his number").senderLogin, std::string("P:") + annsNumber);
    EXPECT_EQ(stored(ann, "from it").handle, bobsNumber);
    EXPECT_TRUE(stored(annsOther, "to his number").isFromMe()) << "though that device does not know her number";
    // The SMS stays on the phone that sent it; only Quillet messages are copied to her other
    // device.
    EXPECT_EQ(stored(annsOther, "without Wi-Fi"), IMItem());
}

TEST_F(Sessions, ADeletionReachesOnlyOwnDevicesAndSparesWhatCameAfterIt) {
    for (const char* text : {"one", "two"}) say(ann, bobsAddress, text);
    app(ann).request("deleteMessageWithGUIDs:queryID:", {Array{"one"}, {}});
    EXPECT_EQ(textsOn(annsOther), Texts{"two"});

    // The removal waits on Ann's device while Bob's next message already reaches her other one.
    // When the deletion arrives there, it must take only what was in the chat at the time of the
    // request.
    ann.setFact(facts::wifi, false);
    app(ann).request("removeChat:", {annsChatWithBob});
    world.advance(1s);
    say(bob, annsAddress, "later");
    ann.setFact(facts::wifi, true);
    for (const TestDevice* device : {&ann, &annsOther}) EXPECT_EQ(textsOn(*device), Texts{"later"});
    // This second removal covers the later message as well, so the chat itself disappears from the
    // other device too.
    app(ann).request("removeChat:", {annsChatWithBob});
    EXPECT_EQ(chatOn(annsOther, annsChatWithBob), IMDChat());
    EXPECT_EQ(textsOn(bob), (Texts{"one", "two", "later"}));
}

TEST_F(Sessions, WhatTheOtherDevicesCouldNotBeToldToDeleteStaysHereToo) {
    say(ann, bobsAddress, "kept");
    // Without the chat table the daemon cannot prepare the deletion for the other devices. It must
    // then leave its own copy alone, or the devices would differ for good.
    renameTable(ann, "chat", "hidden");
    app(ann).request("deleteMessageWithGUIDs:queryID:", {Array{"kept"}, {}});
    app(ann).request("clearHistoryForIDs:style:onServices:beforeGUID:afterGUID:chatID:queryID:",
                     {Array{bobsAddress}, oneToOneChatStyle, Array{quilletServiceName}, {}, {}, annsChatWithBob, {}});
    renameTable(ann, "hidden", "chat");
    EXPECT_EQ(textsOn(ann), Texts{"kept"});

    // Now it is the deletion on this device that fails, and the other device must not be told of
    // it.
    setDiskFull(ann, true);
    app(ann).request("removeChat:", {annsChatWithBob});
    EXPECT_EQ(textsOn(annsOther), Texts{"kept"}) << "what could not be deleted here stays there";
}

TEST_F(Sessions, WhatComesFromABlockedAddressOrGroupIsFilteredAndWakesNobody) {
    app(bob).request("setBlockList:account:", {Array{"ANN@example.com"}, accountOf(bob)});
    // With the app gone, only the daemon could start it again, which the count of starts at the
    // end would show.
    app(bob).leave();
    say(ann, bobsAddress, "blocked");
    EXPECT_TRUE(chatOn(bob, "Quillet/45/ann@example.com").isFiltered);

    join(bob, "chatLunch", {annsAddress});
    // Both sides know the group under the same ID, so Ann can block it with the ID taken from
    // Bob's copy.
    inDaemon(ann, [&](IMDaemon& daemon) { daemon.hub.blocked.blacklistGroupId(chatOn(bob, lunch).groupID); });
    {
        // A short spell of unreadable files while a second group is added must not make the daemon
        // replace the list with one that lacks the first.
        const testDisk::Trouble passing(ann.folder, testDisk::Trouble::unreadable, 0, 2);
        inDaemon(ann, [&](IMDaemon& daemon) { daemon.hub.blocked.blacklistGroupId("another"); });
    }
    app(ann).leave();
    say(bob, "chatLunch", "junk");
    EXPECT_TRUE(chatOn(ann, lunch).isFiltered);
    *ContactStore(ann.device)
         .save({.identifier = "pest", .phoneNumbers = {"(415) 555-0102"}}, ContactStore::Blocked::yes);
    say(bob, annsNumber, "a contact's", smsServiceName);
    // Blocked messages are filtered, not refused: they are stored and can be read.
    EXPECT_EQ(textsOn(ann), (Texts{"blocked", "junk", "a contact's"}));
    EXPECT_EQ(appOf(ann).starts() + appOf(bob).starts(), 0);

    app(bob).request("setBlockList:account:", {Array(), accountOf(bob)});
    app(bob).leave();
    // This is Bob's first notification, so the earlier message raised none and the emptied list
    // has taken effect.
    say(ann, bobsAddress, "unblocked");
    EXPECT_EQ(screenOf(bob).notifications().size(), 1u);
}

TEST_F(Sessions, WhoWasBlockedOnAFullDiskStaysBlocked) {
    const std::string account = accountOf(bob);
    {
        const testDisk::Trouble full(bob.folder);
        app(bob).request("setBlockList:account:", {Array{"ANN@example.com"}, account});
        // The block holds in the running daemon at once, although it cannot be written yet.
        inDaemon(bob, [](IMDaemon& daemon) {
            daemon.hub.blocked.blacklistGroupId("junk");
            EXPECT_TRUE(daemon.hub.blocked.blocksGroup("junk"));
        });
        app(bob).leave();
        world.advance(5s);
    }
    // The trouble ended with the block above. Within this minute the lists must be written, since
    // kill() gives the daemon no chance to do it on the way out.
    world.advance(1min);
    parleydOf(bob).kill();
    EXPECT_TRUE(inDaemon(bob, [](IMDaemon& daemon) { return daemon.hub.blocked.blocksGroup("junk"); }));
    say(ann, bobsAddress, "blocked");
    EXPECT_TRUE(chatOn(bob, "Quillet/45/ann@example.com").isFiltered);
}

TEST_F(Sessions, AGroupThatCouldNotBeBlockedAsJunkCountsAsNotReported) {
    join(bob, "chatLunch", {annsAddress});
    say(bob, "chatLunch", "junk");
    // Reports the group and returns the last argument of the answer: a number when it worked, null
    // when it did not.
    const auto report = [&] {
        app(ann).request("markAsSpamForIDs:style:onServices:chatID:queryID:autoReport:",
                         {Array{"chatLunch"}, groupChatStyle, Array{quilletServiceName}, lunch, {}, false});
        return app(ann).take("markAsSpamQuery:chatID:services:finishedWithResult:").at(0).back();
    };
    // First the chat cannot be looked up, then it can be read but the mark cannot be stored. In
    // both cases the client must learn that nothing was reported, so that it can try again.
    renameTable(ann, "chat", "hidden");
    EXPECT_EQ(report(), Value());
    renameTable(ann, "hidden", "chat");
    setDiskFull(ann, true);
    EXPECT_EQ(report(), Value());
    setDiskFull(ann, false);
    EXPECT_EQ(report(), Value(1u));
    EXPECT_TRUE(chatOn(ann, lunch).wasReportedAsJunk);
    say(bob, "chatLunch", "more");
    EXPECT_TRUE(chatOn(ann, lunch).isFiltered);
}

TEST_F(Sessions, AGroupThatAnEarlierVersionHasMarkedAsJunkWakesNobody) {
    join(bob, "chatLunch", {annsAddress});
    say(bob, "chatLunch", "junk");
    const auto notifications = screenOf(ann).notifications();
    // The mark is written into the store directly, without a report, so the group's ID is not put
    // on the list of blocked groups. The mark alone must be enough to filter the chat.
    IMDChat marked = chatOn(ann, lunch);
    marked.wasReportedAsJunk = true;
    *Chatterstore(ann.device).chats.storeChat(marked);
    say(bob, "chatLunch", "more");
    EXPECT_TRUE(chatOn(ann, lunch).isFiltered);
    EXPECT_EQ(screenOf(ann).notifications(), notifications);
}

TEST_F(Sessions, WhatASlowClockHasDatedStandsWhereItCame) {
    ann.clock.setAhead(-3600);
    say(bob, annsAddress, "question");
    world.advance(1s);
    ann.setFact(facts::wifi, false);
    // By her slow clock Ann types this about 3599 seconds before the question she has already
    // received. It goes out ten minutes later, after another message was written on her other
    // device.
    say(ann, bobsAddress, "answer");
    world.advance(10min);
    say(annsOther, bobsAddress, "in between");
    ann.setFact(facts::wifi, true);
    world.advance(1s);
    for (const TestDevice* device : {&annsOther, &bob}) {
        // Neither the slow clock nor the time of arrival may decide alone: the answer must be
        // dated after the question it followed and before the message written while it waited.
        EXPECT_GT(stored(*device, "answer").time, stored(*device, "question").time) << device->name;
        EXPECT_LT(stored(*device, "answer").time, stored(*device, "in between").time) << "it was typed before";
    }
}

TEST_F(Sessions, WhileNobodyCanReadWhoIsBlockedAMessageWaits) {
    const auto sayWithout = [&](const char* file, const char* text) {
        const Path path = bob.device.libraryFolder() / file, aside = path.native() + ".aside";
        parleydOf(bob).kill();
        rename(path, aside);
        // A folder under the file's name makes it impossible to read, which is not the same as a
        // file that does not exist.
        create_directory(path);
        say(ann, bobsAddress, text);
        world.advance(1min);
        // As long as it is unknown whether Ann is blocked, the message is not taken, as it might
        // otherwise wake Bob. It must not be lost either.
        EXPECT_EQ(stored(bob, text), IMItem());
        // The folder has to go before the file can have its name back.
        remove(path);
        rename(aside, path);
    };
    app(bob).request("setBlockList:account:", {Array{"ANN@example.com"}, accountOf(bob)});
    app(bob).leave();
    sayWithout("Preferences/com.velmar.chatter.accounts.plist", "blocked by the account");
    app(bob).request("setBlockList:account:", {Array(), accountOf(bob)});
    app(bob).leave();
    *ContactStore(bob.device).save({.identifier = "pest", .emailAddresses = {annsAddress}}, ContactStore::Blocked::yes);
    sayWithout("Contacts/Contacts.sqlite", "a blocked contact's");
    world.advance(2min);
    // Both messages came once the files could be read, and both were recognised as blocked, so no
    // notification was shown.
    EXPECT_EQ(textsOn(bob), (Texts{"blocked by the account", "a blocked contact's"}));
    EXPECT_TRUE(screenOf(bob).notifications().empty());

    // A damaged file silences nobody.
    parleydOf(bob).kill();
    *replaceFile(bob.device.libraryFolder() / "Contacts/Contacts.sqlite", Bytes(4096, 'x'));
    // Waiting would not mend a file whose content is no database, so the message is let in at
    // once, without time being advanced.
    say(ann, bobsAddress, "later");
    EXPECT_EQ(textsOn(bob).size(), 3u);
}

TEST_F(Sessions, ALogOutLastsAlsoWhenItCannotBeReadAtTheStart) {
    const auto session = [&](IMDaemon& daemon) { return daemon.hub.accounts.sessionForAccount(accountOf(ann)); };
    inDaemon(ann, [&](IMDaemon& daemon) { session(daemon)->logout(); });
    parleydOf(ann).kill();
    {
        // The trouble lasts as long as this object. The daemon starts while it cannot read its
        // preferences and has to read them again later, instead of going on as if nobody had
        // logged out.
        const testDisk::Trouble lack(ann.device.libraryFolder() / "Preferences", testDisk::Trouble::unreadable);
        parleydOf(ann).start();
        world.advance(5s);
    }
    world.advance(1min);
    EXPECT_EQ(inDaemon(ann, [&](IMDaemon& daemon) { return session(daemon)->loginStatus(); }), LoginStatus::loggedOut);
}

TEST_F(Sessions, ABlockedCameraStaysBlockedAlsoWhenThatCannotBeReadAtTheStart) {
    app(ann).request("setValue:ofPersistentProperty:", {1, kCHBDaemonPropertyBlockCameraAvailability});
    parleydOf(ann).kill();
    {
        const testDisk::Trouble lack(ann.device.libraryFolder() / "Preferences", testDisk::Trouble::unreadable);
        parleydOf(ann).start();
        world.advance(5s);
    }
    world.advance(1min);
    // A start with unreadable preferences must not replace them with an empty set: after the
    // minute the property is there again.
    EXPECT_TRUE(inDaemon(ann, [](IMDaemon& daemon) {
        return daemon.persistentProperties().contains(kCHBDaemonPropertyBlockCameraAvailability);
    }));
}

TEST_F(Sessions, AnOrderlyEndStoresTheSettingsThatAFullDiskHadNoRoomFor) {
    {
        const testDisk::Trouble full(ann.device.libraryFolder() / "Preferences");
        app(ann).request("setValue:ofPersistentProperty:", {1, kCHBDaemonPropertyBlockCameraAvailability});
        app(ann).request("setBlockList:account:", {Array{bobsAddress}, accountOf(ann)});
        inDaemon(ann, [](IMDaemon& daemon) { daemon.hub.blocked.blacklistGroupId("junk"); });
        world.advance(10s);
    }
    // No time passes between the end of the trouble and the signal, so only the orderly end itself
    // can have written the settings.
    app(ann).leave();
    parleydOf(ann).signal(SIGTERM);
    // The daemon must really have ended, or the checks below would ask the old one, which still
    // has the settings in memory.
    ASSERT_FALSE(parleydOf(ann).running());
    inDaemon(ann, [](IMDaemon& daemon) {
        EXPECT_TRUE(daemon.persistentProperties().contains(kCHBDaemonPropertyBlockCameraAvailability));
        EXPECT_TRUE(daemon.hub.blocked.blocksGroup("junk"));
        EXPECT_TRUE(daemon.hub.blocked.blocksAddress(bobsAddress));
    });
}

TEST_F(Sessions, ACameraThatIsBlockedOnAFullDiskIsBlockedAtOnceAndForGood) {
    const auto isBlocked = [&] {
        return inDaemon(ann, [](IMDaemon& daemon) {
            return daemon.persistentProperties().contains(kCHBDaemonPropertyBlockCameraAvailability);
        });
    };
    {
        const testDisk::Trouble full(ann.device.libraryFolder() / "Preferences");
        app(ann).request("setValue:ofPersistentProperty:", {1, kCHBDaemonPropertyBlockCameraAvailability});
        // The property counts in the running daemon even though it could not be stored.
        EXPECT_TRUE(isBlocked());
        world.advance(5s);
    }
    world.advance(1min);
    // In contrast to an orderly end, killing leaves no time for storing. What the next daemon
    // knows was written during the minute before.
    parleydOf(ann).kill();
    EXPECT_TRUE(isBlocked());
}

TEST_F(Sessions, ASilencedChatShowsNoNotificationUntilItsDate) {
    constexpr const char* bobsChatWithAnn = "Quillet/45/ann@example.com";
    TestListener& settings = listen(bob, kCHBListenerCapModifyReadState);
    const auto silence = [&](const Value& until) {
        settings.request("silenceChat:untilDate:", {bobsChatWithAnn, until});
    };
    // Sends a text and counts the notifications that bear it as their identifier. A message has
    // its text for a GUID here, so every text in this test must be different.
    const auto isShown = [&](const char* text) {
        say(ann, bobsAddress, text);
        return std::ranges::count(screenOf(bob).notifications(), Value(text),
                                  [](const Dictionary& shown) { return shown.at("identifier"); }) == 1;
    };
    EXPECT_TRUE(isShown("before"));
    // The date is taken from Bob's own program, because it is his device that compares it with the
    // time.
    const Date now = bob.run([] { return Program::current().engine.wallTime(); });
    silence(now.plusSeconds(60));
    EXPECT_FALSE(isShown("silenced"));
    EXPECT_EQ(textsOn(bob), (Texts{"before", "silenced"}));
    // Sixty seconds bring the time to the date of the silence, which from then on no longer holds.
    world.advance(1min);
    EXPECT_TRUE(isShown("after its date"));

    silence(now.plusSeconds(Date::secondsPerDay));
    EXPECT_FALSE(isShown("silenced again"));
    // A null date ends the silence early, almost a day before the date that was set.
    silence({});
    EXPECT_TRUE(isShown("no longer silenced"));
}

TEST_F(Sessions, TheAppThatRunsNotifiesAlsoBesideAnotherListener) {
    say(ann, bobsAddress, "one");
    EXPECT_EQ(screenOf(bob).notifications().size(), 1u);
    // The first message has started the app. From here on it runs beside the test's listener,
    // whose presence must not keep it from notifying.
    ASSERT_TRUE(appOf(bob).running());
    app(bob).take("");
    for (int number = 0; number < 3; ++number) {
        say(ann, bobsAddress, std::to_string(number));
        world.advance(4s);
    }
    EXPECT_EQ(app(bob).take("messageReceived:").size(), 3u);
    // One notification from the start and one for each of the three later messages make four.
    EXPECT_EQ(screenOf(bob).notifications().size(), 4u);
}

TEST_F(Sessions, AStrangerCanOnlyWriteAsHerself) {
    join(ann, "chatLunch", {bobsAddress});
    say(ann, "chatLunch", "ours");
    say(ann, bobsAddress, "hers");
    // Everything that the forged letters aim at is recorded here, so a single comparison after
    // them shows whether any has left a trace.
    const auto before = std::tuple(itemsOn(ann), chatOn(ann, lunch), chatOn(ann, annsChatWithBob));

    TestCorrespondent eve(addDevice("Eve", {.account = "eve@example.com"}), {std::string(qdn::quilletTopic)});
    // The letter goes out through Eve's own session, so whatever it claims, the service knows it
    // as hers. Settling lets Ann's daemon handle it before the next one.
    const auto forge = [&](const Letter& letter, const std::string& to = annsAddress) {
        ASSERT_TRUE(eve.program.run([&] { return eve.service().sendMessage(recordFields::encode(letter), {to}, 0); }));
        world.settle();
    };
    using enum Letter::Kind;
    // Eve belongs neither to Ann's chat with Bob nor to the group, so her receipts change nothing.
    // A deletion counts only from one's own devices.
    forge({.kind = receipt, .item = {{"GUID", "hers"}}, .receipt = Receipt::read});
    forge({.kind = receipt, .item = {{"GUID", "ours"}}, .receipt = Receipt::saved});
    forge({.kind = deletion, .time = INT64_MAX, .command = {{"message", Array{"hers"}}}});
    // The letters from here on fail for other reasons, among them a GUID that is already taken, a
    // text one character over the limit, a line break in a GUID, a device as destination, and an
    // unknown kind.
    forge({item, IMItem{.guid = "hers", .text = "replaced"}.encode()});
    forge({item, IMItem{.guid = "a", .itemType = IMItem::Type::renaming, .text = "Mine"}.encode()});
    forge({item, IMItem{.guid = "b", .text = std::string(messageTextSizeMax + 1, 'x')}.encode()});
    forge({item, IMItem{.guid = "c\n"}.encode()});
    forge({item, IMItem{.guid = "d"}.encode()}, TestCorrespondent::destinationOf(ann));
    forge({static_cast<Letter::Kind>(99)});
    EXPECT_EQ(std::tuple(itemsOn(ann), chatOn(ann, lunch), chatOn(ann, annsChatWithBob)), before);

    // This letter is accepted, but not what it says about itself. Both the item and the letter
    // name Bob as sender, every flag is set, and the time is the largest possible.
    const IMItem boast{.guid = "e", .handle = bobsAddress, .flags = UINT64_MAX, .time = INT64_MAX, .timeRead = 1};
    forge({item, boast.encode(), {}, bobsAddress, annsAddress});
    const IMItem taken = stored(ann, "e");
    EXPECT_EQ(taken.handle, "eve@example.com");
    // Of all the flags only these two are left; in particular the message does not pass for one of
    // Ann's own.
    EXPECT_EQ(taken.flags, messageFlag::finished | messageFlag::audio);
    // The time of arrival replaces the claimed one, and the claimed reading time is dropped.
    EXPECT_EQ(std::pair(taken.time, taken.timeRead), std::pair(nanoseconds(world.engine.wallTime()), MessageTime{0}));
}

TEST_F(Sessions, AnInvitationWaitsForItsCallAppButNoLongerThanAMinuteForItsDevice) {
    // Builds the full name of the request, as in
    // requestVCWithPerson:properties:conference:account:, and uses the Visavi account of the
    // device that the caller runs on.
    const auto call = [&](TestListener& caller, const std::string& request, const std::string& to,
                          const std::string& conference, const Dictionary& properties = {}) {
        caller.request(request + ":properties:conference:account:",
                       {to, properties, conference, accountOf(caller.program.device, visaviServiceName)});
    };
    // Compared by the clocks, each invitation would seem an hour old to Bob. Only the time it has
    // really spent waiting may count.
    bob.clock.setAhead(3600);
    bob.setFact(facts::wifi, false);
    call(app(ann), "requestVCWithPerson", bobsAddress, "stale");
    // The first invitation is now older than a minute and lapses, while those that follow are
    // still fresh when Wi-Fi returns.
    world.advance(61s);
    call(app(ann), "requestVCWithPerson", bobsAddress, "video");
    call(app(ann), "requestVCWithPerson", bobsAddress, "audio", {{"audioOnly", true}});
    call(app(ann), "requestVCWithPerson", "nobody@example.com", "vain");
    bob.setFact(facts::wifi, true);
    EXPECT_EQ(app(ann).take("invitationSentSuccessfully:").back(), (Array{"Visavi/ann@example.com", "vain", false}));

    // The call app connects only after the invitations have arrived, so it has to ask for those
    // that wait. It is given the video call, but neither the stale one nor the audio call.
    TestListener& callApp = listen(bob, kCHBListenerCapVelmarVC);
    callApp.request("requestPendingVCInvites");
    EXPECT_EQ(callApp.take("receivedInvitationFrom:properties:"),
              (std::vector<Array>{{"Visavi/bob@example.com", "video", annsAddress, Dictionary()}}));
    call(callApp, "respondToVCInvitationWithPerson", annsAddress, "video", {{"response", "accept"}});
    EXPECT_EQ(app(ann).take("receivedResponseToInvitationFrom:properties:").at(0).back(),
              (Dictionary{{"response", "accept"}}));
    call(app(ann), "cancelVCRequestWithPerson", bobsAddress, "video");
    EXPECT_EQ(callApp.take("receivedCancelInvitationFrom:properties:").size(), 1u);

    // Now Bob's clock is behind, which would make the invitation seem to come from the future. It
    // must still arrive.
    bob.clock.setAhead(-3600);
    call(app(ann), "requestVCWithPerson", bobsAddress, "later");
    EXPECT_EQ(callApp.take("receivedInvitationFrom:properties:").size(), 1u) << "whatever the clocks show";
}

TEST_F(Sessions, TheOtherSignalsOfACallArriveWithTheirArgumentsInOrder) {
    const Dictionary said{{"port", 7}};
    // Each case gives what Ann requests and what Bob's app hears. The order can change on the way:
    // the type 22 of the AV message comes first and the session ID 11 after the sender.
    const struct {
        const char* request;
        Array arguments;
        const char* heardAs;
        Array heard;  // after the account and the conference
    } cases[] = {
        {"sendCounterProposalToPerson:properties:conference:",
         {bobsAddress, said, "call"},
         "receivedCounterProposalFrom:properties:",
         {annsAddress, said}},
        {"sendVCUpdate:toPerson:conference:",
         {Bytes{1}, bobsAddress, "call"},
         "receivedUpdateFrom:data:",
         {annsAddress, Bytes{1}}},
        {"sendAVMessageToPerson:sessionID:type:userInfo:conference:",
         {bobsAddress, 11, 22, said, "call"},
         "receivedAVMessage:from:sessionID:userInfo:",
         {22u, annsAddress, 11u, said}},
        {"relay:sendInitateRequest:toPerson:",
         {"call", said, bobsAddress},
         "handleInitate:fromPerson:",
         {said, annsAddress}},
        {"relay:sendUpdate:toPerson:", {"call", said, bobsAddress}, "handleUpdate:fromPerson:", {said, annsAddress}},
        {"relay:sendCancel:toPerson:", {"call", said, bobsAddress}, "handleCancel:fromPerson:", {said, annsAddress}},
    };
    app(bob);
    // A copy is needed because both lists are completed here: the account ends the arguments, and
    // Bob's account and the conference open what is heard.
    for (auto c : cases) {
        c.arguments.push_back(accountOf(ann, visaviServiceName));
        app(ann).request(c.request + std::string("account:"), c.arguments);
        c.heard.insert(c.heard.begin(), {accountOf(bob, visaviServiceName), "call"});
        // Comparing with a list of one also shows that the signal came only once.
        EXPECT_EQ(app(bob).take(c.heardAs), std::vector<Array>{c.heard}) << c.request;
    }
}

}  // namespace
