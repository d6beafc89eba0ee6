/*
 * Applies verdicts on messages to the store first, and tells sessions and clients afterwards. Each
 * kind of verdict hands `changeEach` a function that checks the message as it is now and alters a
 * copy; the copies that were stored come back for the second half. So nothing is announced from
 * inside the transaction, and an error in it returns before any news.
 */
#include "platform/chatter/Verdicts.h"

#include <algorithm>

#include "platform/chatter/ChatterLog.h"
#include "platform/chatter/Chatterhub.h"
#include "platform/chatterbase/RelaymoorProtocol.h"
#include "platform/queues/Program.h"
#include "platform/settings/Facts.h"

namespace {

struct Judged {
    IMItem message;
    IMDChat chat;
};

// In one transaction and in the order of their rows. Stores and answers those for which `change` says true.
template <class Verdict>
Result<std::vector<Judged>> changeEach(Chatterhub& hub, const Dictionary& entries,
                                       const std::function<Result<bool>(Judged&, const Verdict&)>& change) {
    IMDMessageStore& messages = hub.store.messages;
    std::vector<std::string> guids;
    for (const Entry& entry : entries) guids.push_back(entry.key);
    std::vector<Judged> changed;
    TRY(hub.store.file.write([&]() -> Result<void> {
        std::vector<IMItem> items = TRY(messages.messagesWithGUIDs(guids));
        std::ranges::sort(items, {}, &IMItem::rowID);
        // Entries whose message is no longer in the store simply do not turn up here.
        for (const IMItem& item : items) {
            Judged judged{item, TRY(messages.chatForMessageGUID(item.guid)).value_or(IMDChat())};
            if (!TRY(change(judged, recordFields::decode<Verdict>(entries.get(item.guid, Dictionary()))))) continue;
            // The whole stored item is replaced by the altered copy, which is sound only because
            // it was read in this same transaction.
            TRY(messages.changeItem(item.guid, [&](IMItem& stored) { stored = judged.message; }));
            changed.push_back(std::move(judged));
        }
        return {};
    }));
    return changed;
}

void withdrawFromSessions(Chatterhub& hub, const std::vector<Judged>& changed) {
    // A rerouted message already bears its new service and account, so it no longer shows which
    // session had it; all active ones are asked.
    for (IMDServiceSession* session : hub.accounts.activeSessions())
        for (const Judged& judged : changed) session->withdraw(judged.message);
}

// A group may have one member besides the user, and what the user writes to an own address is never "delivered".
bool isWithOneOtherPerson(Chatterhub& hub, const IMDChat& chat) {
    const IMDServiceSession* session = hub.accounts.sessionForAccount(chat.accountID);
    // The empty GUID is that of the blank chat which `changeEach` puts in when a message has none.
    return !chat.guid.empty() && !chat.isGroup() && !(session && session->isOwnAddress(chat.chatIdentifier));
}

void noteDowngrade(IMDChat& chat, Date now) {
    // The sum is made in 64 bits, so that a count at the 32-bit limit does not overflow.
    const auto count = chat.properties.get(kCHBChatPropertyAutoDowngradedMessageCount, std::int32_t{0});
    chat.updateProperties({{kCHBChatPropertyLastDowngradedMessageTime, now},
                           {kCHBChatPropertyAutoDowngradedMessageCount, std::int64_t{count} + 1}});
}

}  // namespace

Result<bool> applyRoutes(Chatterhub& hub, const Dictionary& entries, SendError cause) {
    const IMDService* sms = hub.services.serviceWithName(smsServiceName);
    const std::string accountID = sms ? sms->accountIDGivenBy(Facts(hub.program.device)) : "";
    // Without an SMS account nothing is touched, and the caller learns that no route was taken.
    if (accountID.empty()) return false;

    const auto route = [&](Judged& judged, const RouteEntry& entry) -> Result<bool> {
        auto& [message, chat] = judged;
        // A message that was delivered, failed or moved to another service since the verdict is
        // left alone.
        if (entry.service != smsServiceName || message.service != quilletServiceName || message.timeDelivered ||
            message.error != SendError::none || !isWithOneOtherPerson(hub, chat))
            return false;
        message.service = entry.service;
        message.accountID = accountID;
        // Clearing the sent flag undoes the first attempt; the other flags stay, and those of the
        // verdict are added.
        message.flags = (message.flags & ~messageFlag::sent) | static_cast<std::uint32_t>(entry.extraFlags);
        if (entry.updatesDowngradeProperties) noteDowngrade(chat, hub.program.engine.wallTime());
        if (cause == SendError::noSuchRecipient) chat.hasHadSuccessfulQuery = false;
        // The chat is stored before the next message reads its own. Two messages of one chat thus
        // raise a count of 0 to 1 and then to 2.
        TRY(hub.store.chats.storeChat(chat));
        return true;
    };
    // The job must be held before the rows become unsent again. If no route is taken after all,
    // the review that `hold` arms can let it go.
    TRY(hub.unsent.hold());
    const std::vector<Judged> routed = TRY(changeEach<RouteEntry>(hub, entries, route));

    // This must come before `sendAgain`: it reaches the SMS session as well, and would take back
    // what that had just been given.
    withdrawFromSessions(hub, routed);
    for (const auto& [message, chat] : routed) {
        chatter_log.notice("Falling back to SMS with %{public}@", message);
        hub.herald.updated(message, chat);
        if (IMDServiceSession* session = hub.accounts.sessionForAccount(accountID)) session->sendAgain(message, chat);
    }
    return !routed.empty();
}

Result<void> applyPendingRoutes(Chatterhub& hub, const Dictionary& entries) {
    // With no failed send as the cause, `hasHadSuccessfulQuery` of the chats stays as it is.
    return applyRoutes(hub, entries, SendError::none).error();
}

Result<void> applyWatchdog(Chatterhub& hub, const Dictionary& entries) {
    const auto fail = [&](Judged& judged, const WatchdogEntry& entry) {
        // Postwright's word is not enough: the message must still be unsent, and the daemon must
        // itself have seen it wait.
        if (!entry.shouldFailSend || !judged.message.isUnsent() || !hub.relaymoor.hasWaitedLong(judged.message))
            return false;
        judged.message.error = SendError::timedOut;
        return true;
    };
    const std::vector<Judged> failed = TRY(changeEach<WatchdogEntry>(hub, entries, fail));

    withdrawFromSessions(hub, failed);
    for (const auto& [message, chat] : failed) {
        chatter_log.notice("Giving up %{public}@", message);
        hub.herald.updated(message, chat);
    }
    return {};
}

Result<void> applyExpiry(Chatterhub& hub, const Dictionary& entries) {
    std::vector<std::string> deleted, chatsOfDeleted;
    const auto expire = [&](Judged& judged, const ExpireEntry& entry) -> Result<bool> {
        if (!judged.message.isExpiring()) return false;
        judged.message.expireState = entry.state;
        if (!entry.shouldDelete) return true;
        TRY(hub.store.messages.deleteMessageGUIDs({judged.message.guid}));
        deleted.push_back(judged.message.guid);
        chatsOfDeleted.push_back(judged.chat.guid);
        // False keeps `changeEach` from writing to the row just deleted and from reporting it as
        // updated. The two lists grow together, so a chat that loses two messages is named twice.
        return false;
    };
    for (const auto& [message, chat] : TRY(changeEach<ExpireEntry>(hub, entries, expire)))
        hub.herald.updated(message, chat);
    hub.herald.deleted(deleted, chatsOfDeleted);
    return {};
}
