#include "platform/chatter/Intake.h"

#include <algorithm>

#include "platform/chatter/ChatterLog.h"
#include "platform/chatter/Chatterhub.h"

namespace {

void addMember(IMDChat& chat, const std::string& member) {
    if (!member.empty() && !chat.hasParticipant(member) && chat.participants.size() + 1 < groupMembersMax)
        chat.participants.push_back(member);
}

}  // namespace

void applyGroupChange(const IMItem& change, IMDChat& chat, const IsOwnAddress& isOwn) {
    const bool isLeaving = change.itemType == IMItem::Type::leaving;
    const std::string member = isLeaving ? change.handle : change.association.get("member", "");
    const bool isUser = isLeaving ? change.isFromMe() : isOwn(member);
    switch (change.itemType) {
        case IMItem::Type::message: break;
        case IMItem::Type::renaming: chat.displayName = change.text; break;
        case IMItem::Type::invitation:
            if (isUser)
                chat.properties.erase(chatPropertyHasLeft);
            else
                addMember(chat, member);
            break;
        case IMItem::Type::removal:
        case IMItem::Type::leaving:
            if (isUser) chat.properties[chatPropertyHasLeft] = true;
            std::erase(chat.participants, member);
            break;
    }
}

Result<bool> applyArrived(const IMItem& item, const IMDChat& seenBySender, IMDChat& chat, IMDMessageStore& messages,
                          const IsOwnAddress& isOwn) {
    if (item.isMessage()) {
        if (chat.isGroup() && !item.isFromMe()) addMember(chat, item.handle);
        return true;
    }
    if (!chat.isGroup() || !(item.isFromMe() || chat.hasParticipant(item.handle))) return false;
    if (item.itemType == IMItem::Type::renaming && TRY(messages.hasLaterName(chat, item))) return true;
    const bool hadLeft = chat.hasLeft();
    applyGroupChange(item, chat, isOwn);
    if (hadLeft && !chat.hasLeft()) {
        chat.participants = seenBySender.participants;
        chat.displayName = seenBySender.displayName;
    }
    return true;
}

Result<std::optional<IMDChat>> Intake::chatFor(const IMItem& item, const IMDChat& seenBySender) {
    IMDChat chat = TRY(hub_.store.chats.chatWithGUID(seenBySender.guid)).value_or(seenBySender);
    const IMDServiceSession* session = hub_.accounts.sessionForAccount(item.accountID);
    const auto isOwn = [&](std::string_view address) { return session && session->isOwnAddress(address); };
    if (!TRY(applyArrived(item, seenBySender, chat, hub_.store.messages, isOwn))) return std::nullopt;
    if (!item.has(messageFlag::simulated)) {
        chat.accountID = seenBySender.accountID;
        chat.lastAddressedHandle = seenBySender.lastAddressedHandle;
    }
    return chat;
}

Result<void> Intake::receive(IMItem item, const IMDChat& seenBySender, const Parcels& parcels) {
    IMDMessageStore& messages = hub_.store.messages;
    const MessageTime now = hub_.currentServerTime();
    if (item.time <= 0 || item.time > now) item.time = now;
    if (!item.isFromMe()) item.timeDelivered = now;
    item.beginExpiringIfDue();

    (void)hub_.blocked.readContacts();
    if (!parcels.empty()) TRY(hub_.unsent.hold());

    std::optional<IMDChat> chat;
    std::vector<IMFileTransfer> transfers;
    bool isBlocked = false;
    const Result<void> written = hub_.store.file.write([&]() -> Result<void> {
        if (TRY(messages.itemWithGUID(item.guid)) || TRY(messages.wasDeleted(item.guid))) return {};
        chat = TRY(chatFor(item, seenBySender));
        if (!chat) return {};
        const bool blocksSender = !item.isFromMe() && hub_.blocked.blocksAddress(item.handle);
        const bool blocksChat = chat->isGroup() ? hub_.blocked.blocksGroup(chat->groupID) : blocksSender;
        isBlocked = !item.isFromMe() && (blocksSender || blocksChat);
        chat->isFiltered |= blocksChat || (blocksSender && chat->rowID == 0);
        if (item.isMessage()) TRY(hub_.downloads.unpack(parcels, item, transfers));
        item = TRY(messages.addNewItem(item, *chat));
        const bool isNews = item.isMessage() && !item.isFromMe() && !isBlocked;
        if (isNews && !hub_.daemon.haveAnyListenersWithCap(kCHBListenerCapChats) &&
            TRY(hub_.store.file.isUnprotected()))
            TRY(hub_.store.deferred.addNewsOf(item.guid));
        return {};
    });
    hub_.downloads.unpacked(transfers, written.error());
    if (!written || !chat) return written;

    chatter_log.info("Received %{public}@", item);
    if (!item.isMessage())
        hub_.herald.groupChanged(item, *chat);
    else if (item.isFromMe())
        hub_.herald.sent(item, *chat);
    else
        hub_.herald.received(item, *chat, isBlocked ? Herald::Wakes::nobody : Herald::Wakes::messagesApp);
    if (hub_.handled) hub_.handled(item, *chat);
    return {};
}

Result<void> Intake::simulate(IMItem item, IMDChat chat) {
    item.flags |= messageFlag::simulated;
    item.fileTransferGUIDs.clear();
    chat.rowID = 0;
    return receive(std::move(item), chat);
}
