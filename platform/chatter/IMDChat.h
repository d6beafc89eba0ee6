#pragma once

#include "platform/chatter/IMItem.h"

inline constexpr const char* quilletServiceName = "Quillet";
inline constexpr const char* smsServiceName = "SMS";
inline constexpr const char* visaviServiceName = "Visavi";

using ChatStyle = std::uint8_t;  // any but the first of these is a group's
inline constexpr ChatStyle oneToOneChatStyle = '-', groupChatStyle = '+';

inline constexpr std::size_t groupMembersMax = 32;  // the user counted

// Among a group's properties, true: the user has left it, or was removed.
inline constexpr const char* chatPropertyHasLeft = "hasLeft";
// Among them too: the members whom the user's last message has not gone to, since nobody has their address.
inline constexpr const char* chatPropertyLeftOut = "leftOut";
// Among a chat's properties: until when it is silenced, in seconds since 1970; null if it no longer is.
inline constexpr const char* chatPropertyUnmuteTime = "ChatUnmuteTime";
// Among them too: when a message last went as SMS instead, and how many did.
inline constexpr const char* kCHBChatPropertyLastDowngradedMessageTime = "kCHBChatPropertyLastDowngradedMessageTime";
inline constexpr const char* kCHBChatPropertyManuallyDowngradedMessageCount =
    "kCHBChatPropertyManuallyDowngradedMessageCount";
inline constexpr const char* kCHBChatPropertyAutoDowngradedMessageCount = "kCHBChatPropertyAutoDowngradedMessageCount";

// "Quillet/45/bob@example.com"; empty without an ID or a service.
std::string IMCopyGUIDForChat(std::string_view id, std::string_view service, ChatStyle style);

// An address as it is stored: in lower case, or "+" and digits. A number without its country is one of this device's.
std::string plainHandle(std::string_view typed);

// The chats that a request names: each ID, a handle or a room name by the style, on the service at the same place.
// Where one list is shorter, its last element stands for the rest.
struct Conversation {
    std::vector<std::string> ids;
    ChatStyle style = oneToOneChatStyle;
    std::vector<std::string> services;

    bool empty() const { return ids.empty() || services.empty(); }
    std::vector<std::string> chatGUIDs() const;  // each once, in the order of first appearance
};

// A chat as it was when it was read. To change it, hand a changed one to IMDChatRegistry::save.
struct IMDChat {
    std::int64_t rowID = 0;
    std::string guid;
    std::string chatIdentifier;  // the handle, or the room name
    ChatStyle style = oneToOneChatStyle;
    std::string serviceName, accountID, groupID, displayName;
    Dictionary properties;
    std::string lastAddressedHandle, lastAddressedSIMID;  // the user's own, as the others know them here
    bool isFiltered = false, wasReportedAsJunk = false, hasHadSuccessfulQuery = false;
    MessageTime lastReadMessageTime = 0;
    std::int64_t cloudState = 0;
    std::vector<std::string> participants;  // without the user

    bool isGroup() const { return style != oneToOneChatStyle; }
    bool hasParticipant(std::string_view handle) const;
    bool hasLeft() const { return properties.get(chatPropertyHasLeft, false); }
    bool isSilencedAt(Date now) const { return properties.get(chatPropertyUnmuteTime, 0.0) > now.since1970; }
    Conversation conversation() const { return {{chatIdentifier}, style, {serviceName}}; }

    void updateProperties(const Dictionary& changed) { properties.merge(changed); }
    void updateLastReadMessageTimeStampIfNeeded(MessageTime time);
    void resetNimbaseSyncState() { cloudState = 0; }

    // Its columns and "participants". In a list of chats it also has "unreadCount" and, unless it is empty,
    // "lastMessage"; "failedCount" if any of its messages has failed.
    Dictionary dictionaryRepresentation() const;
    static IMDChat fromDictionary(const Dictionary& representation);
    std::string description() const { return guid; }
    bool operator==(const IMDChat&) const = default;

    static void columns(auto& chat, auto field) {
        field("GUID", chat.guid);
        field("identifier", chat.chatIdentifier);
        field("style", chat.style);
        field("service", chat.serviceName);
        field("account", chat.accountID);
        field("groupID", chat.groupID);
        field("displayName", chat.displayName);
        field("properties", chat.properties);
        field("lastAddressedHandle", chat.lastAddressedHandle);
        field("lastAddressedSIMID", chat.lastAddressedSIMID);
        field("isFiltered", chat.isFiltered);
        field("wasReportedAsJunk", chat.wasReportedAsJunk);
        field("hasHadSuccessfulQuery", chat.hasHadSuccessfulQuery);
        field("lastReadMessageTime", chat.lastReadMessageTime);
        field("cloudState", chat.cloudState);
    }
};
