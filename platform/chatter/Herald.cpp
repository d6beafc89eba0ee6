/*
 * Turns events of the store into listener messages, choosing for each who is to hear it. Messages
 * about items and chats go out at once; counts are gathered by a timer and told if they differ
 * from what was last told. Lists are cut to what a frame can hold, keeping the newest. What was
 * told last, and whether the store counts as full, is remembered here, so that repetitions stay
 * silent.
 */
#include "platform/chatter/Herald.h"

#include "platform/chatter/ChatterLog.h"
#include "platform/chatter/Chatterhub.h"
#include "platform/queues/Program.h"
#include "platform/values/Binary.h"

namespace {

constexpr Duration countingDelay = 200ms;  // counting takes the longer the more is unread
constexpr Capabilities countListeners = kCHBListenerCapChatCountsObserver | kCHBListenerCapChats;
constexpr std::int32_t joinedStatus = 2;
// 15 << 20 is 15728640 bytes. A list that reaches a limit exactly still fits.
constexpr std::size_t listBytesMax = 15 << 20, listValuesMax = 500'000;

}  // namespace

Herald::Herald(Chatterhub& hub) : hub_(hub), counting_(hub.program.mainQueue, [this] { tellCounts(); }) {}

Broadcaster Herald::listeners() const {
    return hub_.daemon.broadcasterForChatDatabaseListenersWithMessageContext(hub_.daemon.currentMessageContext);
}

void Herald::received(const IMItem& message, const IMDChat& chat, Wakes wakes) {
    // The three cases differ in the audience alone: the chat listeners of the current message
    // context, just the observers of the database, or just those with the capability for chats.
    const Broadcaster told =
        wakes == Wakes::messagesApp
            ? listeners()
            : hub_.daemon.broadcasterForListenersWithCapabilities(
                  wakes == Wakes::nobody ? kCHBListenerCapDatabaseUpdateObserver : kCHBListenerCapChats);
    // The name has one colon for each argument, seven here, with an empty value for
    // chatPersonCentricID. ChatNews relies on the properties being fourth and the message last.
    told.send("account:chat:style:chatProperties:groupID:chatPersonCentricID:messageReceived:", message.accountID,
              chat.chatIdentifier, chat.style, chat.dictionaryRepresentation(), chat.groupID, Value(), message);
}

void Herald::sent(const IMItem& message, const IMDChat& chat) {
    listeners().send("account:chat:style:chatProperties:groupID:chatPersonCentricID:messageSent:", message.accountID,
                     chat.chatIdentifier, chat.style, chat.dictionaryRepresentation(), chat.groupID, Value(), message);
}

void Herald::updated(const IMItem& item, const IMDChat& chat) {
    listeners().send("account:chat:style:chatProperties:messageUpdated:", item.accountID, chat.chatIdentifier,
                     chat.style, chat.dictionaryRepresentation(), item);
}

void Herald::updated(const std::vector<IMItem>& items, const IMDChat& chat) {
    // The account is taken from the last item, so there has to be one. It stands for the whole
    // list.
    if (items.empty()) return;
    listeners().send("account:chat:style:chatProperties:messagesUpdated:", items.back().accountID, chat.chatIdentifier,
                     chat.style, chat.dictionaryRepresentation(),
                     newestThatFitAFrame(CHBCreateSerializedIMMessageItemsfromArray(items)));
}

void Herald::deleted(const std::vector<std::string>& guids, const std::vector<std::string>& chatGUIDs) {
    if (guids.empty()) return;
    listeners().send("historicalMessageGUIDsDeleted:chatGUIDs:queryID:", newestThatFitAFrame(toArray(guids)), chatGUIDs,
                     Value());
}

void Herald::groupChanged(const IMDChat& before, const IMDChat& chat) {
    if (chat.displayName != before.displayName)
        listeners().send("chat:displayNameUpdated:", chat.guid, chat.displayName);
    // Participants are compared in their order, so the same people in another order would also be
    // told as a change.
    if (chat.participants != before.participants || chat.hasLeft() != before.hasLeft())
        listeners().send("groupParticipantsUpdatedForChat:", chat.guid);
}

void Herald::joined(const IMDChat& chat) {
    Array handleInfo;
    for (const std::string& participant : chat.participants) handleInfo.push_back(Dictionary{{"ID", participant}});
    listeners().send("account:chat:style:chatProperties:groupID:chatPersonCentricID:statusChanged:handleInfo:",
                     chat.accountID, chat.chatIdentifier, chat.style, chat.dictionaryRepresentation(), chat.groupID,
                     Value(), joinedStatus, handleInfo);
}

void Herald::removed(const IMDChat& chat) { listeners().send("leftChat:", chat.guid); }

void Herald::countsMayHaveChanged() {
    // A timer that is already running is not set back. Changes at 0, 50 and 150 ms lead to one
    // count at 200 ms, and steady writing cannot put it off.
    if (!counting_.armed()) counting_.arm(countingDelay);
}

void Herald::tellCounts() {
    // Called before listeners are looked for, so the hub's own callback hears of it even when
    // nobody is listening.
    if (hub_.countsMayHaveChanged) hub_.countsMayHaveChanged();
    if (!hub_.daemon.haveAnyListenersWithCap(countListeners)) {
        // With nobody listening, what was told is forgotten. The first count after a listener
        // appears then differs from the empty value and is told even if the number is the same.
        unreadCount_ = lastFailure_ = std::nullopt;
        return;
    }
    const Broadcaster told = hub_.daemon.broadcasterForListenersWithCapabilities(countListeners);
    // If the store cannot answer, nothing is told and the remembered count stays, to be compared
    // next time.
    if (const auto count = hub_.store.messages.unreadCount(); count && std::exchange(unreadCount_, *count) != *count)
        told.send("unreadCountChanged:", *count);
    if (const auto date = hub_.store.messages.lastFailedMessageDate();
        date && std::exchange(lastFailure_, *date) != *date)
        told.send("lastFailedMessageDateChanged:", *date);
}

void Herald::wrote(const Error& failure) {
    if (failure) chatter_log.error("The message store cannot be written: %{public}@", failure);
    const bool isFull = static_cast<bool>(failure);
    // An invalid argument does not mean a full store. It is tested first, so that it returns
    // before isFull_ is changed. Otherwise just a switch between failure and success passes.
    if (failure.is(posix::domain, posix::invalidArgument) || std::exchange(isFull_, isFull) == isFull) return;
    isFull ? listeners().send("databaseFull") : listeners().send("databaseNoLongerFull");
}

Array newestThatFitAFrame(Array oldestFirst) {
    binary::Extent extent;
    auto first = oldestFirst.end();
    // Goes from the newest backwards and stops at the first that exceeds a limit. Of three items
    // of 6 MiB, two make 12 and the third would make 18, so the oldest is dropped. If the newest
    // alone is too large, the result is empty.
    for (; first != oldestFirst.begin(); --first) {
        extent.add(binary::extentOf(first[-1]));
        if (extent.size > listBytesMax || extent.values > listValuesMax) break;
    }
    if (first != oldestFirst.begin())
        warning_log.warning("Only the newest %zu of %zu fit into a frame", oldestFirst.end() - first,
                            oldestFirst.size());
    oldestFirst.erase(oldestFirst.begin(), first);
    return oldestFirst;
}
