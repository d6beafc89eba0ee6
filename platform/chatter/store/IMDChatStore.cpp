#include "platform/chatter/store/IMDChatStore.h"

#include "platform/chatter/store/Columns.h"
#include "platform/chatter/store/Schema.h"
#include "platform/chatter/store/StoreFile.h"

namespace {

constexpr auto listChatColumns = [](auto& chat, auto field) { IMDChat::columns(chat, field); };
using ChatColumns = Columns<IMDChat, listChatColumns>;

Result<std::map<std::int64_t, std::int64_t>> countsByChat(StoreFile& file, const std::string& index,
                                                          const std::string& condition) {
    std::map<std::int64_t, std::int64_t> counts;
    TRY(file.eachRow("SELECT j.chat FROM message m INDEXED BY " + index +
                         " CROSS JOIN chatMessage j ON j.message = m.rowID WHERE " + condition,
                     {}, [&](const sql::Statement& row) { ++counts[row.integer(0)]; }));
    return counts;
}

}  // namespace

Result<IMDChatStore::Chats> IMDChatStore::chatsWhere(const std::string& condition, const Array& arguments) {
    static const std::string select = "SELECT c.rowID, " + ChatColumns::names("c.") + " FROM chat c WHERE ";
    Chats found;
    TRY(file_.run(select + condition, arguments, [&](const sql::Statement& row) -> Result<bool> {
        IMDChat& chat = found.emplace_back(ChatColumns::read(row, 1));
        chat.rowID = row.integer(0);
        chat.participants = TRY(file_.texts(
            "SELECT h.ID FROM chatHandle p JOIN handle h ON h.rowID = p.handle WHERE p.chat = ? ORDER BY p.position",
            {chat.rowID}));
        return true;
    }));
    return found;
}

Result<std::optional<IMDChat>> IMDChatStore::chatWithGUID(const std::string& guid) {
    Chats found = TRY(chatsWhere("c.GUID = ?", {guid}));
    return found.empty() ? std::nullopt : std::optional(std::move(found.front()));
}

Result<IMDChatStore::Chats> IMDChatStore::chatsIn(const Conversation& conversation) {
    Chats found;
    for (const std::string& guid : conversation.chatGUIDs())
        if (auto chat = TRY(chatWithGUID(guid))) found.push_back(std::move(*chat));
    return found;
}

Result<IMDChatStore::Chats> IMDChatStore::chatsWithMessage(const std::string& messageGUID) {
    return chatsWhere(
        "c.rowID IN (SELECT j.chat FROM message m JOIN chatMessage j ON j.message = m.rowID "
        "WHERE m.GUID = ?) ORDER BY c.rowID",
        {messageGUID});
}

Result<IMDChatStore::Chats> IMDChatStore::chats() {
    return chatsWhere("1 ORDER BY (SELECT max(j.date) FROM chatMessage j WHERE j.chat = c.rowID) DESC, c.rowID DESC",
                      {});
}

Result<std::map<std::int64_t, std::int64_t>> IMDChatStore::unreadCounts() {
    return countsByChat(file_, "unread", schema::unread);
}

Result<std::map<std::int64_t, std::int64_t>> IMDChatStore::failedCounts() {
    return countsByChat(file_, "failed", schema::failed);
}

Result<void> IMDChatStore::storeHandle(const std::string& id, const std::string& service) {
    return file_.write([&] {
        return file_.run("INSERT OR IGNORE INTO handle (ID, service) VALUES (?, ?)", {id, service});
    });
}

Result<IMDChat> IMDChatStore::storeChat(IMDChat chat) {
    static const std::string upsert = ChatColumns::upsert("chat");
    if (chat.guid.empty()) return posixError(posix::invalidArgument, "a chat needs a GUID");
    TRY(file_.write([&]() -> Result<void> {
        if (TRY(chatWithGUID(chat.guid)) == chat) return {};
        TRY(file_.run(upsert, TRY(ChatColumns::values(chat))));
        chat.rowID = TRY(file_.integer("SELECT rowID FROM chat WHERE GUID = ?", {chat.guid}));

        TRY(file_.run("DELETE FROM chatHandle WHERE chat = ?", {chat.rowID}));
        int position = 0;
        for (const std::string& participant : chat.participants) {
            TRY(storeHandle(participant, chat.serviceName));
            TRY(file_.run("INSERT INTO chatHandle SELECT ?, ?, rowID FROM handle WHERE ID = ? AND service = ?",
                          {chat.rowID, position++, participant, chat.serviceName}));
        }
        return {};
    }));
    return chat;
}

Result<void> IMDChatStore::deleteChat(const IMDChat& chat) {
    if (chat.hasLeft()) return {};
    return file_.write([&] {
        file_.afterDeletion();
        return file_.run("DELETE FROM chat WHERE GUID = ?", {chat.guid});
    });
}

Result<void> IMDChatStore::populatePersons() {
    return file_.write([&] { return file_.run("UPDATE handle SET person = ID WHERE person = ''"); });
}
