#include "platform/chatter/Intake.h"

#include <algorithm>

#include "platform/chatter/ChatterLog.h"
#include "platform/chatter/Chatterhub.h"
#include "platform/queues/FreeSpace.h"

void applyGroupChange(const IMItem& change, IMDChat& chat, const IMDChat& seenBySender,
                      const std::function<bool(std::string_view)>& isOwn) {
    const bool isLeaving = change.itemType == IMItem::Type::leaving;
    const std::string member = isLeaving ? change.handle : change.association.get("member", "");
    const bool isUser = isLeaving ? change.isFromMe() : isOwn(member);
    if (change.changesMembers()) chat.properties.erase(chatPropertyIsAsMade);
    switch (change.itemType) {
        case IMItem::Type::message: break;
        case IMItem::Type::renaming: chat.displayName = change.text; break;
        case IMItem::Type::invitation:
            if (isUser && chat.hasLeft()) {
                chat.properties.erase(chatPropertyHasLeft);
                // Whoever has joined meanwhile is unknown, and may be the sender's invention.
                std::erase_if(chat.participants, [&](const auto& each) { return !seenBySender.hasParticipant(each); });
                chat.displayName = seenBySender.displayName;
            } else if (!isUser && !member.empty() && !chat.hasParticipant(member) &&
                       chat.participants.size() + 1 < groupMembersMax) {
                chat.participants.push_back(member);
            }
            break;
        case IMItem::Type::removal:
        case IMItem::Type::leaving:
            if (isUser) chat.properties[chatPropertyHasLeft] = true;
            std::erase(chat.participants, member);
            break;
    }
}

IMDChat chatWithSender(const IMItem& message, const IMDChat& group) {
    return {.guid = IMCopyGUIDForChat(message.handle, group.serviceName, oneToOneChatStyle),
            .chatIdentifier = message.handle,
            .serviceName = group.serviceName,
            .accountID = message.accountID,
            .lastAddressedHandle = group.lastAddressedHandle,
            .participants = {message.handle}};
}

Result<std::optional<IMDChat>> Intake::chatFor(const IMItem& item, const IMDChat& seenBySender) {
    std::optional<IMDChat> known = TRY(hub_.store.chats.chatWithGUID(seenBySender.guid));
    if (known && known->properties.get(chatPropertyIsHearsay, false)) known.reset();  // the next may make it
    IMDChat chat = known.value_or(seenBySender);
    const bool isBlocked = !item.isFromMe() && hub_.blocked.blocksAddress(item.handle);
    const bool isRenaming = item.itemType == IMItem::Type::renaming;
    if (!item.isMessage() && !chat.isGroup()) return std::nullopt;
    // The name would stand in a friend's next notification, and who is invited would get what the user writes.
    if (isBlocked && (isRenaming || item.itemType == IMItem::Type::invitation)) return std::nullopt;

    // Others make a group only by a message, which the user sees.
    const bool hasASay = item.isFromMe() || (known ? chat.hasParticipant(item.handle) : item.isMessage() && !isBlocked);
    if (!hasASay) {
        if (!chat.isGroup()) return chat;
        if (TRY(hub_.store.file.isUnprotected())) {
            // Only the real store has the user's own list. It judges once this one's rows are moved there.
            if (!known) chat.properties[chatPropertyIsHearsay] = true;
            return chat;
        }
        if (!item.isMessage()) return std::nullopt;
        return chatFor(item, chatWithSender(item, seenBySender));
    }

    const IMDServiceSession* session = hub_.accounts.sessionForAccount(item.accountID);
    const auto isOwn = [&](std::string_view address) { return session && session->isOwnAddress(address); };
    const std::string member = item.association.get("member", "");
    if (item.itemType == IMItem::Type::removal && !chat.hasParticipant(member) && !isOwn(member) &&
        !TRY(hub_.store.file.isUnprotected()))
        return std::nullopt;  // he may be there under another address, and would seem to be out
    if (!TRY(hub_.store.messages.hasLaterChange(chat, item))) applyGroupChange(item, chat, seenBySender, isOwn);
    if (!item.has(messageFlag::simulated)) {
        chat.accountID = seenBySender.accountID;
        // In a group no other member chooses which of the user's addresses all get to know.
        if (!chat.isGroup() || item.isFromMe()) chat.lastAddressedHandle = seenBySender.lastAddressedHandle;
    }
    return chat;
}

Result<Intake::Fetch> Intake::fetchFor(const IMItem& item, const IMDChat& chat) const {
    const bool isKnown = item.isFromMe() || hub_.blocked.isContact(item.handle) ||
                         (chat.hasParticipant(item.handle) && TRY(hub_.store.messages.hasUserWrittenLatelyIn(chat)));
    return isKnown ? Fetch::everything : Fetch::littleFromStrangers;
}

bool Intake::hasRoomToSpare() const { return spaceAboveReserve(hub_.store.file.path.parent_path()).valueOr(1) > 0; }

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
        item.guid = TRY(messages.guidFor(item));
        if (TRY(messages.itemWithGUID(item.guid)) || TRY(messages.wasDeleted(item))) return {};
        chat = TRY(chatFor(item, seenBySender));
        if (!chat) return {};
        // Before the first unlock nobody knows the user's own list.
        if (chat->isGroup() && item.isMessage() && !TRY(hub_.store.file.isUnprotected())) {
            std::vector<std::string> unlisted = seenBySender.participants;
            std::erase_if(unlisted, [&](const std::string& each) { return chat->hasParticipant(each); });
            if (!unlisted.empty()) item.association["alsoTo"] = toArray(unlisted);
        }
        const auto isBlockedAddress = [this](const std::string& who) { return hub_.blocked.blocksAddress(who); };
        isBlocked = !item.isFromMe() && (chat->wasReportedAsJunk || isBlockedAddress(item.handle));
        if (isBlocked && item.isMessage() && !hasRoomToSpare()) {
            chatter_log.notice("A blocked sender's message is dropped for want of room");
            chat.reset();
            return {};
        }
        const bool isAmongOthers = chat->rowID != 0 && !std::ranges::all_of(chat->participants, isBlockedAddress);
        chat->isFiltered |= isBlocked && (chat->wasReportedAsJunk || !isAmongOthers);
        if (isBlocked) {
            item.body.clear();
            item.payload.clear();
        } else if (item.isMessage() && !parcels.empty()) {
            TRY(hub_.downloads.unpack(parcels, TRY(fetchFor(item, *chat)), item, transfers));
        }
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
