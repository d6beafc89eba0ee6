/*
 * Loads a chat's history backwards in growing steps, prints its end and marks it as read. The path
 * is registered, loadEarlier until enough is there, loadAttachments, printItems and markAsRead,
 * each started by the callback or the end of the one before. The answers themselves arrive in
 * heard, which stores them for the callback that follows. All chats found for the typed text are
 * read as one conversation.
 */
#include <algorithm>
#include <map>

#include "platform/values/Text.h"
#include "tools/messages/Commands.h"
#include "tools/messages/KnownChats.h"
#include "tools/messages/ListenerCommand.h"
#include "tools/messages/MessageTexts.h"

namespace {

// Prints the end of the history as it was, with all that is unread, and then marks it as read.
class Reading final : public ListenerCommand {
public:
    Reading(std::string chat, std::uint32_t last)
        : ListenerCommand(kCHBListenerCapSendMessages | kCHBListenerCapSkipLastMessageLoad |
                          kCHBListenerCapMessageHistory | kCHBListenerCapModifyReadState),
          chat_(std::move(chat)),
          last_(last) {}

private:
    void registered(const Dictionary& information) override {
        // After a reconnection the printed messages must not appear twice, so just the marking is
        // repeated.
        if (isPrinted_) return markAsRead();
        const auto chats = theChatCalled(chat_, information);
        if (!chats) return end(chats.error().text, cli::failureStatus);
        conversation_ = {.style = chats->front().style};
        // A connection lost while loading starts the history over; items kept from before would be
        // doubled.
        items_.clear();
        unreadCount_ = 0;
        for (const ListedChat& chat : *chats) {
            unreadCount_ += chat.unreadCount;
            conversation_.ids.push_back(chat.chatIdentifier);
            conversation_.services.push_back(chat.serviceName);
        }
        loadEarlier();
    }

    // One answer has no room for a long history.
    void loadEarlier() {
        // Cleared so that the callback can tell no readable answer (unset) from an answer without
        // messages (empty).
        earlier_.reset();
        // The first request takes the number wanted, later ones eight times what is held, from
        // before its oldest item: with 50 held, 400 more are asked for. This keeps the number of
        // requests small.
        const std::uint64_t limit = items_.empty() ? last_ : 8 * items_.size();
        const Value guid = items_.empty() ? Value() : Value(items_.front().guid);
        ask("loadHistoryForIDs:style:onServices:limit:beforeGUID:afterGUID:chatID:queryID:",
            {toArray(conversation_.ids), conversation_.style, toArray(conversation_.services), limit, guid, {}, {}, {}},
            [this] {
                if (!earlier_) return end("The history cannot be read; " + cli::logAdvice(), cli::failureStatus);
                const bool isAll = earlier_->empty();
                // The new items are older, so those held are appended to them, which keeps the
                // oldest first.
                std::ranges::move(items_, std::back_inserter(*earlier_));
                items_ = std::move(*earlier_);
                // Both must hold: with --last 10 and 25 unread, loading goes on until 25 unread
                // messages are found. An empty answer ends it as well, so a count that is too high
                // cannot loop forever.
                const bool isEnough = items_.size() >= last_ && std::ranges::count_if(items_, isUnread) >= unreadCount_;
                isAll || isEnough ? loadAttachments() : loadEarlier();
            });
    }

    void loadAttachments() {
        if (items_.empty()) return end("There are no messages.", EXIT_SUCCESS);
        // The minimum keeps the iterator inside the list when fewer items exist than were asked
        // for.
        const auto lastOnes = items_.end() - std::min<std::ptrdiff_t>(std::ssize(items_), last_);
        // Printing starts at the first unread message before the last ones, or at the last ones if
        // there is none. With --last 2 and five items of which the second is unread, only the
        // first is dropped.
        items_.erase(items_.begin(), std::find_if(items_.begin(), lastOnes, isUnread));
        if (std::ranges::all_of(items_, [](const IMItem& item) { return item.fileTransferGUIDs.empty(); }))
            return printItems();
        ask("loadAttachmentsForIDs:style:onServices:chatID:queryID:",
            {toArray(conversation_.ids), conversation_.style, toArray(conversation_.services), {}, {}},
            [this] { printItems(); });
    }

    void heard(const std::string& name, const Array& arguments) override {
        if (name == "attachmentQuery:chatID:services:finishedWithResult:")
            for (const Value& fields : arguments.at(3).to<Array>().value_or(Array())) {
                const auto transfer =
                    recordFields::decode<IMFileTransfer>(fields.to<Dictionary>().value_or(Dictionary()));
                attachments_[transfer.guid] = attachmentText(transfer);
            }
        if (name == "historyQuery:chatID:services:finishedWithResult:limit:" && arguments.at(3).as<Array>())
            earlier_ = CHBCreateIMMessageItemsFromSerializedArray(*arguments.at(3).as<Array>());
    }

    void printItems() {
        for (const IMItem& item : items_) {
            print(itemLine(item));
            // A transfer that the daemon did not describe gets the placeholder; a known text is
            // left as it is.
            for (const std::string& transfer : item.fileTransferGUIDs)
                print("    " + attachments_.try_emplace(transfer, "(not listed)").first->second);
        }
        isPrinted_ = true;
        markAsRead();
    }

    // Names only the newest item. There is one: loadAttachments ends on an empty list, and since
    // last_ is at least 1 its trimming leaves something.
    void markAsRead() {
        ask("markReadForIDs:style:onServices:messages:clientUnreadCount:",
            {toArray(conversation_.ids), conversation_.style, toArray(conversation_.services),
             Array{archive(items_.back())}, 0},
            [] { end(); });
    }

    // One's own messages and group events never count as unread, so they do not widen what is
    // printed.
    static bool isUnread(const IMItem& item) { return item.isMessage() && !item.isFromMe() && !item.timeRead; }

    const std::string chat_;
    const std::uint32_t last_;
    Conversation conversation_;
    std::int64_t unreadCount_ = 0;
    std::vector<IMItem> items_;                       // the end of the history, as far as it has come
    std::optional<std::vector<IMItem>> earlier_;      // the answer
    std::map<std::string, std::string> attachments_;  // in words, by GUID
    bool isPrinted_ = false;
};

}  // namespace

Result<Task> parseReadChat(Arguments arguments) {
    const std::optional<std::string> count = takeOption(arguments, "--last");
    // Without the option the limit is the largest number, so in practice loading runs to the start
    // of the history. A text that is no number leaves this empty and is refused below.
    const std::optional<std::uint32_t> last = count ? parseNumber<std::uint32_t>(*count) : UINT32_MAX;
    if (!last || *last == 0) return cli::misuse("--last takes a number above 0");
    const Arguments words = TRY(cli::operands(std::move(arguments)));
    if (words.size() != 1) return cli::misuse("read takes one chat: an address, a group's addresses, or its name");
    return ListenerCommand::starting<Reading>(words.front(), *last);
}
