#include "platform/chatter/sessions/QuilletSession.h"

#include <algorithm>

#include "platform/chatter/ChatterLog.h"
#include "platform/chatter/Chatterhub.h"
#include "platform/chatter/sessions/DeleteCommands.h"
#include "platform/qdn/Topics.h"
#include "platform/queues/Program.h"

namespace {

constexpr MessageTime clockErrorMax = 60'000'000'000;
constexpr Duration informingDelay = 200ms;  // whoever was away long first hears all

// Changes the message as the receipt says, and answers all that have changed.
Result<std::vector<IMItem>> applyReceipt(IMDMessageStore& messages, Receipt receipt, const IMItem& message,
                                         const IMDChat& chat, MessageTime time, bool provesSent) {
    const std::optional<IMItem> changed = TRY(messages.changeItem(message.guid, [&](IMItem& item) {
        if (provesSent) item.flags |= messageFlag::sent;
        if (provesSent) item.error = SendError::none;
        if (!item.timeDelivered) item.timeDelivered = time;
        if (receipt == Receipt::saved) item.expireState = IMItem::savedExpireState;
        if (receipt == Receipt::played) item.flags |= messageFlag::played;
        if (receipt == Receipt::played && !item.timePlayed) item.timePlayed = time;
        item.beginExpiringIfDue();
    }));
    std::vector<std::string> guids;
    if (receipt == Receipt::read) {
        const auto fromMe = message.isFromMe() ? IMDMessageStore::FromMe::yes : IMDMessageStore::FromMe::no;
        guids = TRY(messages.markMessagesAsRead(chat.conversation(), message.guid, time, fromMe));
    }
    if (changed != message && !std::ranges::count(guids, message.guid)) guids.push_back(message.guid);
    return messages.messagesWithGUIDs(guids);
}

Letter receiptLetter(Receipt receipt, const std::string& guid, MessageTime time) {
    return {.kind = Letter::Kind::receipt, .item = {{"GUID", guid}}, .receipt = receipt, .time = time};
}

}  // namespace

QuilletSession::QuilletSession(Chatterhub& hub, IMDAccount& account)
    : MessageSession(hub, account, qdn::quilletTopic),
      catchingUp_(hub.program.mainQueue, [this] { catchUp(); }),
      informing_(hub.program.mainQueue, [this] { inform(); }) {
    for (const auto& row : {std::pair("sendReadReceiptForMessage:toChatID:identifier:style:", Receipt::read),
                            std::pair("sendPlayedReceiptForMessage:toChatID:identifier:style:", Receipt::played),
                            std::pair("sendSavedReceiptForMessage:toChatID:identifier:style:", Receipt::saved)})
        addOperation(row.first, [this, receipt = row.second](const Arguments& given) {
            sendReceipt(receipt, given.get<IMItem>(0));
        });
    addGroupOperations();
}

void QuilletSession::addGroupOperations() {
    const auto about = [](IMItem::Type type, const Arguments& given) {
        return IMItem{.itemType = type, .association = {{"member", given.get<Dictionary>(0).get("ID", "")}}};
    };
    for (const char* name : {"invitePersonInfo:withMessage:toChatID:identifier:style:",
                             "invitePersonInfoToQuilletChat:withMessage:toChatID:identifier:style:"})
        addOperation(name, [this, about](const Arguments& given) {
            const IMItem greeting = given.get<IMItem>(1);
            if (changeGroup(about(IMItem::Type::invitation, given), given.text(3), given.get<ChatStyle>(4)) &&
                !greeting.text.empty())
                sendMessage(greeting, given.text(3), given.get<ChatStyle>(4));
        });
    for (const char* name :
         {"removePersonInfo:chatID:identifier:style:", "removePersonInfoFromQuilletChat:chatID:identifier:style:"})
        addOperation(name, [this, about](const Arguments& given) {
            changeGroup(about(IMItem::Type::removal, given), given.text(2), given.get<ChatStyle>(3));
        });
    for (const char* name : {"leaveChatID:identifier:style:", "leaveQuilletChatID:identifier:style:",
                             "declineInvitationToChatID:identifier:style:"})
        addOperation(name, [this](const Arguments& given) {
            changeGroup({.itemType = IMItem::Type::leaving}, given.text(1), given.get<ChatStyle>(2));
        });
}

void QuilletSession::updateDisplayName(const std::string& name, const std::string& fromName,
                                       const std::string& identifier, ChatStyle style) {
    if (style != oneToOneChatStyle && name != fromName)
        changeGroup({.itemType = IMItem::Type::renaming, .text = name}, identifier, style);
}

bool QuilletSession::changeGroup(IMItem change, const std::string& identifier, ChatStyle style) {
    change.guid = hub_.stringGUID();
    std::optional<IMItem> content = contentOf(change);
    std::optional<IMDChat> chat = existingChat(identifier, style);
    if (content && chat && chat->isGroup() && !chat->hasLeft()) {
        const IMDChat before = *chat;
        const std::string ownAddress = ownAddressIn(*chat);
        const std::vector<std::string> own = addresses();
        enterAs(ownAddress, own, *chat, hub_.currentServerTime());
        GroupView view = GroupView::of(*chat);
        const std::vector<std::string> membersBefore = view.members();
        view.follow(*content, ownAddress, hub_.currentServerTime());
        if (change.itemType == IMItem::Type::leaving)  // under each address that he has there
            for (const std::string& member : view.members())
                if (std::ranges::count(own, member)) view.follow(*content, member, hub_.currentServerTime());
        view.storeIn(*chat, ownAddress, own);
        const bool isChange = change.itemType == IMItem::Type::renaming || view.members() != membersBefore;
        if (isChange && submit(std::move(*content), *chat)) {
            hub_.herald.groupChanged(before, *chat);
            return true;
        }
    }
    warning_log.warning("Cannot make change %d in the group %@", change.itemType, identifier);
    return false;
}

// The one address that each of the user's devices has, whatever else it knows of the account.
std::string QuilletSession::sharedAddress() const { return account.accountID.substr(service().size() + 1); }

// The user's own comes first: when somebody answers, the user's other devices know what to.
std::vector<std::string> QuilletSession::addressesFor(const IMItem& item, const IMDChat& chat) const {
    // Where the user has changed, the former one is no participant, but still a member.
    std::vector<std::string> others = chat.isGroup() ? GroupView::of(chat).members() : chat.participants;
    if (item.itemType == IMItem::Type::removal) others.push_back(item.association.get("member", ""));
    const std::vector<std::string> own = addresses();
    std::vector<std::string> all{sharedAddress()};
    for (const std::string& other : others)
        if (!std::ranges::count(own, other) && !std::ranges::count(all, other)) all.push_back(other);
    return all;
}

Result<void> QuilletSession::postItem(const IMItem& item, const IMDChat& chat, const Parcels& parcels,
                                      const Outbox::Posting& posting) {
    const std::optional<IMItem> content = contentOf(item);
    if (!content) return posixError(posix::invalidArgument);
    const std::string from = ownAddressIn(chat);
    const bool isCopy = posting.address == sharedAddress();

    Letter letter{
        .kind = Letter::Kind::item, .item = content->encode(), .time = hub_.currentServerTime(), .parcels = parcels};
    if (chat.isGroup()) letter.group = groupLetter(chat, from);
    if (isCopy) std::tie(letter.to, letter.from) = std::tie(chat.chatIdentifier, from);
    return post(recordFields::encode(letter), posting.address, isCopy ? posting.address : from,
                {{QDNSendMessageOptionIdentifierKey, posting.identifier()},
                 {QDNSendMessageOptionWantsClientAcknowledgementKey, !isCopy && item.isMessage()}})
        .error();
}

void QuilletSession::postToOwnDevices(const Letter& letter) {
    (void)post(recordFields::encode(letter), sharedAddress(), sharedAddress());
}

void QuilletSession::sendReceipt(Receipt receipt, const IMItem& named) {
    const std::optional<IMItem> message = orEmpty(hub_.store.messages.messageWithGUID(named.guid));
    const std::optional<IMDChat> chat = orEmpty(hub_.store.messages.chatForMessageGUID(named.guid));
    if (!message || !chat || chat->serviceName != service() || message->has(messageFlag::simulated) ||
        loginStatus() == LoginStatus::loggedOut)
        return;

    const Letter letter = receiptLetter(receipt, message->guid, hub_.currentServerTime());
    postToOwnDevices(letter);
    if (message->isFromMe() && receipt != Receipt::saved) return;
    // Whoever keeps a message keeps it for all; the rest is only for its author.
    const bool isForAll = receipt == Receipt::saved;
    for (const std::string& member : isForAll ? chat->participants : std::vector{message->handle})
        if (!isOwnAddress(member)) (void)post(recordFields::encode(letter), member, ownAddressIn(*chat));
}

void QuilletSession::sendDeleteCommand(const Dictionary& command, const std::string& chatGUID) {
    // The item that tells a group of the user's leaving goes with its chat, and may still wait for a network.
    const std::optional<IMDChat> chat = hub_.chats.existingChatWithGUID(chatGUID);
    if (command.contains("chat") && chat && chat->hasLeft()) {
        uninformed_.emplace(chatGUID, sharedAddress());
        for (const std::string& member : GroupView::of(*chat).members()) uninformed_.emplace(chatGUID, member);
        inform();
    }
    for (Dictionary& piece : piecesOfDeleteCommand(command))
        postToOwnDevices(
            {.kind = Letter::Kind::deletion, .time = hub_.currentServerTime(), .command = std::move(piece)});
}

Result<void> QuilletSession::take(const Incoming& incoming) {
    auto letter = recordFields::decode<Letter>(incoming.message);
    letter.time = std::min(letter.time, nanoseconds(incoming.takenAt));
    if (letter.kind == Letter::Kind::item) return takeItem(letter, incoming);
    if (letter.kind == Letter::Kind::group && letter.group) return takeView(letter, incoming);
    if (const std::string guid = letter.item.get("GUID", ""); letter.kind == Letter::Kind::receipt &&
                                                              letter.receipt > Receipt::delivered &&
                                                              letter.receipt <= Receipt::saved && isProperName(guid))
        return deferAndFollow(receiptLetter(letter.receipt, guid, letter.time), incoming.from);
    if (letter.kind == Letter::Kind::deletion && isOwnAddress(incoming.from))
        return deferAndFollow(letter, incoming.from);
    return dropAsMalformed(incoming);
}

// Even one about a message of the unprotected file may reach further: "read" counts for the earlier ones too.
Result<void> QuilletSession::deferAndFollow(const Letter& letter, const std::string& from) {
    if (TRY(hub_.store.file.isUnprotected())) TRY(hub_.store.deferred.add(from, recordFields::encode(letter)));
    return follow(letter, from);
}

Result<void> QuilletSession::follow(const Letter& letter, const std::string& from) {
    if (letter.kind == Letter::Kind::receipt)
        return takeReceipt(letter.receipt, letter.item.get("GUID", ""), from, letter.time);
    return isOwnAddress(from) ? followDeleteCommand(hub_, letter.command, letter.time) : Result<void>();
}

Result<void> QuilletSession::followDeferred() {
    if (TRY(hub_.store.file.isUnprotected())) return {};
    for (const DeferredLetters::Deferred& deferred : TRY(hub_.store.deferred.all())) {
        if (!DeferredLetters::newsIn(deferred).empty()) continue;
        TRY(follow(recordFields::decode<Letter>(deferred.letter), deferred.sender));
        TRY(hub_.store.deferred.remove(deferred));
    }
    return {};
}

void QuilletSession::catchUp() { succeeded(followDeferred()) ? catchingUp_.succeeded() : catchingUp_.failed(); }

void QuilletSession::storeWasSwitched() {
    catchUp();
    MessageSession::storeWasSwitched();
}

void QuilletSession::loginStatusChanged() {
    if (loginStatus() != LoginStatus::loggedOut) catchUp();
    MessageSession::loginStatusChanged();
}

std::string QuilletSession::authorOf(const Letter& letter, const Incoming& incoming) const {
    return isOwnAddress(incoming.from) ? letter.from : incoming.from;
}

std::optional<IMDChat> QuilletSession::chatSeenBySender(const Letter& letter, const Incoming& incoming,
                                                        const IMItem& item) const {
    const bool isCopy = isOwnAddress(incoming.from);
    const std::string identifier = letter.group ? letter.group->identifier : isCopy ? letter.to : incoming.from;
    const std::string ownAddress = isCopy ? letter.from : incoming.to;
    if (!isProperName(identifier) || !isProperName(ownAddress) || !isProperName(incoming.from)) return std::nullopt;
    IMDChat chat = newChat(identifier, letter.group ? groupChatStyle : oneToOneChatStyle, ownAddress);
    chat.hasHadSuccessfulQuery = true;
    if (!letter.group) return chat;

    const std::string author = authorOf(letter, incoming);
    std::optional<GroupView> view = viewIn(*letter.group, author, item);
    if (!view || (!letter.group->groupID.empty() && !isProperName(letter.group->groupID))) return std::nullopt;
    // An earlier version's program gives its user's new address no date.
    const std::optional<IMDChat> known = hub_.chats.existingChatWithGUID(chat.guid);
    if (known && !GroupView::of(*known).find(author)) view->learn(GroupView::Person{author, 1});
    chat.groupID = letter.group->groupID;
    view->storeIn(chat, ownAddress, addresses());
    return chat;
}

// Of what the two views say together, whoever has heard only one of them lacks something.
void QuilletSession::noteWhoLacksNews(const IMDChat& known, const IMDChat& seenBySender, const Letter& letter,
                                      const std::string& author) {
    const GroupView ours = GroupView::of(known), theirs = GroupView::of(seenBySender);
    GroupView all = ours, lacking = theirs;
    const bool hasBroughtNews = all.learn(theirs);
    if (!lacking.learn(all)) return;
    for (const auto& [address, date, hasGone] : all.people) {
        const bool hasHeardBoth = ours.has(address) && theirs.has(address);
        const bool lacksNews = address == author
                                   ? letter.group->view && (!hasGone || theirs.has(address))
                                   : hasBroughtNews && !hasGone && !hasHeardBoth && !isOwnAddress(address);
        if (lacksNews) uninformed_.emplace(known.guid, address);
    }
    if (!uninformed_.empty() && !informing_.armed()) informing_.arm(informingDelay);
}

void QuilletSession::inform() {
    for (const auto& [chatGUID, address] : std::exchange(uninformed_, {})) {
        const std::optional<IMDChat> chat = hub_.chats.existingChatWithGUID(chatGUID);
        if (!chat) continue;
        chatter_log.info("Telling %@ who is in the group %@", address, chat);
        const std::string from = ownAddressIn(*chat);
        const Letter letter{.kind = Letter::Kind::group, .group = groupLetter(*chat, from), .from = from};
        isOwnAddress(address) ? postToOwnDevices(letter) : void(post(recordFields::encode(letter), address, from));
    }
}

Result<void> QuilletSession::takeView(const Letter& letter, const Incoming& incoming) {
    const std::optional<IMDChat> chat = chatSeenBySender(letter, incoming, {});
    if (!chat) return dropAsMalformed(incoming);
    const std::optional<IMDChat> known = TRY(hub_.store.chats.chatWithGUID(chat->guid));
    TRY(hub_.intake.learn(*chat));
    if (known) noteWhoLacksNews(*known, *chat, letter, authorOf(letter, incoming));
    return {};
}

Result<void> QuilletSession::takeItem(const Letter& letter, const Incoming& incoming) {
    std::optional<IMItem> content = contentOf(*IMItem::decode(letter.item));
    if (!content || !areProper(letter.parcels)) return dropAsMalformed(incoming);
    // The letter also says when it was posted: a clock that is behind puts nothing among the old messages.
    const MessageTime takenAt = nanoseconds(incoming.takenAt), lag = letter.time > 0 ? takenAt - letter.time : 0;
    if (lag > clockErrorMax) content->time += lag;
    content->time = std::min(content->time, takenAt);
    const std::optional<IMDChat> chat = chatSeenBySender(letter, incoming, *content);
    if (!chat) return dropAsMalformed(incoming);
    if (isOwnAddress(incoming.from)) {
        content->flags |= messageFlag::fromMe | messageFlag::sent | messageFlag::fromOtherDevice;
        content->handle = chat->isGroup() ? "" : chat->chatIdentifier;
    } else {
        content->handle = incoming.from;
    }
    const std::optional<IMDChat> known =
        chat->isGroup() ? TRY(hub_.store.chats.chatWithGUID(chat->guid)) : std::nullopt;
    TRY(admit(std::move(*content), *chat, letter.parcels, incoming.takenAt));
    if (known) noteWhoLacksNews(*known, *chat, letter, authorOf(letter, incoming));
    return {};
}

Result<void> QuilletSession::takeReceipt(Receipt receipt, const std::string& guid, const std::string& from,
                                         MessageTime time) {
    IMDMessageStore& messages = hub_.store.messages;
    const std::optional<IMDChat> chat = TRY(messages.chatForMessageGUID(guid));
    const std::optional<IMItem> named = TRY(messages.messageWithGUID(guid));
    if (!named || !chat || chat->serviceName != service()) return {};
    // A member tells of what the user has sent, and the user's own devices of the rest. Anybody may keep a message.
    const bool isOwn = isOwnAddress(from);
    const bool isTheirsToSay = receipt == Receipt::saved || isOwn != named->isFromMe();
    if (!isTheirsToSay || !(isOwn || chat->hasParticipant(from))) return {};

    // It shows that the message has reached that one address; a group's may still have to go to others.
    const bool isFromRecipient = named->isFromMe() && !isOwn;
    const bool isUnderWay = isFromRecipient && outbox_.reported({guid, from}, {});
    const bool provesSent = isFromRecipient && !isUnderWay && (!chat->isGroup() || named->error == SendError::timedOut);
    const MessageTime now = hub_.currentServerTime();
    std::vector<IMItem> changed;
    TRY(hub_.store.file.write([&]() -> Result<void> {
        if (const std::optional<IMItem> message = TRY(messages.messageWithGUID(guid)))
            changed =
                TRY(applyReceipt(messages, receipt, *message, *chat, time > 0 ? std::min(time, now) : now, provesSent));
        return {};
    }));

    for (const IMItem& item : changed) hub_.herald.updated(item, *chat);
    return {};
}

void QuilletSession::hasBeenDeliveredWithContext(QDNService&, const Account&, const std::string& identifier,
                                                 const QDNMessageContext&) {
    const auto posting = Outbox::Posting::withIdentifier(identifier);
    (void)deferAndFollow(receiptLetter(Receipt::delivered, posting.guid, hub_.currentServerTime()), posting.address);
}
