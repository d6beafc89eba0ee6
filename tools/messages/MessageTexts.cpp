/*
 * Turns chats, messages, transfers and daemon events into the lines the commands print. An item's
 * line is put together from its time, text, state, expiry, service and GUID, each worded by a
 * function of its own. Events go through newsLines, which first tries them as chat news and then
 * compares their names with the few others that have a wording. Nothing here keeps state.
 */
#include "tools/messages/MessageTexts.h"

#include <algorithm>

#include "platform/log/Log.h"
#include "platform/values/Text.h"
#include "tools/cli/Commands.h"

namespace {

// A reaction or sticker is named with the message it belongs to, and its attachments are then not
// mentioned. Text follows in either case, so one attachment with a caption gives "(attachment)
// caption".
std::string contentOf(const IMItem& message) {
    std::vector<std::string> pieces;
    if (message.isAssociatedMessageItem())
        pieces.push_back(formatText("(%s on %s)", message.isSticker() ? "sticker" : "reaction",
                                    IMAssociatedMessageDecodeGUID(message.associatedMessageGUID)));
    else if (!message.fileTransferGUIDs.empty())
        pieces.push_back(message.fileTransferGUIDs.size() == 1
                             ? "(attachment)"
                             : formatText("(%zu attachments)", message.fileTransferGUIDs.size()));
    if (!message.text.empty()) pieces.push_back(message.text);
    return join(pieces, " ");
}

std::vector<std::string> linesOf(const ChatNews& news) {
    std::vector<std::string> lines;
    for (const IMItem& item : news.items) {
        if (item.isTypingIndicator()) continue;
        // News without a chat GUID is named after the item's sender.
        const std::string chat = news.chat.guid.empty() ? item.handle : chatTitle(news.chat);
        // The chat is left out where the line already tells it: a message from Bob in the chat
        // with Bob needs no addition, but one's own to Bob gets " in " and his address.
        const bool senderSaysAll = chat.empty() || (chat == item.handle && !item.isFromMe());
        lines.push_back(itemLine(item) + (senderSaysAll ? "" : " in " + chat));
    }
    return lines;
}

// Each remark brings its own comma, so itemLine needs no case for an empty one. Saved goes before
// the other states.
const char* expiryRemark(const IMItem& item) {
    if (item.quilletOnlyMarker != IMItem::expiringMarker && !item.isExpiring()) return "";
    if (item.expireState == IMItem::savedExpireState) return ", saved";
    return item.expireState == IMItem::expiredState ? ", expired" : ", expiring";
}

}  // namespace

std::string chatTitle(const IMDChat& chat) {
    if (!chat.isGroup()) return chat.chatIdentifier;
    if (!chat.displayName.empty()) return chat.displayName;
    // A nameless group with fewer than two listed participants would look like a chat with one
    // person, so its GUID is shown.
    return chat.participants.size() > 1 ? join(chat.participants, ",") : chat.guid;
}

std::string itemText(const IMItem& item) {
    const std::string who = item.isFromMe() ? "me" : item.handle, member = item.association.get("member", "");
    switch (item.itemType) {
        case IMItem::Type::invitation: return formatText("(%s: added %s)", who, member);
        case IMItem::Type::removal: return formatText("(%s: removed %s)", who, member);
        case IMItem::Type::leaving: return formatText("(%s: left the group)", who);
        case IMItem::Type::renaming: return formatText("(%s: named the group \"%s\")", who, item.text);
        case IMItem::Type::message: break;
    }
    // Messages come here, and so would an item whose type has no case above.
    return who + ": " + contentOf(item);
}

// The factor 100.0 makes the sum a floating-point one, so large byte counts do not overflow. The
// fraction is cut off: 2 of 3 gives 66%. 5 of 4 is held at 100%, and a whole of 0 gives 0%.
std::string percentText(std::int64_t part, std::int64_t whole) {
    return std::to_string(whole > 0 ? std::clamp<std::int64_t>(100.0 * part / whole, 0, 100) : 0) + "%";
}

std::string attachmentText(const IMFileTransfer& transfer) {
    using State = IMFileTransfer::State;
    const std::string name = Path(transfer.path).filename();
    // The full path is told only when the transfer is finished; in the other states just the file
    // name appears.
    if (transfer.state == State::finished) return transfer.path;
    if (transfer.state == State::failed)
        return name + " has failed: " + transfer.properties.get(transferProperty::failure, "the reason is not known");
    if (transfer.state != State::transferring) return name + " is waiting";
    return formatText(
        "%s is %s: %s", name, transfer.isOutgoing ? "being sent" : "arriving",
        percentText(transfer.properties.get(transferProperty::transferredBytes, std::int64_t{0}), transfer.size));
}

std::string sendErrorText(SendError error) {
    switch (error) {
        case SendError::noSuchRecipient: return "no such recipient";
        case SendError::attachment: return "an attachment could not be stored";
        case SendError::timedOut: return "it has waited too long";
        default: return formatText("error %u", error);
    }
}

// For items of others only a message can be unread; group events count as read. For one's own, an
// error outweighs every time stamp, and read is asked before delivered because it says more.
std::string itemState(const IMItem& item) {
    if (!item.isFromMe()) return item.timeRead || !item.isMessage() ? "read" : "unread";
    if (item.error == SendError::other) return "failed";
    if (item.error != SendError::none) return "failed: " + sendErrorText(item.error);
    if (item.timeRead) return "read";
    if (item.timeDelivered) return "delivered";
    return item.isSent() ? "sent" : "waiting";
}

std::string itemLine(const IMItem& item) {
    return formatText("%s  %s  [%s%s, %s, %s]", cli::localTime(dateFromNanoseconds(item.time)), itemText(item),
                      itemState(item), expiryRemark(item), item.service, item.guid);
}

std::vector<std::string> newsLines(const std::string& name, const Array& arguments) {
    if (const auto news = ChatNews::from(name, arguments)) return linesOf(*news);
    // A missing argument, or one that is not a string, becomes an empty text, so a short event
    // still gives a line.
    const auto text = [&](std::size_t place) {
        return place < arguments.size() ? arguments[place].to<std::string>().value_or("") : "";
    };
    if (name == "historicalMessageGUIDsDeleted:chatGUIDs:queryID:" && !arguments.empty()) {
        std::vector<std::string> lines;
        for (const std::string& guid : textsIn(arguments[0])) lines.push_back("Deleted " + guid + ".");
        return lines;
    }
    if (name == "leftChat:") return {"Deleted the chat " + text(0) + "."};
    if (name == "chat:displayNameUpdated:") return {formatText("The chat %s is now called \"%s\".", text(0), text(1))};
    if (name == "databaseFull") return {"The disk is full: messages wait until there is room."};
    if (name == "databaseNoLongerFull") return {"There is room for messages again."};
    // Events without a wording give no lines, and callers print nothing.
    return {};
}
