#pragma once

#include "platform/values/RecordFields.h"

// Whole nanoseconds since 2001; 0 is unset. A Date would round them, and no item would equal its stored self.
using MessageTime = std::int64_t;
MessageTime nanoseconds(Date date);  // what lies out of range becomes the nearest time that is set
Date dateFromNanoseconds(MessageTime time);

inline constexpr std::size_t messageTextSizeMax = 64 << 10;

namespace messageFlag {
inline constexpr std::uint64_t finished = 0x1, fromMe = 0x4, typing = 0x8, sent = 0x100;
inline constexpr std::uint64_t fromOtherDevice = 0x200;  // the copy of what another device of the user has sent
inline constexpr std::uint64_t simulated = 0x400;  // has nothing to do with a network: is not sent, gets no receipt
inline constexpr std::uint64_t downgraded = 0x80000, audio = 0x200000, played = 0x400000, corrupt = 0x4000000;
inline constexpr std::uint64_t updatable = 0x190000;  // what a client may change in a stored message
}  // namespace messageFlag

enum class SendError : std::uint32_t { none = 0, other = 1, timedOut = 2, attachment = 7, noSuchRecipient = 22 };

enum class Receipt : std::uint8_t { delivered, read, played, saved };

// One line of a chat: a message, or a change of the group. It travels as an archived object whose keys are the store's
// column names; docs/inside/messaging-client.md lists them. To other devices a new field goes only if `contentOf` in
// sessions/Letter.cpp lists it.
struct IMItem {
    enum class Type : std::uint8_t {
        message = 0,
        invitation = 1,  // of the member that `association` names under "member"
        removal = 2,     // likewise
        leaving = 3,     // of its sender
        renaming = 4,    // to its text
    };
    static constexpr std::int64_t stickerType = 1000, firstAcknowledgmentType = 2000, lastAcknowledgmentType = 3999;
    static constexpr std::int64_t expiringState = 1, expiredState = 2, savedExpireState = 3;
    static constexpr std::int64_t expiringMarker = 1;  // as `quilletOnlyMarker`: it disappears unless it is saved

    std::int64_t rowID = 0;
    std::string guid;
    Type itemType = Type::message;
    std::string service, accountID;
    std::string senderLogin;  // the user's address that was used, a number with "P:" in front
    std::string handle;       // the other side; empty in what the user has sent to a group
    std::string text, subject;
    Array body;  // the pieces of a message that is more than its text: {"text": TEXT} or {"transfer": GUID}
    std::uint64_t flags = 0;
    SendError error = SendError::none;
    MessageTime time = 0, timeDelivered = 0, timeRead = 0, timePlayed = 0, timeExpressiveSendPlayed = 0;
    std::int64_t expireState = 0;
    MessageTime expiryReferenceTime = 0;
    std::int64_t quilletOnlyMarker = 0;
    std::string balloonPluginIdentifier;
    Bytes payload;
    std::string associatedMessageGUID;       // of the message that a reaction or a sticker belongs to
    std::int64_t associatedMessageType = 0;  // 0: none
    Dictionary association;                  // "location" and "length" in that message
    std::int64_t cloudState = 0;
    std::vector<std::string> fileTransferGUIDs;

    bool has(std::uint64_t flag) const { return (flags & flag) != 0; }
    bool isFromMe() const { return has(messageFlag::fromMe); }
    bool isSent() const { return has(messageFlag::sent); }
    bool isUnsent() const {
        return isFromMe() && !has(messageFlag::sent | messageFlag::simulated) && error == SendError::none;
    }
    bool isCorrupt() const { return has(messageFlag::corrupt); }
    bool isTypingIndicator() const { return has(messageFlag::typing); }
    bool isMessage() const { return itemType == Type::message; }
    bool isAssociatedMessageItem() const { return associatedMessageType != 0; }
    bool isSticker() const { return associatedMessageType == stickerType; }
    bool isMessageAcknowledgment() const {
        return associatedMessageType >= firstAcknowledgmentType && associatedMessageType <= lastAcknowledgmentType;
    }

    bool isExpiring() const { return expireState == expiringState || expireState == expiredState; }
    void beginExpiringIfDue();  // one with the marker: the user's own once it is sent, another's once it is played

    std::string description() const;  // without its content
    bool operator==(const IMItem&) const = default;

    static constexpr std::string_view className = "IMItem";
    Dictionary encode() const;  // leaves out what is unset
    static std::optional<IMItem> decode(const Dictionary& fields);

    // All but `rowID`, `handle` and `fileTransferGUIDs` are columns of the store as they stand.
    static void columns(auto& item, auto field) {
        field("GUID", item.guid);
        field("itemType", item.itemType);
        field("service", item.service);
        field("account", item.accountID);
        field("senderLogin", item.senderLogin);
        field("text", item.text);
        field("body", item.body);
        field("subject", item.subject);
        field("flags", item.flags);
        field("error", item.error);
        field("dateSent", item.time);
        field("dateDelivered", item.timeDelivered);
        field("dateRead", item.timeRead);
        field("datePlayed", item.timePlayed);
        field("dateEffectPlayed", item.timeExpressiveSendPlayed);
        field("expireState", item.expireState);
        field("expiryReferenceTime", item.expiryReferenceTime);
        field("quilletOnlyMarker", item.quilletOnlyMarker);
        field("balloonPluginIdentifier", item.balloonPluginIdentifier);
        field("payload", item.payload);
        field("parentGUID", item.associatedMessageGUID);
        field("associationType", item.associatedMessageType);
        field("association", item.association);
        field("cloudState", item.cloudState);
    }
};

Array CHBCreateSerializedIMMessageItemsfromArray(const std::vector<IMItem>& items);
std::vector<IMItem> CHBCreateIMMessageItemsFromSerializedArray(const Array& serialized);  // leaves out what is none
std::vector<std::string> guidsOf(const std::vector<IMItem>& items);

// An associated GUID may name a piece of its message, as "part:2/GUID" does. Answers it without the piece's number.
std::string IMAssociatedMessageDecodeGUID(std::string_view associatedGUID);
Array IMCreateSuperFormatStringWithAppendedFileTransfers(Array body, const std::vector<std::string>& transferGUIDs);

// A voice message that would expire, on a device whose user has chosen to keep them.
bool IMMessageItemShouldAutomaticallySave(const IMItem& item);
