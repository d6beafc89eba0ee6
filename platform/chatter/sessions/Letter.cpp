#include "platform/chatter/sessions/Letter.h"

#include <algorithm>
#include <cctype>

#include "platform/ether/TypedAddress.h"
#include "platform/values/Text.h"

namespace {

constexpr std::size_t nameSizeMax = 256, displayNameSizeMax = 1024, bodyPiecesMax = 1024, payloadSizeMax = 512 << 10;

bool isProperText(std::string_view text) { return text.size() <= messageTextSizeMax && isUtf8(text); }

bool isProperOrEmpty(std::string_view name) { return name.empty() || isProperName(name); }

}  // namespace

bool isProperName(std::string_view name) {
    return !name.empty() && name.size() <= nameSizeMax && isUtf8(name) && withoutControlCharacters(name) == name;
}

bool isProperGUID(std::string_view guid) {
    constexpr std::string_view signs = "-_.:/";
    return isProperName(guid) && guid.front() != '-' && guid.back() != ':' &&
           std::ranges::all_of(guid, [&](unsigned char each) {
               return std::isalnum(each) || signs.find(static_cast<char>(each)) != signs.npos;
           });
}

bool isProperMember(std::string_view address) { return static_cast<bool>(ether::accountAddress(address)); }

// Whoever typed an address as a group's name would write to that address. One may also only look like it.
bool isProperDisplayName(std::string_view name) {
    const bool isNumber = !name.empty() && name.find_first_not_of("0123456789 +-/.,()") == name.npos;
    return name.size() <= displayNameSizeMax && isUtf8(name) && name.find('@') == name.npos && !isNumber;
}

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

    const bool fits = isProperGUID(item.guid) && item.itemType <= IMItem::Type::renaming && isProperText(item.text) &&
                      isProperText(item.subject) && isProperText(bodyText) && content.body.size() <= bodyPiecesMax &&
                      item.payload.size() <= payloadSizeMax && isProperOrEmpty(item.balloonPluginIdentifier) &&
                      (item.associatedMessageGUID.empty() || isProperGUID(item.associatedMessageGUID)) &&
                      (member.empty() || isProperMember(content.association.get("member", ""))) &&
                      (item.isMessage() || isProperDisplayName(item.text));
    return fits ? std::optional(std::move(content)) : std::nullopt;
}
