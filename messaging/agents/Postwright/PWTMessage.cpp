#include "messaging/agents/Postwright/PWTMessage.h"

#include <algorithm>

#include "messaging/agents/Postwright/PostwrightLog.h"
#include "messaging/agents/Postwright/TimeRules.h"
#include "platform/values/Text.h"

namespace {

std::optional<Date> dateIfSet(MessageTime time) {
    return time > 0 ? std::optional(dateFromNanoseconds(time)) : std::nullopt;
}

bool usesQuilletOnlyFeature(const IMItem& message, const std::map<std::string, PWTAttachment>& attachments) {
    const std::string& balloon = message.balloonPluginIdentifier;
    return message.has(messageFlag::audio) || message.quilletOnlyMarker != 0 ||
           (!balloon.empty() && balloon != IMBalloonPluginIdentifierRichLinks) ||
           std::ranges::any_of(attachments, [](const auto& entry) { return entry.second.isSticker; });
}

}  // namespace

std::optional<PWTAttachment> PWTAttachment::initWithAttachment(const std::optional<IMFileTransfer>& record) {
    if (!record) return std::nullopt;
    return PWTAttachment{record->guid,       record->path,      record->typeIdentifier, record->mimeType,
                         record->isOutgoing, record->isSticker, record->hideAttachment};
}

std::optional<PWTMessage> PWTMessage::initWithMessage(const std::optional<IMItem>& message,
                                                      const std::optional<IMDChat>& inChat, IMDAttachmentStore& store) {
    if (!message || !inChat) return std::nullopt;
    if (!message->isMessage()) {
        warning_log.warning("Tried to create an PWQMessage from a non message item");
        return std::nullopt;
    }
    PWTMessage snapshot{.rowID = message->rowID,
                        .GUID = message->guid,
                        .subject = message->subject,
                        .service = message->service,
                        .senderLogin = message->senderLogin,
                        .date = dateIfSet(message->time),
                        .dateDelivered = dateIfSet(message->timeDelivered),
                        .flags = message->flags,
                        .error = static_cast<std::uint32_t>(message->error),
                        .chatGUID = inChat->guid,
                        .participants = inChat->participants,
                        .chatProperties = inChat->properties};
    for (const std::string& guid : message->fileTransferGUIDs) {
        const auto record = store.attachmentWithGUID(guid);
        if (!succeeded(record)) {
            warning_log.warning("Exception caught creating PWTMessage from IMDMessageRecordRef");
            return std::nullopt;
        }
        if (const auto attachment = PWTAttachment::initWithAttachment(*record); attachment && !attachment->GUID.empty())
            snapshot.attachments[attachment->GUID] = *attachment;
        else
            postwright_log.info("Unable to create attachment for message (%{public}@)", message->guid);
    }
    snapshot.QuilletOnly = usesQuilletOnlyFeature(*message, snapshot.attachments);
    return snapshot;
}

double PWTMessage::timeSinceSent(Date now) const { return secondsSince(date ? nanoseconds(*date) : 0, now); }

std::string PWTMessage::description() const {
    return formatText("<message %s, row %lld, on %s, %zu attachments>", GUID, rowID, service, attachments.size());
}

std::string descriptionOf(const std::vector<PWTMessage>& messages) {
    std::vector<std::string> guids;
    for (const PWTMessage& message : messages) guids.push_back(message.GUID);
    return "(" + join(guids, ", ") + ")";
}
