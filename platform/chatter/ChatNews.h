/*
 * Turns the name and arguments of a listener message back into a kind, a chat and its items; a
 * name it does not match gives nothing.
 */
#pragma once

#include "platform/chatter/IMDChat.h"

// For a client: what one of the listener messages about message items says.
struct ChatNews {
    enum class Kind { received, sent, updated };

    Kind kind;
    IMDChat chat;  // empty where the daemon names none
    std::vector<IMItem> items;

    // Nothing for any other listener message.
    static std::optional<ChatNews> from(std::string_view name, const Array& arguments) {
        // Just the two ends of a name are compared, because Herald puts groupID and
        // chatPersonCentricID in between for received and sent messages, but not for updated ones.
        constexpr std::string_view front = "account:chat:style:chatProperties:";
        constexpr std::pair<std::string_view, Kind> ends[] = {{"messageReceived:", Kind::received},
                                                              {"messagesReceived:", Kind::received},
                                                              {"messageSent:", Kind::sent},
                                                              {"messageUpdated:", Kind::updated},
                                                              {"messagesUpdated:", Kind::updated}};
        for (const auto& [end, kind] : ends) {
            // The chat's properties are read at index 3 and the items from the last place, so five
            // arguments are the least that keeps the two apart.
            if (!name.starts_with(front) || !name.ends_with(end) || arguments.size() < 5) continue;
            return ChatNews{kind, IMDChat::fromDictionary(arguments[3].to<Dictionary>().value_or(Dictionary())),
                            CHBCreateIMMessageItemsFromSerializedArray(
                                arguments.back().to<Array>().value_or(Array{arguments.back()}))};
        }
        return std::nullopt;
    }
};
