/*
 * Runs the message store against real database files on a test device. The fixture gives each test
 * a fresh world, a store at that device's own path, and two chats with one number over two
 * services, which `both` joins into one conversation. Items go in through add() and come back
 * through the store's questions, at times through a second Chatterstore on the same path, so that
 * the disk answers and not what the first object may remember. Some tests write rows or change
 * tables by SQL, to reach states that the store's own methods would not leave.
 */
#include "platform/chatter/store/Chatterstore.h"

#include <gtest/gtest.h>

#include <set>

#include "platform/chatter/GroupView.h"
#include "platform/testing/TestWorld.h"

namespace {

using Texts = std::vector<std::string>;

Texts guids(const Result<std::vector<IMItem>>& items) { return guidsOf(*items); }

struct Store : testing::Test {
    static IMDChat chatWith(const std::string& handle, const std::string& service) {
        return {.guid = IMCopyGUIDForChat(handle, service, oneToOneChatStyle),
                .chatIdentifier = handle,
                .serviceName = service,
                .participants = {handle}};
    }
    // The chat's service replaces the item's, so a test can leave it out. What comes back is the
    // item as stored, with its rowID.
    IMItem add(IMDChat& chat, IMItem item) {
        item.service = chat.serviceName;
        return *messages.addNewItem(item, chat);
    }
    // Looks at the raw bytes of the files beside the database, not through SQL, so text left
    // behind in a free page, a journal or a write-ahead log still counts as there.
    bool anyFileHolds(std::string_view text) const {
        for (const auto& entry : std::filesystem::directory_iterator(store.file.path.parent_path()))
            if (asText(*readFile(entry.path())).find(text) != text.npos) return true;
        return false;
    }

    // The order of these members matters: the world makes the device, the device places the store,
    // and `messages` refers into the store.
    TestWorld world;
    const Device& device = world.addDevice().device;
    Chatterstore store{device};
    IMDMessageStore& messages = store.messages;
    IMDChat quillet = chatWith("+15550100", quilletServiceName), sms = chatWith("+15550100", smsServiceName);
    // The number stands twice because each of the two services has its own chat with it.
    const Conversation both{{"+15550100", "+15550100"}, oneToOneChatStyle, {quilletServiceName, smsServiceName}};
};

TEST_F(Store, AnItemEqualsItsStoredSelfAndItsSelfOnTheWire) {
    ASSERT_TRUE(store.attachments.storeAttachment({.guid = "file"}));
    // The small numbers and the strings differ from each other, so two swapped columns would show.
    // UINT64_MAX must come back whole although SQLite's integers are signed, and the quote in the
    // text would end a literal if it were pasted into a statement.
    IMItem item{0,
                "g",
                IMItem::Type::message,
                quilletServiceName,
                "account",
                "P:+1",
                "+15550100",
                "'; --",
                "subject",
                {Dictionary{{"text", "a"}}},
                UINT64_MAX,
                SendError::attachment,
                800'000'000'000'000'001,
                2,
                3,
                4,
                5,
                6,
                7,
                8,
                "plug-in",
                {0, 1},
                "parent",
                2000,
                {{"length", 3}},
                1,
                {"file"}};
    const IMItem stored = add(quillet, item);
    // The item was made with rowID 0 and the first row of a new store gets 1; nothing else may
    // differ.
    item.rowID = 1;
    EXPECT_EQ(stored, item);
    EXPECT_EQ(unarchive<IMItem>(archive(stored)), item);
    EXPECT_EQ(*Chatterstore(device).messages.chatForMessageGUID("g"), quillet);
    EXPECT_EQ(status(store.file.path).permissions(), std::filesystem::perms(0600));

    // Forty arrays inside each other are far beyond the depth of 16 that Columns::values lets
    // through, so the write has to be refused.
    Value deep;
    for (int level = 0; level < 40; ++level) deep = Array{deep};
    EXPECT_FALSE(messages.storeItem({.guid = "deep", .body = {deep}})) << "no client could be told of it";
}

TEST_F(Store, StoringOverAMessageChangesOnlyWhatTheOptionsSay) {
    // The second storing brings an empty subject, flags 0xf0f and no error; the columns here say
    // what must be in the row afterwards. With the mask 0x011 the two masked bits come from the
    // new flags and the rest from the old: 0x0f0 without 0x011 is 0x0e0, 0xf0f within 0x011 is
    // 0x001, together 0x0e1. A mask without modifyFlags changes nothing.
    const struct {
        const char* name;
        StoreOptions options;
        std::string subject;
        std::uint64_t flags;
        SendError error;
    } cases[] = {
        {"nothing", {}, "kept", 0x0f0, SendError::other},
        {"replace", {.forceReplace = true}, "", 0x0f0, SendError::other},
        {"error", {.modifyError = true}, "kept", 0x0f0, SendError::none},
        {"all flags", {.modifyFlags = true}, "kept", 0xf0f, SendError::other},
        {"some flags", {.modifyFlags = true, .flagMask = 0x011}, "kept", 0x0e1, SendError::other},
        {"a mask alone", {.flagMask = 0x011}, "kept", 0x0f0, SendError::other},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const IMItem old =
            add(quillet, {.guid = c.name, .text = "old", .subject = "kept", .flags = 0x0f0, .error = SendError::other});
        const IMItem stored = *messages.storeMessage({.guid = c.name, .text = "new", .flags = 0xf0f}, c.options);
        // The text is replaced whatever the options say, and the row keeps its rowID, so the
        // message is updated in place.
        EXPECT_EQ(std::tie(stored.rowID, stored.text, stored.subject, stored.flags, stored.error),
                  std::tuple(old.rowID, "new", c.subject, c.flags, c.error));
    }
}

TEST_F(Store, PagesOverTwoChatsGiveTheNewestOldestFirst) {
    IMDChat other = chatWith("eve@example.com", quilletServiceName);
    // Odd numbers go to one chat and even ones to the other. 5 is stored before 4, so an order by
    // row would show, and 3 has the same time as 2, so the tie between them must fall as they were
    // added.
    for (const int number : {1, 2, 3, 5, 4, 6})
        add(number % 2 ? quillet : sms, {.guid = std::to_string(number), .time = number == 3 ? 2 : number});
    add(other, {.guid = "other", .time = 4});

    // An empty GUID means from the newest on, and the three found are still given oldest first. An
    // unknown GUID gives nothing instead of starting at the newest.
    EXPECT_EQ(guids(messages.messagesIn(both, "", 3)), (Texts{"4", "5", "6"}));
    EXPECT_EQ(guids(messages.messagesIn(both, "3", UINT64_MAX)), (Texts{"1", "2"}));
    EXPECT_EQ(guids(messages.messagesIn(both, "unknown", 3)), Texts{});
    EXPECT_EQ(guids(messages.messagesIn(sms.conversation(), "", 2)), (Texts{"4", "6"}));
    EXPECT_EQ(guids(messages.messagesBeforeAndAfterGUID("3", both, 1, 2)), (Texts{"2", "3", "4", "5"}));
    // The chat with message 6 leads because its latest message is the newest, although the chat
    // with eve was written to last.
    EXPECT_EQ(store.chats.chats()->front().guid, sms.guid);

    // Here an empty GUID marks nothing, unlike in messagesIn. Marking up to 4 leaves 5 unread
    // although 5 was stored earlier, so time decides. Unread are then 5, 6 and the message from
    // the other chat, which makes 3 in the whole store.
    EXPECT_EQ(*messages.markMessagesAsRead(both, "", 9, IMDMessageStore::FromMe::no), Texts{});
    EXPECT_EQ(*messages.markMessagesAsRead(both, "4", 9, IMDMessageStore::FromMe::no), (Texts{"1", "2", "3", "4"}));
    EXPECT_EQ(guids(messages.unreadMessagesIn(both, 1, "1")), Texts{"6"});
    EXPECT_EQ(*messages.unreadCount(), 3);
    (void)messages.markMessagesAsRead(both, "6", 9, IMDMessageStore::FromMe::no);
    // With everything in the conversation read, the message named last comes back although it is
    // read itself.
    EXPECT_EQ(guids(messages.unreadMessagesIn(both, 5, "1")), Texts{"1"});
}

TEST_F(Store, RowsPutInByHandAnswerTheQuestionsAboutTheWholeStore) {
    // Columns that are not named take the table's defaults. The other four rows set cloudState to
    // 1, so this is the one that still needs to sync.
    ASSERT_TRUE(store.file.run("INSERT INTO message (GUID) VALUES ('unread')"));
    // The rows come in pairs that differ in little. 'failed' has an error and a later date than
    // 'unsent', which keeps it out of the unsent ones and makes 7 the last failure. 'copy' differs
    // from 'undelivered' in one more flag and in expireState, and must not be among the expiring.
    ASSERT_TRUE(
        store.file.run("INSERT INTO message (GUID, service, flags, error, dateSent, expireState, cloudState) VALUES "
                       "('unsent', 'SMS', 4, 0, 1, 0, 1), ('failed', 'SMS', 4, 22, 7, 0, 1), "
                       "('undelivered', 'Quillet', 260, 0, 1, 1, 1), ('copy', 'Quillet', 772, 0, 1, 3, 1)"));
    EXPECT_EQ(*messages.unreadCount(), 1);
    EXPECT_EQ(*messages.lastFailedMessageDate(), 7);
    EXPECT_EQ(guids(messages.unsentMessages()), Texts{"unsent"});
    EXPECT_EQ(guids(messages.expiringMessages()), Texts{"undelivered"});
    EXPECT_EQ(guids(messages.messagesThatNeedSyncWithNimbase(9)), Texts{"unread"});
}

TEST_F(Store, ADeletionLeavesNeitherTextNorFileAndNoRowIsUsedAgain) {
    const Path inside = store.attachments.folder / "a/picture", outside = device.folder / "facts";
    for (const Path& file : {inside, outside}) {
        ASSERT_TRUE(makeFolders(file.parent_path()) && replaceFile(file, {}));
        // The second attachment's path starts in the attachments folder but climbs out of it. Its
        // file must outlive the deletion, since a path in a row is no proof that the file belongs
        // to the store.
        const Path named = file == inside ? file : store.attachments.folder / "../../../facts";
        ASSERT_TRUE(store.attachments.storeAttachment({.guid = file.filename(), .path = named}));
    }
    const IMItem secret =
        add(quillet, {.guid = "g", .text = "planted-secret", .fileTransferGUIDs = {"picture", "facts"}});
    // A deletion that finds nothing must not change the stamp, or whoever compares stamps would
    // see news where there is none.
    const std::string stamp = *store.file.modificationStamp();
    ASSERT_TRUE(messages.deleteMessageGUIDs({"unknown"}));
    EXPECT_EQ(*store.file.modificationStamp(), stamp);
    // Shows that the search can find the text at all; without this the same search after the
    // deletion would prove nothing.
    ASSERT_TRUE(anyFileHolds("planted-secret"));

    EXPECT_EQ(*messages.deleteMessageGUIDs({"g", "unknown"}), Texts{"g"});
    EXPECT_FALSE(anyFileHolds("planted-secret"));
    EXPECT_FALSE(exists(inside.parent_path()));
    EXPECT_TRUE(exists(outside));
    EXPECT_TRUE(*messages.wasDeleted("g"));
    EXPECT_NE(*store.file.modificationStamp(), stamp);
    // The deleted message had the highest rowID. SQLite would by default give that number out
    // again, and whoever remembered it would then mean another message.
    EXPECT_GT(add(quillet, {.guid = "next"}).rowID, secret.rowID);
}

TEST_F(Store, AnEarlierVersionsMessagesAreThere) {
    add(quillet, {.guid = "g", .text = "kept"});
    // A second connection takes the tables back to an older shape, and version 0 makes the next
    // opening go through the steps again. Those must restore what was dropped and keep the
    // message.
    sql::Database earlier = *sql::Database::open(store.file.path, {});
    for (const char* change : {"DROP TABLE deferred", "ALTER TABLE deleted DROP COLUMN sender",
                               "ALTER TABLE store DROP COLUMN moved", "PRAGMA user_version = 0"})
        ASSERT_TRUE(earlier.run(change)) << change;
    Chatterstore now(device);
    EXPECT_EQ((*now.messages.itemWithGUID("g"))->text, "kept");
    EXPECT_TRUE(now.messages.deleteMessageGUIDs({"g"}));
}

// As such a version has stored it: Fay was added, removed and added again, Eve was removed, and the name changed.
TEST_F(Store, AnEarlierVersionsGroupGetsItsDatesAndALaterOneKeepsThem) {
    using enum IMItem::Type;
    IMDChat lunch{.guid = "Quillet/43/lunch",
                  .style = groupChatStyle,
                  .serviceName = quilletServiceName,
                  .displayName = "Lunch",
                  .lastAddressedHandle = "ann",
                  .participants = {"bob", "fay"}};
    // The time serves as GUID too, so each note is an item of its own. Without `by` there is no
    // handle, and the author is then found from senderLogin.
    const auto note = [&](IMItem::Type type, MessageTime time, const std::string& what, const std::string& by = {}) {
        add(lunch, {.guid = std::to_string(time),
                    .itemType = type,
                    .senderLogin = "ann",
                    .handle = by,
                    .text = type == renaming ? what : "",
                    .time = time,
                    .association = {{"member", what}}});
    };
    note(renaming, 11, "Zoo");
    note(invitation, 12, "fay", "bob");
    note(removal, 13, "fay", "bob");
    note(removal, 14, "eve");
    note(invitation, 15, "fay");
    note(renaming, 16, "Lunch", "bob");
    note(leaving, 17, "", "carl");
    IMDChat later = lunch;
    later.guid = "Quillet/43/later";
    // This group has its dates already. The removal of fay at 9 is later than her noted 3, yet 3
    // must stay, because a step may not overwrite a date.
    GroupView dated{{{"ann", 1}, {"bob", 2}, {"fay", 3, true}}, "Dinner", 4};
    dated.storeIn(later, "ann", {});
    add(later, {.guid = "later", .itemType = removal, .time = 9, .association = {{"member", "fay"}}});
    ASSERT_TRUE(sql::Database::open(store.file.path, {})->run("PRAGMA user_version = 3"));

    // Opens the store anew, which is when the steps run. The people go into a set because their
    // order in the view depends on the order in which the changes are met.
    const auto viewIn = [&](const IMDChat& chat) {
        const GroupView view = GroupView::of(**Chatterstore(device).chats.chatWithGUID(chat.guid));
        std::set<std::tuple<std::string, MessageTime, bool>> people;
        for (const auto& [address, date, hasGone] : view.people) people.emplace(address, date, hasGone);
        return std::tuple(people, view.name, view.nameDate);
    };
    using People = decltype(std::get<0>(viewIn(lunch)));
    // carl and eve are no participants and are known just from their leaving and removal. fay has
    // the date of her last invitation, 15, not 12 or 13. ann and bob have no change of their own
    // and stay at 0.
    EXPECT_EQ(
        viewIn(lunch),
        std::tuple(
            People{{"ann", 0, false}, {"bob", 0, false}, {"carl", 17, true}, {"eve", 14, true}, {"fay", 15, false}},
            "Lunch", 16));
    EXPECT_EQ(viewIn(later), std::tuple(People{{"ann", 1, false}, {"bob", 2, false}, {"fay", 3, true}}, "Dinner", 4));
}

TEST_F(Store, ManyFilesOfOneSenderHoldUpNoOthers) {
    const auto receive = [&](const std::string& handle, const Texts& files) {
        for (const std::string& file : files)
            ASSERT_TRUE(store.attachments.storeAttachment({.guid = file, .state = IMFileTransfer::State::accepted}));
        add(quillet, {.guid = "of " + files.front(), .handle = handle, .fileTransferGUIDs = files});
    };
    receive("eve", {"e1", "e2", "e3", "e4", "e5"});
    // A second message from eve. If files were ranked by message and not by sender, e6 would be a
    // first file and come before b1.
    receive("eve", {"e6"});
    receive("bob", {"b1", "b2"});
    Texts order;
    for (const IMFileTransfer& transfer : *store.attachments.unfinishedDownloads()) order.push_back(transfer.guid);
    EXPECT_EQ(order, (Texts{"e1", "b1", "e2", "b2", "e3", "e4", "e5", "e6"}));
}

TEST_F(Store, AFailedWriteKeepsNothingAndAFailedReadIsNoEmptyAnswer) {
    // An item without a GUID is refused, and the chat that would have been made for it must not
    // stay behind either.
    EXPECT_FALSE(messages.addNewItem({}, quillet));
    EXPECT_TRUE(store.chats.chats()->empty());

    const Path broken = device.folder / "broken.sqlite";
    ASSERT_TRUE(replaceFile(broken, Bytes(4096, 'x')));
    // The file is no database, so the question has to fail and not say that there is no such
    // message. Once the file is gone the same object answers, so a failed opening is not final.
    Chatterstore other(device, broken);
    EXPECT_FALSE(other.messages.itemWithGUID("g"));
    remove(broken);
    EXPECT_EQ(*other.messages.itemWithGUID("g"), std::nullopt);
}

}  // namespace
