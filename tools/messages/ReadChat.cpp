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
        if (newest_) return markAsRead();
        const auto chats = theChatCalled(chat_, information);
        if (!chats) return end(chats.error().text, cli::failureStatus);
        conversation_ = {.style = chats->front().style};
        std::uint32_t limit = last_;
        for (const ListedChat& chat : *chats) {
            if (chat.unreadCount > 0) limit = UINT32_MAX;
            conversation_.ids.push_back(chat.chatIdentifier);
            conversation_.services.push_back(chat.serviceName);
        }
        ask("loadAttachmentsForIDs:style:onServices:chatID:queryID:",
            {toArray(conversation_.ids), conversation_.style, toArray(conversation_.services), {}, {}});
        ask("loadHistoryForIDs:style:onServices:limit:beforeGUID:afterGUID:chatID:queryID:",
            {toArray(conversation_.ids), conversation_.style, toArray(conversation_.services), limit, {}, {}, {}, {}},
            [this] {
                if (!newest_) end("The history cannot be read; " + cli::logAdvice(), cli::failureStatus);
            });
    }

    void heard(const std::string& name, const Array& arguments) override {
        if (name == "attachmentQuery:chatID:services:finishedWithResult:")
            for (const Value& fields : arguments.at(3).to<Array>().value_or(Array())) {
                const auto transfer =
                    recordFields::decode<IMFileTransfer>(fields.to<Dictionary>().value_or(Dictionary()));
                attachments_[transfer.guid] = attachmentText(transfer);
            }
        if (name != "historyQuery:chatID:services:finishedWithResult:limit:" || !arguments.at(3).as<Array>()) return;
        const std::vector<IMItem> items = CHBCreateIMMessageItemsFromSerializedArray(*arguments.at(3).as<Array>());
        if (items.empty()) return end("There are no messages.", EXIT_SUCCESS);
        const auto isUnread = [](const IMItem& item) { return item.isMessage() && !item.isFromMe() && !item.timeRead; };
        const auto lastOnes = items.end() - std::min<std::ptrdiff_t>(std::ssize(items), last_);
        for (auto item = std::find_if(items.begin(), lastOnes, isUnread); item != items.end(); ++item) {
            print(itemLine(*item));
            for (const std::string& transfer : item->fileTransferGUIDs)
                print("    " + attachments_.try_emplace(transfer, "(not listed)").first->second);
        }
        newest_ = items.back();
        markAsRead();
    }

    void markAsRead() {
        ask("markReadForIDs:style:onServices:messages:clientUnreadCount:",
            {toArray(conversation_.ids), conversation_.style, toArray(conversation_.services), Array{archive(*newest_)},
             0},
            [] { end(); });
    }

    const std::string chat_;
    const std::uint32_t last_;
    Conversation conversation_;
    std::map<std::string, std::string> attachments_;  // in words, by GUID
    std::optional<IMItem> newest_;                    // once the history is printed
};

}  // namespace

Result<Task> parseReadChat(Arguments arguments) {
    const std::optional<std::string> count = takeOption(arguments, "--last");
    const std::optional<std::uint32_t> last = count ? parseNumber<std::uint32_t>(*count) : UINT32_MAX;
    if (!last || *last == 0) return cli::misuse("--last takes a number above 0");
    const Arguments words = TRY(cli::operands(std::move(arguments)));
    if (words.size() != 1) return cli::misuse("read takes one chat: an address, a group's addresses, or its name");
    return ListenerCommand::starting<Reading>(words.front(), *last);
}
