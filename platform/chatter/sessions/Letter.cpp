#include "platform/chatter/sessions/Letter.h"

#include "platform/values/Text.h"

namespace {

constexpr std::size_t nameSizeMax = 256, displayNameSizeMax = 1024, bodyPiecesMax = 1024, payloadSizeMax = 512 << 10;

bool isProperText(std::string_view text) { return text.size() <= messageTextSizeMax && isUtf8(text); }

bool isProperOrEmpty(std::string_view name) { return name.empty() || isProperName(name); }

}  // namespace

bool isProperName(std::string_view name) {
    return !name.empty() && name.size() <= nameSizeMax && isUtf8(name) && withoutControlCharacters(name) == name;
}

bool isProperDisplayName(std::string_view name) { return name.size() <= displayNameSizeMax && isUtf8(name); }

std::optional<IMItem> contentOf(const IMItem& item) {
    IMItem content{.guid = item.guid,
                   .itemType = item.itemType,
                   .text = item.text,
                   .subject = item.subject,
                   .flags = messageFlag::finished | (item.flags & messageFlag::audio),
                   .time = item.time,
                   .quilletOnlyMarker = item.quilletOnlyMarker,
                   .balloonPluginIdentifier = item.balloonPluginIdentifier,
                   .payload = item.payload,
                   .associatedMessageGUID = item.associatedMessageGUID,
                   .associatedMessageType = item.associatedMessageType};

    std::string bodyText;
    for (const Value& piece : item.body)
        for (const char* key : {"text", "transfer"})
            if (const auto* text = piece.as<Dictionary>() ? piece.as<Dictionary>()->find<std::string>(key) : nullptr) {
                content.body.push_back(Dictionary{{key, *text}});
                bodyText += *text;
            }
    for (const char* key : {"location", "length"})
        if (const auto number = item.association.at(key).to<std::int64_t>()) content.association[key] = *number;
    const std::string member = item.association.get("member", "");
    if (!member.empty()) content.association["member"] = plainHandle(member);

    const bool fits = isProperName(item.guid) && item.itemType <= IMItem::Type::renaming && isProperText(item.text) &&
                      isProperText(item.subject) && isProperText(bodyText) && content.body.size() <= bodyPiecesMax &&
                      item.payload.size() <= payloadSizeMax && isProperOrEmpty(item.balloonPluginIdentifier) &&
                      isProperOrEmpty(item.associatedMessageGUID) && isProperOrEmpty(member) &&
                      (item.isMessage() || isProperDisplayName(item.text));
    return fits ? std::optional(std::move(content)) : std::nullopt;
}
