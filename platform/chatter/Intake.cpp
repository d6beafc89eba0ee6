#include "platform/chatter/Intake.h"

#include "platform/chatter/ChatterLog.h"
#include "platform/chatter/Chatterhub.h"

IMDChat Intake::chatAfter(const std::optional<IMDChat>& known, const IMDChat& seenBySender) const {
    IMDChat chat = known.value_or(seenBySender);
    const IMDServiceSession* session = hub_.accounts.sessionForAccount(seenBySender.accountID);
    learnView(chat, seenBySender, session ? session->addresses() : std::vector<std::string>());
    return chat;
}

Result<void> Intake::learn(const IMDChat& seenBySender) {
    std::optional<IMDChat> known;
    IMDChat chat;
    TRY(hub_.store.file.write([&]() -> Result<void> {
        known = TRY(hub_.store.chats.chatWithGUID(seenBySender.guid));
        chat = chatAfter(known, seenBySender);
        return hub_.store.chats.storeChat(chat).error();
    }));
    hub_.herald.groupChanged(known.value_or(IMDChat()), chat);
    return {};
}

Result<void> Intake::receive(IMItem item, const IMDChat& seenBySender, const Parcels& parcels) {
    if (!item.isMessage() && !seenBySender.isGroup()) return {};
    IMDMessageStore& messages = hub_.store.messages;
    const MessageTime now = hub_.currentServerTime();
    if (item.time <= 0 || item.time > now) item.time = now;
    if (!item.isFromMe()) item.timeDelivered = now;
    item.beginExpiringIfDue();

    (void)hub_.blocked.readContacts();
    if (!parcels.empty()) TRY(hub_.unsent.hold());

    std::optional<IMDChat> known;
    IMDChat chat;
    std::vector<IMFileTransfer> transfers;
    bool isTaken = false, isBlocked = false;
    const Result<void> written = hub_.store.file.write([&]() -> Result<void> {
        if (TRY(messages.itemWithGUID(item.guid)) || TRY(messages.wasDeleted(item.guid))) return {};
        known = TRY(hub_.store.chats.chatWithGUID(seenBySender.guid));
        chat = chatAfter(known, seenBySender);
        isTaken = !known || isForUser(item, *known, chat);
        if (!isTaken) return hub_.store.chats.storeChat(chat).error();
        const bool blocksSender = !item.isFromMe() && hub_.blocked.blocksAddress(item.handle);
        const bool blocksChat =
            chat.isGroup() ? chat.wasReportedAsJunk || hub_.blocked.blocksGroup(chat.groupID) : blocksSender;
        isBlocked = !item.isFromMe() && (blocksSender || blocksChat);
        chat.isFiltered |= blocksChat || (blocksSender && chat.rowID == 0);
        if (item.isMessage()) TRY(hub_.downloads.unpack(parcels, item, transfers));
        item = TRY(messages.addNewItem(item, chat));
        const bool isNews = item.isMessage() && !item.isFromMe() && !isBlocked;
        if (isNews && !hub_.daemon.haveAnyListenersWithCap(kCHBListenerCapChats) &&
            TRY(hub_.store.file.isUnprotected()))
            TRY(hub_.store.deferred.addNewsOf(item.guid));
        return {};
    });
    hub_.downloads.unpacked(transfers, written.error());
    if (!written || !isTaken) return written;

    chatter_log.info("Received %{public}@", item);
    if (!item.isMessage())
        hub_.herald.updated(item, chat);
    else if (item.isFromMe())
        hub_.herald.sent(item, chat);
    else
        hub_.herald.received(item, chat, isBlocked ? Herald::Wakes::nobody : Herald::Wakes::messagesApp);
    if (known) hub_.herald.groupChanged(*known, chat);
    if (hub_.handled) hub_.handled(item, chat);
    return {};
}

Result<void> Intake::simulate(IMItem item, IMDChat chat) {
    item.flags |= messageFlag::simulated;
    item.fileTransferGUIDs.clear();
    chat.rowID = 0;
    return receive(std::move(item), chat);
}
