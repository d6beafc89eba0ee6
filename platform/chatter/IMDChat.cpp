#include "platform/chatter/IMDChat.h"

#include <algorithm>
#include <set>

#include "platform/contacts/PhoneNumbers.h"
#include "platform/ether/TypedAddress.h"

namespace {

constexpr auto chatFields = [](auto& chat, auto field) {
    IMDChat::columns(chat, field);
    field("participants", chat.participants);
};

}  // namespace

std::string IMCopyGUIDForChat(std::string_view id, std::string_view service, ChatStyle style) {
    if (id.empty() || service.empty()) return {};
    const int number = style == oneToOneChatStyle ? oneToOneChatStyle : groupChatStyle;
    return std::string(service) + "/" + std::to_string(number) + "/" + std::string(id);
}

std::string plainHandle(std::string_view typed) { return ether::addressFromTyped(typed, activeCountryCode()); }

std::vector<std::string> Conversation::chatGUIDs() const {
    std::vector<std::string> guids;
    std::set<std::string> seen{""};
    for (std::size_t place = 0; !empty() && place < std::max(ids.size(), services.size()); ++place) {
        std::string guid = IMCopyGUIDForChat(ids[std::min(place, ids.size() - 1)],
                                             services[std::min(place, services.size() - 1)], style);
        if (seen.insert(guid).second) guids.push_back(std::move(guid));
    }
    return guids;
}

bool IMDChat::hasParticipant(std::string_view handle) const { return std::ranges::count(participants, handle) > 0; }

void IMDChat::updateLastReadMessageTimeStampIfNeeded(MessageTime time) {
    lastReadMessageTime = std::max(lastReadMessageTime, time);
}

Dictionary IMDChat::dictionaryRepresentation() const { return recordFields::encode(*this, chatFields); }

IMDChat IMDChat::fromDictionary(const Dictionary& representation) {
    return recordFields::decode<IMDChat>(representation, chatFields);
}
