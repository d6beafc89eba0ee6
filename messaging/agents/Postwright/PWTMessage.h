#pragma once

#include "platform/chatter/store/Chatterstore.h"

inline constexpr std::string_view IMBalloonPluginIdentifierRichLinks = "IMBalloonPluginIdentifierRichLinks";

struct PWTAttachment {
    std::string GUID, path, typeIdentifier, mimeType;
    bool isOutgoing = false, isSticker = false, hideAttachment = false;

    static std::optional<PWTAttachment> initWithAttachment(const std::optional<IMFileTransfer>& record);
};

// What the routing rules need to know of one message, its chat and its attachments. It refers to no store, so it may be
// read on any queue.
struct PWTMessage {
    std::int64_t rowID = 0, itemType = 0;
    std::string GUID, subject, service, senderLogin;
    std::optional<Date> date, dateDelivered;
    std::uint64_t flags = 0;
    std::uint32_t error = 0;
    std::string chatGUID;
    std::vector<std::string> participants;
    Dictionary chatProperties;
    std::map<std::string, PWTAttachment> attachments;  // by GUID
    bool QuilletOnly = false;

    // Nothing without either record, for an item that is no message, and when its attachments cannot be read.
    static std::optional<PWTMessage> initWithMessage(const std::optional<IMItem>& message,
                                                     const std::optional<IMDChat>& inChat, IMDAttachmentStore& store);

    double timeSinceSent(Date now) const;  // without a date, since 2001
    std::string description() const;
};

std::string descriptionOf(const std::vector<PWTMessage>& messages);
