#include <unistd.h>

#include "messaging/parleyd/IMDSpamMessageCreator.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/LockFacts.h"
#include "tests/messaging/OnePhone.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

struct History : OnePhone {
    Array page(std::uint64_t limit, const Array& services = {"Quillet"}, const Value& before = {}) {
        app.request("loadHistoryForIDs:style:onServices:limit:beforeGUID:afterGUID:chatID:queryID:",
                    {bob, 45, services, limit, before, {}, "chat", "query"});
        return app.take("historyQuery:chatID:services:finishedWithResult:limit:").at(0);
    }
    void storeReaction(const std::string& guid, const std::string& parent) {
        store(
            {.guid = guid, .associatedMessageGUID = parent, .associatedMessageType = IMItem::firstAcknowledgmentType});
    }

    const Array bob{"bob@example.com"}, quillet{"Quillet"};
    TestListener& app = listen(kCHBListenerCapChats | kCHBListenerCapFileTransfers);
};

TEST_F(History, APageThatIsMostlyReactionsIsFetchedTwiceAsLong) {
    TestListener& other = listen(kCHBListenerCapChats);
    for (const char* guid : {"A", "B", "C"}) store({.guid = guid});
    for (const char* guid : {"r1", "r2", "r3"}) storeReaction(guid, "C");
    const std::tuple<std::uint64_t, Texts, std::uint64_t> cases[] = {
        {1, {"r3"}, 1},
        {2, {"C", "r1", "r2", "r3"}, 4},
        {5, {"B", "C", "r1", "r2", "r3"}, 5},
        {UINT64_MAX, {"A", "B", "C", "r1", "r2", "r3"}, UINT64_MAX},
    };
    for (const auto& [limit, guids, reported] : cases) {
        const Array answer = page(limit);
        EXPECT_EQ(guidsIn(answer[3]), guids);
        EXPECT_EQ(answer[4], reported);
    }
    EXPECT_THAT(guidsIn(page(1, quillet, "B")[3]), ElementsAre("A"));
    EXPECT_EQ(page(7, {"Visavi"}), (Array{"query", "chat", Array{"Visavi"}, {}, 7u}));
    EXPECT_EQ(page(7, {})[3], Value());
    EXPECT_THAT(other.take("limit:"), IsEmpty());
}

TEST_F(History, UnreadReactionsBringTheirMessages) {
    store({.guid = "read", .timeRead = 1});
    store({.guid = "unread"});
    storeReaction("r1", "part:0/read");
    storeReaction("r2", "part:read");
    storeReaction("r3", "unread");
    app.request("loadUnreadForIDs:style:onServices:limit:fallbackGUID:chatId:queryID:",
                {bob, 45, quillet, 10, {}, {}, {}});
    EXPECT_THAT(guidsIn(app.take("finishedWithResult:limit:").at(0)[3]),
                ElementsAre("read", "unread", "r1", "r2", "r3"));
}

TEST_F(History, FindsAMessageAndWhatLiesAroundItWhateverTheStyle) {
    const IMDChat group = chatWith("room", "Quillet", groupChatStyle);
    for (const char* guid : {"A", "B", "C", "D"}) store({.guid = guid}, group);
    app.request(
        "loadPagedHistoryForGUID:chatIdentifiers:style:onServices:numberOfMessagesBefore:numberOfMessagesAfter:chatID:"
        "queryID:",
        {"C", Array{"room"}, 45, quillet, 1, 5, {}, {}});
    EXPECT_THAT(guidsIn(app.take("finishedWithResult:").at(0)[5]), ElementsAre("B", "C", "D"));

    for (const char* guid : {"A", "unknown"}) app.request("loadMessageWithGUID:queryID:", {guid, "query"});
    const std::vector<Array> answers = app.take("chatGUIDs:");
    EXPECT_EQ(answers.at(0)[2], Array{group.guid});
    EXPECT_EQ(answers.at(1), (Array{"query", {}, Array()}));
}

TEST_F(History, DeletionsAreToldAndReachTheUsersOtherDevice) {
    constexpr const char* deleted = "historicalMessageGUIDsDeleted:chatGUIDs:queryID:";
    TestDevice& tablet = addPhone("Tablet", "ann@example.com");
    for (TestDevice* device : {&phone, &tablet})
        TestMessaging::inDaemon(*device, [](IMDaemon& daemon) {
            for (const char* guid : {"A", "B", "C"})
                *daemon.hub.intake.simulate({.guid = guid, .service = "Quillet", .handle = "bob@example.com"},
                                            chatWith("bob@example.com"));
        });
    const auto leftOnTablet = [&] {
        world.advance(5s);
        return TestMessaging::inDaemon(
            tablet, [](IMDaemon& daemon) { return guidsOf(*daemon.hub.store.messages.messagesAfterRow(0, 10)); });
    };

    app.request("deleteMessageWithGUIDs:queryID:", {Array{"unknown"}, "0"});
    app.request("deleteMessageWithGUIDs:queryID:", {Array{"A", "unknown"}, "1"});
    EXPECT_THAT(app.take(deleted), ElementsAre(Array{Array{"A"}, {}, "1"}));
    EXPECT_THAT(leftOnTablet(), ElementsAre("B", "C"));

    const std::string chat = chatWith("bob@example.com").guid;
    constexpr const char* clear = "clearHistoryForIDs:style:onServices:beforeGUID:afterGUID:chatID:queryID:";
    app.request(clear, {bob, 45, quillet, "C", {}, chat, "2"});
    EXPECT_THAT(app.take(deleted), ElementsAre(Array{{}, {}, "2"}));
    EXPECT_THAT(leftOnTablet(), ElementsAre("B", "C"));
    app.request(clear, {bob, 45, quillet, {}, {}, chat, "3"});
    EXPECT_THAT(app.take(deleted), ElementsAre(Array{Array{"B", "C"}, Array{chat}, "3"}));
    EXPECT_THAT(leftOnTablet(), IsEmpty());
}

TEST_F(History, ATransferIsItsCreatorsAndItsBestVariantIsItsFile) {
    const Path file = world.folder() / "picture.jpg";
    *replaceFile(file, toBytes("picture"));
    app.request("fileTransfer:createdWithProperties:", {"", Dictionary{{"path", file.native()}}});
    EXPECT_EQ(logged("Empty guid passed to: fileTransfer:createdWithProperties:"), 1);
    app.request("fileTransfer:createdWithProperties:", {"T", Dictionary{{"path", file.native()}}});
    const IMFileTransfer transfer =
        *inDaemon([](IMDaemon& daemon) { return daemon.hub.transfers.transferForGUID("T"); });
    EXPECT_EQ(transfer.properties.get("creatorPID", 0), app.program.peer().process);
    EXPECT_TRUE(listen(kCHBListenerCapFileTransfers).setupInformation->contains("fileTransfers"));
    EXPECT_EQ(app.request("markAttachment:sender:recipients:isIncoming:", {"T", {}, {}, true}).results, Array{true});

    for (const char* guid : {"T", "T", "unknown"})
        app.request("downloadHighQualityVariantOfFileTransferWithGUID:", {guid});
    EXPECT_EQ(app.take("highQualityDownloadSucceededWithPath:"), std::vector(2, Array{"T", transfer.path}));
    EXPECT_THAT(app.take("fileTransferHighQualityDownloadFailed:"), ElementsAre(Array{"unknown"}));

    app.request("deleteFileTransferWithGUID:", {"T"});
    EXPECT_FALSE(std::filesystem::exists(transfer.path));
}

TEST_F(History, SpamIsReportedWithinItsLimits) {
    IMDChat group = chatWith("room", "Quillet", groupChatStyle);
    group.groupID = "G";
    for (const char* guid : {"A", "B", "C"}) store({.guid = guid}, group);
    const auto report = [&](TestListener& reporter, bool automatic) {
        phone.log->clear();
        reporter.request("markAsSpamForIDs:style:onServices:chatID:queryID:autoReport:",
                         {Array{"room"}, 43, quillet, group.guid, "query", automatic});
        return reporter.take("markAsSpamQuery:chatID:services:finishedWithResult:");
    };
    const auto isJunk = [&] {
        return inDaemon([&](IMDaemon& daemon) {
            return daemon.hub.blocked.blocksGroup("G") &&
                   daemon.hub.chats.existingChatWithGUID(group.guid)->wasReportedAsJunk;
        });
    };

    EXPECT_THAT(report(app, true), IsEmpty());
    EXPECT_EQ(logged("QDNReportQuilletSpam"), 2);
    EXPECT_FALSE(isJunk());

    phone.setFact(facts::serverBags, Dictionary{{"0", Dictionary{{"max-spam-messages-per-report", 5}}}});
    TestListener& excluded =
        listenWith(phone, {.capabilities = kCHBListenerCapMessageHistory, .bundleID = "com.velmar.Wendrik"});
    EXPECT_THAT(report(excluded, false), ElementsAre(Array{"query", group.guid, quillet, 3u}));
    EXPECT_EQ(logged("QDNReportQuilletSpam"), 0);
    EXPECT_TRUE(isJunk());
}

TEST(SpamReport, CutsTextsAndLeavesOutTheUsersOwnAndSMS) {
    const Dictionary report = IMDSpamMessageCreator{.maxMessageLength = 2, .maxMessagesToReport = 1}.reportFor(
        {{.guid = "old", .service = "Quillet"},
         {.guid = "new", .service = "Quillet", .text = "äöü"},
         {.guid = "sms", .service = "SMS"},
         {.guid = "own", .service = "Quillet", .flags = messageFlag::fromMe}});
    ASSERT_THAT(report, SizeIs(1));
    EXPECT_EQ(report.get("new", Dictionary()).at("text"), "äö");
}

TEST_F(History, WhatIsRecordedHereCanBeReplayedElsewhere) {
    const std::string name = "recording-" + std::to_string(getpid()), recording = world.folder() / name;
    const auto simulate = [&](const char* text) {
        app.request("simulateMessageReceive:serviceName:handles:sender:", {text, "Quillet", bob, bob[0]});
    };
    const auto textsOn = [&](const TestDevice& device) {
        Texts texts;
        for (const IMItem& item : TestMessaging::inDaemon(
                 device, [](IMDaemon& daemon) { return *daemon.hub.store.messages.messagesAfterRow(0, 10); }))
            texts.push_back(item.text);
        return texts;
    };
    simulate("before");
    app.request("beginRecordingMessagesToReplayDatabase:", {recording});
    simulate("during");
    app.request("replayMessagesFromDatabasePath:", {recording});
    EXPECT_EQ(logged("A replay or a recording is under way"), 1);
    app.request("stopRecordingMessagesReplayDatabase");
    simulate("after");

    TestDevice& other = addPhone("Other", "ann@example.com");
    TestListener& tester = TestMessaging::listen(other, kCHBListenerCapChats);
    for (const std::string& path : {recording + "-missing", recording, recording})
        tester.request("replayMessagesFromDatabasePath:", {path});
    EXPECT_THAT(textsOn(other), ElementsAre("during"));
    EXPECT_THAT(tester.take("messageReceived:"), SizeIs(1));

    std::filesystem::create_symlink(StoreFile::pathOn(phone.device), recording + "-own");
    app.request("replayMessagesFromDatabasePath:", {recording + "-own"});
    EXPECT_EQ(logged("The replay is complete"), 1);
    EXPECT_THAT(textsOn(phone), ElementsAre("before", "during", "after"));
    for (const auto& entry : std::filesystem::directory_iterator("/tmp"))
        EXPECT_THAT(entry.path().native(), Not(testing::HasSubstr(name)));
}

TEST_F(History, TheStoreFromBeforeTheFirstUnlockIsNoReplayDatabase) {
    phone.setFact(facts::lockState, facts::bagLocked);
    phone.reboot();
    TestListener& tester = listen(0);
    for (const char* request : {"replayMessagesFromDatabasePath:", "beginRecordingMessagesToReplayDatabase:"})
        tester.request(request, {StoreFile::unprotectedPathOn(phone.device).native()});
    EXPECT_EQ(logged("Not replaying"), 1);
    EXPECT_EQ(logged("Not recording into the message store itself"), 1);
}

TEST_F(History, TheParticipantVersionIsSetOnGroupsOnly) {
    const IMDChat group = chatWith("name", "Quillet", groupChatStyle), single = chatWith("name");
    store({.guid = "A"}, group);
    store({.guid = "B"}, single);
    app.request("debugUpdateGroupParticipantversion:chatIdentifier:", {7, "name"});
    inDaemon([&](IMDaemon& daemon) {
        EXPECT_EQ(daemon.hub.chats.existingChatWithGUID(group.guid)->properties.get("pv", 0), 7);
        EXPECT_TRUE(daemon.hub.chats.existingChatWithGUID(single.guid)->properties.empty());
    });
}

}  // namespace
