#include "platform/chatter/store/IMDMessageStore.h"

#include <algorithm>

#include "platform/chatter/store/Chatterstore.h"
#include "platform/chatter/store/Columns.h"
#include "platform/chatter/store/Schema.h"

namespace {

constexpr auto listItemColumns = [](auto& item, auto field) { IMItem::columns(item, field); };
using ItemColumns = Columns<IMItem, listItemColumns>;
using Items = IMDMessageStore::Items;
using GUIDs = IMDMessageStore::GUIDs;

// A page ends here whatever its limit: it is more than a frame could carry.
constexpr std::size_t pageBytesMax = 32 << 20;
constexpr int lateMessagesMax = 1000, replySizeMax = 64;
constexpr int deletedMessage = static_cast<int>(schema::Deleted::message);

// Both take the chat's GUID. The first walks the chat, the second the unread messages of all chats.
const std::string inChat =
    "chatMessage j CROSS JOIN message m ON m.rowID = j.message WHERE j.chat = (SELECT rowID FROM chat WHERE GUID = ?)";
const std::string unreadInChat = "message m INDEXED BY unread CROSS JOIN chatMessage j ON j.message = m.rowID WHERE " +
                                 schema::unread + " AND j.chat = (SELECT rowID FROM chat WHERE GUID = ?)";
const std::string newestFirst = " ORDER BY j.date DESC, j.message DESC";

std::int64_t rowLimit(std::uint64_t limit) { return std::min<std::uint64_t>(limit, INT64_MAX); }

void sortByTime(Items& items) {
    std::ranges::sort(items, {}, [](const IMItem& item) { return std::pair(item.time, item.rowID); });
}

void keepLast(Items& items, std::uint64_t count) {
    if (items.size() > count) items.erase(items.begin(), items.end() - static_cast<std::ptrdiff_t>(count));
}

std::optional<IMItem> firstOf(Items items) {
    return items.empty() ? std::nullopt : std::optional(std::move(items.front()));
}

IMItem storedOver(const IMItem& old, const IMItem& given, const StoreOptions& options) {
    Dictionary fields = options.forceReplace ? Dictionary() : old.encode();
    fields.merge(given.encode());
    IMItem item = *IMItem::decode(fields);
    const std::uint64_t mask = !options.modifyFlags ? 0 : options.flagMask ? options.flagMask : ~std::uint64_t{0};
    item.rowID = old.rowID;
    item.flags = (old.flags & ~mask) | (given.flags & mask);
    item.error = options.modifyError ? given.error : old.error;
    return item;
}

}  // namespace

Result<Items> IMDMessageStore::itemsFrom(const std::string& source, const Array& arguments, std::size_t bytesMax) {
    static const std::string select =
        "SELECT m.rowID, (SELECT ID FROM handle WHERE rowID = m.handle), "
        "EXISTS (SELECT 1 FROM messageAttachment WHERE message = m.rowID), " +
        ItemColumns::names("m.") + " FROM ";
    Items items;
    std::size_t bytes = 0;
    TRY(file_.run(select + source, arguments, [&](const sql::Statement& row) -> Result<bool> {
        IMItem& item = items.emplace_back(ItemColumns::read(row, 3));
        item.rowID = row.integer(0);
        item.handle = row.text(1);
        if (row.integer(2))
            item.fileTransferGUIDs =
                TRY(file_.texts("SELECT a.GUID FROM messageAttachment l JOIN attachment a ON "
                                "a.rowID = l.attachment WHERE l.message = ? ORDER BY l.position",
                                {item.rowID}));
        bytes += sizeof item + item.text.size() + item.subject.size() + item.payload.size();
        return bytes < bytesMax;
    }));
    return items;
}

Result<std::optional<IMItem>> IMDMessageStore::itemWithGUID(const std::string& guid) {
    return firstOf(TRY(itemsFrom("message m WHERE m.GUID = ?", {guid})));
}

Result<std::optional<IMItem>> IMDMessageStore::messageWithGUID(const std::string& guid) {
    return firstOf(TRY(itemsFrom("message m WHERE m.GUID = ? AND m.itemType = 0", {guid})));
}

Result<Items> IMDMessageStore::messagesWithGUIDs(const GUIDs& guids) {
    Items items;
    for (const std::string& guid : guids)
        if (auto item = TRY(itemWithGUID(guid))) items.push_back(std::move(*item));
    return items;
}

Result<bool> IMDMessageStore::wasDeleted(const std::string& guid) {
    return TRY(file_.integer("SELECT 1 FROM deleted WHERE GUID = ? AND kind = ?", {guid, deletedMessage})) != 0;
}

Result<std::vector<IMDChat>> IMDMessageStore::chatsForMessageGUID(const std::string& guid) {
    return chats_.chatsWithMessage(guid);
}

Result<std::optional<IMDChat>> IMDMessageStore::chatForMessageGUID(const std::string& guid) {
    std::vector<IMDChat> found = TRY(chatsForMessageGUID(guid));
    return found.empty() ? std::nullopt : std::optional(std::move(found.front()));
}

Result<void> IMDMessageStore::put(const IMItem& item) {
    static const std::string upsert =
        ItemColumns::upsert("message", "handle", "(SELECT rowID FROM handle WHERE ID = ? AND service = ?)");
    if (item.guid.empty()) return posixError(posix::invalidArgument, "a message needs a GUID");
    Array values = TRY(ItemColumns::values(item));
    values.insert(values.end(), {item.handle, item.service});
    if (!item.handle.empty()) TRY(chats_.storeHandle(item.handle, item.service));
    TRY(file_.run(upsert, values));

    const std::int64_t row = TRY(file_.integer("SELECT rowID FROM message WHERE GUID = ?", {item.guid}));
    TRY(file_.run("UPDATE chatMessage SET date = ?1 WHERE message = ?2 AND date != ?1", {item.time, row}));
    TRY(file_.run("DELETE FROM messageAttachment WHERE message = ?", {row}));
    int position = 0;
    for (const std::string& transfer : item.fileTransferGUIDs)
        TRY(file_.run("INSERT INTO messageAttachment SELECT ?, ?, rowID FROM attachment WHERE GUID = ?",
                      {row, position++, transfer}));
    return {};
}

Result<IMItem> IMDMessageStore::storeMessage(const IMItem& message, const StoreOptions& options) {
    std::optional<IMItem> stored;
    TRY(file_.write([&]() -> Result<void> {
        stored = TRY(changeItem(message.guid, [&](IMItem& old) { old = storedOver(old, message, options); }));
        if (stored) return {};
        TRY(put(message));
        stored = TRY(itemWithGUID(message.guid));
        return {};
    }));
    return std::move(stored).value();
}

Result<std::optional<IMItem>> IMDMessageStore::changeItem(const std::string& guid,
                                                          const std::function<void(IMItem&)>& change) {
    std::optional<IMItem> item;
    TRY(file_.write([&]() -> Result<void> {
        const std::optional<IMItem> old = item = TRY(itemWithGUID(guid));
        if (item) change(*item);
        if (item == old) return {};
        TRY(put(*item));
        item = TRY(itemWithGUID(guid));
        return {};
    }));
    return item;
}

Result<IMItem> IMDMessageStore::addNewItem(const IMItem& item, IMDChat& chat) {
    IMItem stored;
    TRY(file_.write([&]() -> Result<void> {
        chat = TRY(chats_.storeChat(chat));
        stored = TRY(storeItem(item));
        return addItem(stored, chat);
    }));
    return stored;
}

Result<IMItem> IMDMessageStore::storeItemInChat(IMItem item, const IMDChat& chat, MessageTime now) {
    TRY(file_.write([&]() -> Result<void> {
        const bool isNew = !TRY(itemWithGUID(item.guid));
        if (isNew) {
            if (item.service.empty()) item.service = chat.serviceName;
            if (item.accountID.empty()) item.accountID = chat.accountID;
            if (item.time == 0) item.time = now;
            if (item.isFromMe() && !item.isSent()) item.flags |= messageFlag::simulated;
        }
        item = TRY(storeItem(item));
        return isNew ? addItem(item, chat) : Result<void>();
    }));
    return item;
}

// By the chat's GUID: its row may be that of the unprotected file.
Result<void> IMDMessageStore::addItem(const IMItem& stored, const IMDChat& chat) {
    return file_.write([&] {
        return file_.run("INSERT OR IGNORE INTO chatMessage SELECT rowID, ?, ? FROM chat WHERE GUID = ?",
                         {stored.time, stored.rowID, chat.guid});
    });
}

Result<void> IMDMessageStore::updateUnformattedID(const std::string& unformatted, const std::string& buddyID,
                                                  const std::string& service) {
    return file_.write([&] {
        return file_.run("UPDATE handle SET unformattedID = ? WHERE ID = ? AND service = ?",
                         {unformatted, buddyID, service});
    });
}

Result<std::optional<IMDMessageStore::Place>> IMDMessageStore::placeOf(const std::string& guid) {
    std::optional<Place> place;
    TRY(file_.eachRow(
        "SELECT j.date, j.message FROM message m JOIN chatMessage j ON j.message = m.rowID WHERE m.GUID = ?", {guid},
        [&](const sql::Statement& row) {
            place = Place{row.integer(0), row.integer(1)};
        }));
    return place;
}

// One query for each chat: one over all of them would sort their whole history.
Result<Items> IMDMessageStore::page(const Conversation& conversation, Place beyond, Direction direction,
                                    std::uint64_t limit) {
    static const std::string back = inChat + " AND (j.date, j.message) < (?, ?)" + newestFirst + " LIMIT ?";
    static const std::string forward = inChat + " AND (j.date, j.message) > (?, ?) ORDER BY j.date, j.message LIMIT ?";
    Items items;
    for (const std::string& chat : conversation.chatGUIDs()) {
        Items some = TRY(itemsFrom(direction == Direction::back ? back : forward,
                                   {chat, beyond.date, beyond.row, rowLimit(limit)}, pageBytesMax));
        std::ranges::move(some, std::back_inserter(items));
    }
    sortByTime(items);
    if (direction == Direction::back) keepLast(items, limit);
    if (items.size() > limit) items.resize(limit);
    return items;
}

Result<Items> IMDMessageStore::messagesIn(const Conversation& conversation, const std::string& beforeGUID,
                                          std::uint64_t limit) {
    const std::optional<Place> place = beforeGUID.empty() ? Place() : TRY(placeOf(beforeGUID));
    if (!place) return Items();
    return page(conversation, *place, Direction::back, limit);
}

Result<Items> IMDMessageStore::messagesBeforeAndAfterGUID(const std::string& guid, const Conversation& conversation,
                                                          std::uint64_t before, std::uint64_t after) {
    const std::optional<Place> place = TRY(placeOf(guid));
    if (!place) return Items();
    Items items = TRY(page(conversation, *place, Direction::back, before));
    const Place justBefore{place->date, place->row - 1};
    Items rest = TRY(page(conversation, justBefore, Direction::forward, rowLimit(after) + std::uint64_t{1}));
    std::ranges::move(rest, std::back_inserter(items));
    return items;
}

Result<Items> IMDMessageStore::unreadMessagesIn(const Conversation& conversation, std::uint64_t limit,
                                                const std::string& fallbackGUID) {
    Items items;
    for (const std::string& chat : conversation.chatGUIDs()) {
        Items some = TRY(itemsFrom(unreadInChat + newestFirst + " LIMIT ?", {chat, rowLimit(limit)}, pageBytesMax));
        std::ranges::move(some, std::back_inserter(items));
    }
    if (items.empty()) return messagesWithGUIDs({fallbackGUID});
    sortByTime(items);
    keepLast(items, limit);
    return items;
}

Result<std::vector<std::string>> IMDMessageStore::frequentRepliesIn(const Conversation& conversation,
                                                                    std::uint64_t limit) {
    std::map<std::string, int> uses;
    for (const IMItem& item : TRY(page(conversation, {}, Direction::back, lateMessagesMax)))
        if (item.isFromMe() && item.isMessage() && !item.isAssociatedMessageItem() && !item.text.empty() &&
            item.text.size() <= replySizeMax)
            ++uses[item.text];

    std::vector<std::string> replies;
    for (const auto& [text, count] : uses) replies.push_back(text);
    std::ranges::stable_sort(replies, std::greater(), [&](const std::string& text) { return uses.at(text); });
    if (replies.size() > limit) replies.resize(limit);
    return replies;
}

Result<std::optional<IMItem>> IMDMessageStore::lastMessageOf(const IMDChat& chat) {
    static const std::string last = inChat + newestFirst + " LIMIT 1";
    return firstOf(TRY(itemsFrom(last, {chat.guid})));
}

Result<GUIDs> IMDMessageStore::markMessagesAsRead(const Conversation& conversation, const std::string& upToGUID,
                                                  MessageTime readDate, FromMe fromMe) {
    // Of the user's own only what has arrived; of what another device has sent that isn't known here.
    const std::string ownArrived =
        inChat + " AND m.itemType = 0 AND m.flags & 4 AND m.error = 0 AND (m.dateDelivered OR m.flags & 0x200)";
    const std::string candidates = "SELECT m.GUID, m.dateRead, j.date, j.message FROM " +
                                   (fromMe == FromMe::no ? unreadInChat : ownArrived) +
                                   " AND (j.date, j.message) <= (?, ?)" + newestFirst;
    std::map<std::pair<MessageTime, std::int64_t>, std::string> unread;
    GUIDs marked;
    TRY(file_.write([&]() -> Result<void> {
        const std::optional<Place> place = TRY(placeOf(upToGUID));
        if (!place) return {};
        for (const std::string& chat : conversation.chatGUIDs())
            TRY(file_.run(candidates, {chat, place->date, place->row}, [&](const sql::Statement& row) {
                if (row.integer(1) == 0) unread[{row.integer(2), row.integer(3)}] = row.text(0);
                return row.integer(1) == 0;
            }));
        for (const auto& [order, guid] : unread) {
            TRY(
                file_.run("UPDATE message SET dateRead = ?1, dateDelivered = iif(dateDelivered, dateDelivered, ?1) "
                          "WHERE GUID = ?2",
                          {readDate, guid}));
            marked.push_back(guid);
        }
        return {};
    }));
    return marked;
}

Result<GUIDs> IMDMessageStore::deleteMessageGUIDs(const GUIDs& guids) {
    GUIDs deleted;
    TRY(file_.write([&]() -> Result<void> {
        for (const std::string& guid : guids) {
            const std::optional<IMItem> item = TRY(itemWithGUID(guid));
            if (!item) continue;
            TRY(file_.run("DELETE FROM message WHERE rowID = ?", {item->rowID}));
            for (const std::string& transfer : item->fileTransferGUIDs)
                if (!TRY(attachments_.belongsToMessage(transfer)))
                    TRY(attachments_.deleteAttachmentsWithGUIDs({transfer}));
            deleted.push_back(guid);
        }
        if (!deleted.empty()) file_.afterDeletion();
        return noteAsDeleted(deleted);
    }));
    return deleted;
}

Result<GUIDs> IMDMessageStore::deleteMessagesIn(const Conversation& conversation, MessageTime sentUntil) {
    GUIDs deleted;
    TRY(file_.write([&]() -> Result<void> {
        GUIDs guids;
        for (const std::string& chat : conversation.chatGUIDs())
            TRY(file_.eachRow("SELECT m.GUID FROM " + inChat + " AND j.date <= ? ORDER BY j.date, j.message",
                              {chat, sentUntil}, [&](const sql::Statement& row) { guids.push_back(row.text(0)); }));
        deleted = TRY(deleteMessageGUIDs(guids));
        return {};
    }));
    return deleted;
}

Result<void> IMDMessageStore::noteAsDeleted(const GUIDs& guids) {
    return file_.write([&]() -> Result<void> {
        for (const std::string& guid : guids)
            TRY(file_.run("INSERT OR IGNORE INTO deleted (GUID, kind) VALUES (?, ?)", {guid, deletedMessage}));
        return {};
    });
}

Result<std::int64_t> IMDMessageStore::unreadCount() {
    return file_.integer("SELECT count(*) FROM message m INDEXED BY unread WHERE " + schema::unread +
                         " AND NOT EXISTS (SELECT 1 FROM chatMessage j JOIN chat c ON c.rowID = j.chat "
                         "WHERE j.message = m.rowID AND c.isFiltered)");
}

Result<MessageTime> IMDMessageStore::lastFailedMessageDate() {
    return file_.integer("SELECT max(dateSent) FROM message INDEXED BY failed WHERE " + schema::failed);
}

Result<std::int64_t> IMDMessageStore::unsentCount(const std::string& service) {
    return file_.integer("SELECT count(*) FROM message INDEXED BY unsent WHERE " + schema::unsent + " AND service = ?",
                         {service});
}

Result<bool> IMDMessageStore::hasUnsentMessages() {
    return TRY(file_.integer("SELECT 1 FROM message INDEXED BY unsent WHERE " + schema::unsent)) != 0;
}

Result<Items> IMDMessageStore::unsentMessages() {
    return itemsFrom("message m INDEXED BY unsent WHERE " + schema::unsent + " ORDER BY m.rowID", {});
}

Result<Items> IMDMessageStore::expiringMessages() {
    return itemsFrom("message m INDEXED BY expiring WHERE " + schema::expiring + " ORDER BY m.rowID", {});
}

Result<Items> IMDMessageStore::undeliveredOneToOneQuillets(std::int64_t afterRow, std::uint64_t limit) {
    return itemsFrom("message m INDEXED BY undelivered WHERE " + schema::undelivered +
                         " AND m.rowID > ? AND m.error = 0 AND EXISTS (SELECT 1 FROM chatMessage j JOIN chat c ON "
                         "c.rowID = j.chat WHERE j.message = m.rowID AND c.style = ?) ORDER BY m.rowID LIMIT ?",
                     {TRY(file_.isUnprotected()) ? 0 : afterRow, oneToOneChatStyle, rowLimit(limit)});
}

Result<bool> IMDMessageStore::hasExpiringMessages() {
    return TRY(file_.integer("SELECT 1 FROM message INDEXED BY expiring WHERE " + schema::expiring)) != 0;
}

Result<std::int64_t> IMDMessageStore::greatestRow() { return file_.integer("SELECT max(rowID) FROM message"); }

Result<std::int64_t> IMDMessageStore::sequenceNumber() {
    return file_.integer("SELECT seq FROM sqlite_sequence WHERE name = 'message'");
}

Result<Items> IMDMessageStore::messagesBetweenRows(std::int64_t first, std::int64_t last, std::size_t bytesMax) {
    return itemsFrom("message m WHERE m.rowID > ? AND m.rowID <= ? ORDER BY m.rowID", {first, last}, bytesMax);
}

Result<Items> IMDMessageStore::messagesThatNeedSyncWithNimbase(std::uint64_t limit) {
    return itemsFrom("message m INDEXED BY dirty WHERE " + schema::dirty + " ORDER BY m.rowID LIMIT ?",
                     {rowLimit(limit)}, pageBytesMax);
}

Result<Items> IMDMessageStore::messagesAfterRow(std::int64_t row, std::uint64_t limit) {
    return itemsFrom("message m WHERE m.rowID > ? ORDER BY m.rowID LIMIT ?", {row, rowLimit(limit)}, pageBytesMax);
}

Result<GUIDs> IMDMessageStore::copyMessagesThatNeedToBeDeletedInNimbase(std::uint64_t limit) {
    return file_.texts("SELECT GUID FROM deleted WHERE kind = ? LIMIT ?", {deletedMessage, rowLimit(limit)});
}

Result<Dictionary> IMDMessageStore::statistics() {
    constexpr struct {
        const char *table, *all, *dirty;
    } counted[] = {{"message", "messages", "dirtyMessages"},
                   {"chat", "chats", "dirtyChats"},
                   {"attachment", "attachments", "dirtyAttachments"}};
    Dictionary counts;
    for (const auto& [table, all, dirty] : counted) {
        const std::string count = std::string("SELECT count(*) FROM ") + table;
        counts[all] = TRY(file_.integer(count));
        counts[dirty] = TRY(file_.integer(count + " WHERE " + schema::dirty));
    }
    return counts;
}
