#include <algorithm>

#include "platform/chatter/GroupView.h"
#include "tools/cli/Terminal.h"
#include "tools/messages/Commands.h"
#include "tools/messages/KnownChats.h"
#include "tools/messages/ListenerCommand.h"
#include "tools/messages/MessageTexts.h"

namespace {

struct Request {
    const char* name;
    Array arguments;
};
// For the group's new name, or for a member's address.
using MakeRequest = Result<Request> (*)(const IMDChat& group, const ListedAccount& account, const std::string& typed);

Result<Request> renaming(const IMDChat& group, const ListedAccount&, const std::string& name) {
    if (group.displayName == name) return cli::refusal("That is its name already.");
    return Request{"chat:updateDisplayName:", {group.guid, name}};
}

Result<std::string> memberIn(const std::string& typed) {
    const std::vector<std::string> addresses = addressesIn(typed);
    return addresses.size() == 1 ? Result<std::string>(addresses.front())
                                 : cli::refusal("\"" + typed + "\" is no address.");
}

Result<Request> invitation(const IMDChat& group, const ListedAccount& account, const std::string& typed) {
    const std::string member = TRY(memberIn(typed));
    const GroupView view = GroupView::of(group);
    if (view.has(member)) return cli::refusal(member + " is in the group already.");
    // A user who has corrected his address comes in once more, under the new one.
    const bool isIn = std::ranges::any_of(account.addresses, [&](const std::string& own) { return view.has(own); });
    if (view.members().size() + !isIn >= groupMembersMax) return cli::refusal("The group is full.");
    return Request{"invitePersonInfo:withMessage:toChatID:identifier:style:account:",
                   {Dictionary{{"ID", member}}, {}, {}, group.chatIdentifier, group.style, account.accountID}};
}

Result<Request> removal(const IMDChat& group, const ListedAccount& account, const std::string& typed) {
    const std::string member = TRY(memberIn(typed));
    if (std::ranges::count(account.addresses, member) > 0)
        return Request{"leaveChatID:identifier:style:account:",
                       {{}, group.chatIdentifier, group.style, account.accountID}};
    if (!GroupView::of(group).has(member)) return cli::refusal(member + " is not in the group.");
    return Request{"removePersonInfo:chatID:identifier:style:account:",
                   {Dictionary{{"ID", member}}, {}, group.chatIdentifier, group.style, account.accountID}};
}

// This takes the messages app's role, and so prints what arrives meanwhile.
class GroupChange final : public ListenerCommand {
public:
    GroupChange(std::string group, std::string typed, MakeRequest makeRequest)
        : ListenerCommand(kCHBListenerCapChats | kCHBListenerCapSendMessages | kCHBListenerCapSkipLastMessageLoad),
          group_(std::move(group)),
          typed_(std::move(typed)),
          makeRequest_(makeRequest) {}

private:
    void registered(const Dictionary& information) override {
        const auto chats = theChatCalled(group_, information);
        if (!chats) return end(chats.error().text, cli::failureStatus);
        const IMDChat& group = chats->front();
        const std::vector<ListedAccount> accounts = accountsOfSetup(information);
        const auto account = std::ranges::find(accounts, group.serviceName, &ListedAccount::service);
        if (!group.isGroup() || account == accounts.end()) return end("That is no group.", cli::failureStatus);
        if (group.hasLeft()) return end("You have left " + group_ + ".", cli::failureStatus);
        const Result<Request> request = makeRequest_(group, *account, typed_);
        if (!request) return end(request.error().text, cli::failureStatus);
        ask(request->name, request->arguments, [this] {
            isChanged_ ? end() : end("The group could not be changed; " + cli::logAdvice(), cli::failureStatus);
        });
    }

    void heard(const std::string& name, const Array& arguments) override {
        const auto news = ChatNews::from(name, arguments);
        if (!news) return;
        isChanged_ |=
            std::ranges::any_of(news->items, [](const IMItem& item) { return item.isFromMe() && !item.isMessage(); });
        if (std::ranges::all_of(news->items, &IMItem::isFromMe)) return;
        for (const std::string& line : newsLines(name, arguments)) print(line);
    }

    const std::string group_, typed_;
    const MakeRequest makeRequest_;
    bool isChanged_ = false;
};

Result<Task> change(Arguments arguments, MakeRequest makeRequest) {
    const auto [group, typed] = TRY(cli::nameAndValue(std::move(arguments)));
    return ListenerCommand::starting<GroupChange>(group, typed, makeRequest);
}

}  // namespace

Result<Task> parseRenameGroup(Arguments arguments) { return change(std::move(arguments), renaming); }

Result<Task> parseAddMember(Arguments arguments) { return change(std::move(arguments), invitation); }

Result<Task> parseRemoveMember(Arguments arguments) { return change(std::move(arguments), removal); }
