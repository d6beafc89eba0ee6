/*
 * Takes one address out of a group, or leaves the group if the address is the user's own. Before
 * sending anything it checks that the chat is a group, that an account serves it and that the
 * members know the user by a current address. heard then notes whether a change of members by the
 * user came in, and the callback turns that into the exit status.
 */
#include <algorithm>

#include "platform/settings/Facts.h"
#include "tools/messages/Commands.h"
#include "tools/messages/KnownChats.h"
#include "tools/messages/ListenerCommand.h"
#include "tools/messages/MessageTexts.h"

namespace {

// As the deletion of a chat, this prints what arrives meanwhile: the change is among it.
class MemberRemoval final : public ListenerCommand {
public:
    MemberRemoval(std::string chat, std::string address)
        : ListenerCommand(kCHBListenerCapChats | kCHBListenerCapSendMessages | kCHBListenerCapSkipLastMessageLoad),
          chat_(std::move(chat)),
          address_(std::move(address)) {}

private:
    void registered(const Dictionary& information) override {
        const auto chats = theChatMeantBy(chat_, information);
        if (!chats) return end(chats.error().text, cli::failureStatus);
        const IMDChat& group = chats->front();
        const std::vector<ListedAccount> accounts = accountsOfSetup(information);
        // The account is matched by the group's service; its addresses and ID are used in all that
        // follows.
        const auto account = std::ranges::find(accounts, group.serviceName, &ListedAccount::service);
        if (!group.isGroup() || account == accounts.end())
            return end(chat_ + " is no group of this device's account.", cli::failureStatus);
        // An empty handle means that nothing is known about it, and the check is passed over.
        if (!group.lastAddressedHandle.empty() && !std::ranges::count(account->addresses, group.lastAddressedHandle))
            return end("Its members know you as " + group.lastAddressedHandle + ", and take no change from you.",
                       cli::failureStatus);
        if (!Facts().wasUnlockedSinceBoot()) return end("Unlock the device first.", cli::failureStatus);
        // Shared by both requests. That the daemon served the request is not enough: the change
        // must have been heard by then.
        const Task judge = [this] {
            hasChanged_ ? end() : end("The group could not be changed; `device log` says why.", cli::failureStatus);
        };
        // Taking out oneself is a request of its own, which names no person.
        if (std::ranges::count(account->addresses, address_) > 0)
            return ask("leaveChatID:identifier:style:account:",
                       {{}, group.chatIdentifier, group.style, account->accountID}, judge);
        // Only a notice: the request is still sent, since this device's list may lack a member.
        if (!group.hasParticipant(address_))
            print(address_ + " is not in this device's list. The others take out that address, but none beside it.");
        ask("removePersonInfo:chatID:identifier:style:account:",
            {Dictionary{{"ID", address_}}, {}, group.chatIdentifier, group.style, account->accountID}, judge);
    }

    void heard(const std::string& name, const Array& arguments) override {
        // A change made by another member is printed below but does not count as success.
        if (const auto news = ChatNews::from(name, arguments))
            for (const IMItem& item : news->items) hasChanged_ |= item.isFromMe() && item.changesMembers();
        for (const std::string& line : newsLines(name, arguments)) print(line);
    }

    const std::string chat_, address_;
    bool hasChanged_ = false;
};

}  // namespace

Result<Task> parseRemoveMember(Arguments arguments) {
    const auto words = TRY(cli::operands(std::move(arguments)));
    const std::vector<std::string> addresses = words.size() == 2 ? addressesIn(words[1]) : Arguments();
    if (addresses.size() != 1) return cli::misuse("remove takes a group's GUID and one address");
    return ListenerCommand::starting<MemberRemoval>(words[0], addresses.front());
}
