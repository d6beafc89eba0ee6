/*
 * Cuts items and groups down to what a letter may carry. An item is rebuilt key by key, so that
 * the state it had on a device does not travel along. A group is written out with its author among
 * the members; on the way back it is checked and turned into a view. For what is out of bounds,
 * contentOf and viewIn yield nothing, while groupLetter drops an improper name or a surplus
 * member.
 */
#include "platform/chatter/sessions/Letter.h"

#include <algorithm>

#include "platform/values/Text.h"

namespace {

// Text sizes count bytes, not characters. 512 << 10 is 524288.
constexpr std::size_t nameSizeMax = 256, displayNameSizeMax = 1024, bodyPiecesMax = 1024, payloadSizeMax = 512 << 10;
constexpr MessageTime dateMax = 9'000'000'000'000'000'000;  // there is always a later one

bool isProperText(std::string_view text) { return text.size() <= messageTextSizeMax && isUtf8(text); }

bool isProperOrEmpty(std::string_view name) { return name.empty() || isProperName(name); }

}  // namespace

bool isProperName(std::string_view name) {
    // A name that would change when stripped of control characters is refused, not mended.
    return !name.empty() && name.size() <= nameSizeMax && isUtf8(name) && withoutControlCharacters(name) == name;
}

bool isProperDisplayName(std::string_view name) { return name.size() <= displayNameSizeMax && isUtf8(name); }

std::optional<IMItem> contentOf(const IMItem& item) {
    // A key not named here keeps its default, fileTransferGUIDs among them: a caller that needs
    // one has to set it afterwards. Of the flags just audio survives, so that sent or fromMe
    // cannot come in from outside.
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
                // A piece with both keys becomes two pieces, and its other keys are dropped.
                content.body.push_back(Dictionary{{key, *text}});
                // Summed up, so that the limit holds for all pieces together and many small ones
                // cannot pass it.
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

Letter::Group groupLetter(const IMDChat& chat, const std::string& author) {
    GroupView view = GroupView::of(chat);
    if (!isProperDisplayName(view.name)) view.name.clear();
    std::vector<std::string> members = view.members();
    std::erase(members, author);
    // If groupMembersMax others are left, the last gives way: with the author the list then has
    // groupMembersMax entries, not one more.
    if (members.size() == groupMembersMax) members.pop_back();
    members.push_back(author);
    return {chat.chatIdentifier, chat.groupID, view.name, std::move(members), std::move(view)};
}

std::optional<GroupView> viewIn(const Letter::Group& group, const std::string& author, const IMItem& item) {
    GroupView view = group.view.value_or(GroupView{.name = group.displayName});
    if (!group.view)
        for (const std::string& member : group.members) view.people.push_back({member});
    const auto isProper = [](const GroupView::Person& person) { return isProperName(person.address); };
    if (!isProperDisplayName(view.name) || !std::ranges::all_of(view.people, isProper) ||
        view.people.size() > GroupView::peopleMax || view.members().size() > groupMembersMax)
        return std::nullopt;

    // A date of -5 becomes 0, and one beyond dateMax becomes dateMax; neither makes the view fail.
    view.nameDate = std::clamp<MessageTime>(view.nameDate, 0, dateMax);
    for (GroupView::Person& person : view.people) {
        person.address = plainHandle(person.address);
        person.date = std::clamp<MessageTime>(person.date, 0, dateMax);
    }
    // A view that came along is taken as it stands. One built from the bare member list has no
    // dates, so it is given the item and its time.
    if (!group.view) view.follow(item, author, item.time);
    return view;
}
