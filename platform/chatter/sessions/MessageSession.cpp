/*
 * Turns clients' requests into stored chats and messages, and hands the messages to the outbox.
 * The constructor binds the operations. A message to be sent is looked up by its GUID, checked,
 * cut down by contentOf, and then committed by submit, which passes the stored row on; a refusal
 * is told to the clients but not stored. What peers send takes the other road, through admit to
 * the hub's intake. Login changes, free space and QDN's reports go on to the outbox, which decides
 * what to do next.
 */
#include "platform/chatter/sessions/MessageSession.h"

#include "platform/chatter/ChatterLog.h"
#include "platform/chatter/Chatterhub.h"

namespace {

// "+100" becomes "P:+100"; an address without a leading plus stays as it is.
std::string senderLoginFor(const std::string& ownAddress) {
    return ownAddress.starts_with('+') ? "P:" + ownAddress : ownAddress;
}

}  // namespace

MessageSession::MessageSession(Chatterhub& hub, IMDAccount& account, std::string_view topic)
    : QDNSession(hub, account, topic) {
    // The chat ID, argument 1, is not read: the chat is found by its identifier and style.
    addOperation("sendMessage:toChatID:identifier:style:", [this](const Arguments& given) {
        sendMessage(given.get<IMItem>(0), given.text(2), given.get<ChatStyle>(3));
    });
    addOperation(
        "joinChatID:handleInfo:identifier:style:groupID:lastAddressedHandle:lastAddressedSIMID:joinProperties:",
        [this](const Arguments& given) { join(given); });
    addOperation("removeChatID:identifier:style:", [this](const Arguments& given) {
        const std::optional<IMDChat> chat = existingChat(given.text(1), given.get<ChatStyle>(2));
        // Clients hear of a removal only if the chat was there and the store has let it go.
        if (chat && hub_.chats.removeChat(*chat)) hub_.herald.removed(*chat);
    });
}

void MessageSession::loginStatusChanged() {
    QDNSession::loginStatusChanged();
    // Comes after the base class has dealt with the change. The outbox looks at the login status
    // itself and does nothing unless logged in.
    outbox_.proceed();
}

std::optional<IMDChat> MessageSession::existingChat(const std::string& identifier, ChatStyle style) const {
    // The GUID is made from the identifier, so a one-to-one address has to be in its plain form
    // first; otherwise two spellings would lead to two chats. A group's identifier is taken
    // literally.
    const std::string plain = style == oneToOneChatStyle ? plainHandle(identifier) : identifier;
    return hub_.chats.existingChatWithGUID(IMCopyGUIDForChat(plain, service(), style));
}

// Builds a chat without storing it; sendMessage also uses it just to learn the GUID. The
// identifier should already be plain, since it goes into the GUID and, for one-to-one chats,
// becomes the sole participant.
IMDChat MessageSession::newChat(const std::string& identifier, ChatStyle style, const std::string& ownAddress) const {
    IMDChat chat{.guid = IMCopyGUIDForChat(identifier, service(), style),
                 .chatIdentifier = identifier,
                 .style = style == oneToOneChatStyle ? oneToOneChatStyle : groupChatStyle,
                 .serviceName = service(),
                 .accountID = account.accountID,
                 .lastAddressedHandle = ownAddress};
    if (!chat.isGroup()) chat.participants = {identifier};
    return chat;
}

std::string MessageSession::ownAddressIn(const IMDChat& chat) const {
    // A chat keeps the address it was last used with as long as that is still the user's; after
    // that a new one is chosen.
    if (isOwnAddress(chat.lastAddressedHandle)) return chat.lastAddressedHandle;
    return addressForNewChatWith(chat.isGroup() ? "" : chat.chatIdentifier);
}

void MessageSession::join(const Arguments& given) {
    const ChatStyle style = given.get<ChatStyle>(3);
    const std::string identifier = style == oneToOneChatStyle ? plainHandle(given.text(2)) : given.text(2);
    IMDChat chat = newChat(identifier, style, plainHandle(given.text(5)));
    const auto known = hub_.store.chats.chatWithGUID(chat.guid);
    // A chat that is already stored is told as it stands, and the properties given here do not
    // change it.
    if (succeeded(known) && *known) return hub_.herald.joined(**known);

    chat.lastAddressedHandle = ownAddressIn(chat);
    chat.lastAddressedSIMID = given.text(6);
    bool isProper = isProperName(identifier);
    if (chat.isGroup()) {
        chat.groupID = given.text(4).empty() ? hub_.stringGUID() : given.text(4);
        chat.displayName = given.get<Dictionary>(7).get("displayName", "");
        for (const Value& info : given.get<Array>(1)) {
            const std::string member = plainHandle(info.to<Dictionary>().value_or(Dictionary()).get("ID", ""));
            // One improper member spoils the whole request: isProper never becomes true again, and
            // no further member is added.
            isProper = isProper && isProperName(member) && chat.participants.size() < groupMembersMax;
            // The user's own addresses and duplicates are passed over without spoiling anything.
            if (isProper && !isOwnAddress(member) && !chat.hasParticipant(member)) chat.participants.push_back(member);
        }
        // The participants do not include the user, hence the strict limit: with groupMembersMax
        // at 10, nine others could join.
        isProper = isProper && account.service.has("SupportsGroups") && isProperName(chat.groupID) &&
                   isProperDisplayName(chat.displayName) && !chat.participants.empty() &&
                   chat.participants.size() < groupMembersMax;
    }
    // If the lookup failed, nothing is saved, since the chat may exist after all; the clients then
    // get the store's error instead of an invalid argument.
    if (isProper && known && hub_.chats.save(chat)) return hub_.herald.joined(chat);

    warning_log.warning("Cannot join the chat %@ on %{public}s", identifier, service());
    hub_.herald.listeners().send(
        "account:chat:style:chatProperties:error:", account.accountID, identifier, style, Value(),
        known ? posixError(posix::invalidArgument, "there can be no such chat") : known.error());
}

void MessageSession::sendMessage(IMItem message, const std::string& identifier, ChatStyle style) {
    if (message.isTypingIndicator()) return record("a typing indicator");
    const std::string plain = style == oneToOneChatStyle ? plainHandle(identifier) : identifier;
    const IMDChat fresh = newChat(plain, style, "");
    IMDMessageStore& messages = hub_.store.messages;
    const auto stored = hub_.store.chats.chatWithGUID(fresh.guid);
    const auto known = messages.itemWithGUID(message.guid);
    const auto wasDeleted = messages.wasDeleted(message.guid);
    // No failure is told: it may be a message that is stored, and will go.
    if (!succeeded(stored) || !succeeded(known) || !succeeded(wasDeleted)) return;

    const IMDChat chat = stored->value_or(fresh);
    // A client may repeat a request. A GUID that is already stored is answered with its present
    // state and not submitted a second time.
    if (*known) return (*known)->isSent() ? hub_.herald.sent(**known, chat) : hub_.herald.updated(**known, chat);
    std::optional<IMItem> content = contentOf(message);
    // Without this, a late repetition would bring back a message that has been deleted.
    if (*wasDeleted) return refuse(message, chat, "it was deleted");
    if (!content || !content->isMessage() || !isProperName(plain)) return refuse(message, chat, "it is out of bounds");
    // A first message may create a one-to-one chat, but a group must have been joined before, and
    // not left.
    if (chat.isGroup() && (!*stored || chat.hasLeft())) return refuse(message, chat, "the user is not in that group");

    if (message.fileTransferGUIDs.size() > attachmentsPerMessageMax)
        return refuse(message, chat, "it has too many attachments");
    for (const std::string& transfer : message.fileTransferGUIDs)
        if (!hub_.transfers.transferForGUID(transfer))
            return refuse(message, chat, "an attachment is unknown", SendError::attachment);
    // contentOf has left these out; they are put back once their number and each transfer have
    // been checked.
    content->fileTransferGUIDs = message.fileTransferGUIDs;
    submit(std::move(*content), chat);
}

// The one way from an item to the outbox here. It fills in what contentOf leaves out, and
// overwrites the time with the server's, so the client's clock does not count.
bool MessageSession::submit(IMItem item, IMDChat chat) {
    chat.accountID = item.accountID = account.accountID;
    // Settled before the rest, because the group is entered under this address and the sender's
    // login is made from it.
    chat.lastAddressedHandle = ownAddressIn(chat);
    if (chat.isGroup() && !chat.hasLeft())
        enterAs(chat.lastAddressedHandle, addresses(), chat, hub_.currentServerTime());
    item.service = service();
    item.senderLogin = senderLoginFor(chat.lastAddressedHandle);
    item.handle = chat.isGroup() ? "" : chat.chatIdentifier;
    item.flags |= messageFlag::finished | messageFlag::fromMe;
    item.time = hub_.currentServerTime();

    // Must succeed before the row is written; if it fails, its error takes the place of the
    // store's and the item is refused.
    const Result<void> held = hub_.unsent.hold();
    const Result<IMItem> stored = held ? hub_.store.messages.addNewItem(item, chat) : held.error();
    if (!stored) {
        refuse(item, chat, stored.error().description());
        return false;
    }
    // Told before the outbox gets the row, because add may start posting at once and the clients
    // should know the message by then.
    hub_.herald.updated(*stored, chat);
    if (hub_.handled) hub_.handled(*stored, chat);
    outbox_.add(*stored, chat);
    return true;
}

void MessageSession::refuse(IMItem item, const IMDChat& chat, std::string_view why, SendError error) {
    warning_log.warning("Not sending %@: %{public}s", item.guid, why);
    // Carries little more than the GUID and the error, with finished and fromMe but without sent.
    // The GUID is moved out here, so the log line has to come first.
    hub_.herald.updated({.guid = std::move(item.guid),
                         .service = service(),
                         .accountID = account.accountID,
                         .flags = messageFlag::finished | messageFlag::fromMe,
                         .error = error},
                        chat);
}

Result<void> MessageSession::admit(IMItem content, const IMDChat& seenBySender, const Parcels& parcels, Date takenAt) {
    // A sender's time of 200 for something taken at 150 becomes 150; a time of 100 stays.
    content.time = std::min(content.time, nanoseconds(takenAt));
    content.service = service();
    content.accountID = account.accountID;
    content.senderLogin = senderLoginFor(seenBySender.lastAddressedHandle);
    return hub_.intake.receive(std::move(content), seenBySender, parcels);
}

void MessageSession::didSendWithSuccess(QDNService&, const Account&, const std::string& identifier, bool,
                                        const Error& error, const QDNMessageContext&) {
    outbox_.reported(Outbox::Posting::withIdentifier(identifier), error);
}
