/*
 * Reads chats and accounts out of the daemon's set-up information and finds the chats a person
 * means by a typed text. The text is first split into addresses; if that yields none, it can still
 * be a group's name, and a GUID goes before both. The lookup for commands checks that the store
 * could be read, collects the matches and refuses if they belong to different conversations.
 */
#include "tools/messages/KnownChats.h"

#include <algorithm>

#include "platform/log/Log.h"
#include "platform/settings/Facts.h"
#include "platform/values/Text.h"
#include "tools/cli/Commands.h"

namespace {

// A value that is no list of dictionaries counts as an empty list, so callers can loop without
// checking.
std::vector<Dictionary> dictionariesIn(const Value& array) {
    return recordFields::detail::fromValue<std::vector<Dictionary>>(array).value_or(std::vector<Dictionary>());
}

// With an @ a space or slash rules the text out; without one it needs a digit and nothing but the
// characters of a phone number. "+1 555 0100" passes, "Team 7" does not.
bool looksLikeAddress(std::string_view text) {
    if (text.find('@') != text.npos) return text.find_first_of(" /") == text.npos;
    return text.find_first_of("0123456789") != text.npos && text.find_first_not_of("+0123456789 ()-./") == text.npos;
}

// The daemon may list one chat for each person, with the others named inside it.
void addMergedChats(std::vector<ListedChat>& chats, const Dictionary& information) {
    for (const Dictionary& entry : dictionariesIn(information.at("personMergedChats")))
        for (const std::string& guid : textsIn(entry.at("mergedChats"))) {
            // The entry itself is already listed by chatsOfSetup; adding it here would list it
            // twice.
            if (guid == entry.get("GUID", "")) continue;
            // The copy takes the person's fields, then its own GUID and service. Its unread count
            // stays 0, so a sum over the chats does not count the entry's messages again.
            ListedChat& chat = chats.emplace_back(ListedChat{IMDChat::fromDictionary(entry)});
            chat.guid = guid;
            // The service stands before the first slash; without a slash the whole GUID is taken.
            chat.serviceName = guid.substr(0, guid.find('/'));
        }
}

}  // namespace

std::vector<ListedChat> chatsOfSetup(const Dictionary& information) {
    std::vector<ListedChat> chats;
    for (const char* key : {"chats", "personMergedChats"})
        for (const Dictionary& entry : dictionariesIn(information.at(key)))
            chats.push_back({IMDChat::fromDictionary(entry), entry.get("unreadCount", std::int64_t{0}),
                             entry.get("failedCount", std::int64_t{0}), unarchive<IMItem>(entry.at("lastMessage"))});
    return chats;
}

std::string textForNoMessage(const std::string& guid) {
    return Facts().wasUnlockedSinceBoot() ? "There is no message " + guid + "." : cli::unlockAdvice;
}

Result<void> checkChatsAreKnown(const Dictionary& information) {
    if (!Facts().wasUnlockedSinceBoot()) return cli::refusal(cli::unlockAdvice);
    // The presence of this key, not its value, is taken as the sign that the store could be read.
    if (information.contains("DBModificationStamp")) return {};
    return cli::refusal("The stored messages cannot be read; " + cli::logAdvice());
}

std::vector<std::string> addressesIn(std::string_view typed) {
    std::vector<std::string> addresses;
    for (const std::string& piece : split(typed, ',')) {
        // One unfit piece empties the whole result, so "Anna, +1 555 0100" is tried as a name and
        // not as half a list.
        if (!looksLikeAddress(trimmed(piece))) return {};
        const std::string address = plainHandle(trimmed(piece));
        if (!std::ranges::count(addresses, address)) addresses.push_back(address);
    }
    return addresses;
}

std::vector<std::string> recipientsIn(std::string_view typed, const Dictionary& information) {
    const std::vector<std::string> all = addressesIn(typed);
    std::vector<std::string> others = all;
    for (const ListedAccount& account : accountsOfSetup(information))
        if (account.service == quilletServiceName)
            for (const std::string& own : account.addresses) std::erase(others, own);
    // Someone who types just an address of their own means the chat with themselves, so the list
    // is then kept.
    return others.empty() ? all : others;
}

std::vector<ListedChat> chatsCalled(std::string_view typed, const Dictionary& information) {
    const std::vector<std::string> addresses = recipientsIn(typed, information);
    // Without addresses the name decides, with case ignored. A chat with one person needs exactly
    // that address; a group needs the same members in any order, and at least two typed addresses,
    // so a single one never picks a group.
    const auto fits = [&](const IMDChat& chat) {
        if (addresses.empty()) return !typed.empty() && equalIgnoringCase(chat.displayName, typed);
        if (!chat.isGroup()) return addresses == std::vector{chat.chatIdentifier};
        return addresses.size() > 1 && std::ranges::is_permutation(addresses, chat.participants);
    };
    std::vector<ListedChat> chats = chatsOfSetup(information);
    addMergedChats(chats, information);
    // Members choose a group's name, so it never passes for an address or another chat's GUID.
    const bool isGUID = std::ranges::count(chats, typed, &IMDChat::guid) > 0;
    std::erase_if(chats, [&](const IMDChat& chat) { return isGUID ? chat.guid != typed : !fits(chat); });
    return chats;
}

Result<std::vector<ListedChat>> theChatCalled(std::string_view typed, const Dictionary& information) {
    TRY(checkChatsAreKnown(information));
    std::vector<ListedChat> chats = chatsCalled(typed, information);
    if (chats.empty() && addressesIn(typed).empty())
        return cli::refusal(formatText("There is no chat %s. Type an address, or a group's name.", typed));
    if (chats.empty()) return cli::refusal(formatText("There is no chat %s.", typed));
    // One person's chats on two services share an identifier and are returned together. Two groups
    // of the same name with different identifiers are refused, with the GUIDs to choose from.
    const auto isAnother = [&](const IMDChat& chat) { return chat.chatIdentifier != chats.front().chatIdentifier; };
    if (std::ranges::none_of(chats, isAnother)) return chats;
    std::vector<std::string> choice;
    for (const IMDChat& chat : chats)
        choice.push_back(
            formatText("%s (with %s%s)", chat.guid, join(chat.participants, ", "), chat.hasLeft() ? ", left" : ""));
    return cli::refusal(formatText("There are several chats %s. Name one of them: %s.", typed, join(choice, "; ")));
}

std::vector<ListedAccount> accountsOfSetup(const Dictionary& information) {
    std::vector<ListedAccount> accounts;
    for (const Dictionary& service : dictionariesIn(information.at("services")))
        for (const Dictionary& account : dictionariesIn(service.at("accountInfo")))
            accounts.push_back(recordFields::decode<ListedAccount>(account));
    return accounts;
}
