#include <algorithm>

#include "platform/chatter/sessions/IMDServiceSession.h"
#include "platform/log/Log.h"
#include "platform/values/Text.h"
#include "tools/cli/News.h"
#include "tools/messages/Commands.h"
#include "tools/messages/KnownChats.h"
#include "tools/messages/ListenerCommand.h"
#include "tools/messages/MessageTexts.h"

namespace {

class Listing final : public ListenerCommand {
public:
    Listing() : ListenerCommand(kCHBListenerCapSendMessages) {}

private:
    void registered(const Dictionary& information) override {
        if (const auto known = checkChatsAreKnown(information); !known)
            return end(known.error().text, cli::failureStatus);
        const std::vector<ListedChat> chats = oneForEachAddress(chatsOfSetup(information));
        if (chats.empty()) print("There are no chats.");
        for (const ListedChat& chat : chats) {
            const std::string title = chatTitle(chat);
            std::vector<std::string> remarks{chat.serviceName};
            if (title == chat.guid && !chat.participants.empty())
                remarks.push_back("with " + join(chat.participants, ", "));
            if (chat.unreadCount > 0) remarks.push_back(formatText("%lld unread", chat.unreadCount));
            if (chat.failedCount > 0) remarks.push_back(formatText("%lld not sent", chat.failedCount));
            if (chat.isFiltered) remarks.push_back("filtered");
            if (chat.hasLeft()) remarks.push_back("left");
            print(formatText("%s (%s)%s", title, join(remarks, ", "),
                             chat.lastMessage ? "  " + preview(*chat.lastMessage) : ""));
        }
        end();
    }

    // The newest, which names the services of all.
    static std::vector<ListedChat> oneForEachAddress(const std::vector<ListedChat>& chats) {
        std::vector<ListedChat> merged;
        for (const ListedChat& chat : chats) {
            const auto newest = std::ranges::find(merged, chat.chatIdentifier, &ListedChat::chatIdentifier);
            if (newest == merged.end()) {
                merged.push_back(chat);
                continue;
            }
            newest->serviceName += ", " + chat.serviceName;
            newest->unreadCount += chat.unreadCount;
            newest->failedCount += chat.failedCount;
        }
        return merged;
    }

    static std::string preview(const IMItem& item) {
        constexpr std::size_t lengthMax = 100;
        const std::u32string text = toCodePoints(itemText(item));
        return toUtf8(text.substr(0, lengthMax)) + (text.size() > lengthMax ? "..." : "");
    }
};

class Status final : public ListenerCommand {
public:
    Status() : ListenerCommand(0) {}

private:
    void registered(const Dictionary& information) override {
        const std::vector<ListedAccount> accounts = accountsOfSetup(information);
        for (const std::string& service : textsIn(information.at("serviceNames"))) {
            bool hasAccount = false;
            for (const ListedAccount& account : accounts) {
                if (account.service != service) continue;
                hasAccount = true;
                print(formatText("%s: %s: %s%s", service,
                                 account.addresses.empty() ? account.accountID : join(account.addresses, ", "),
                                 stateOf(account), waitingOf(account)));
            }
            if (!hasAccount)
                print(service + (service == smsServiceName
                                     ? ": no account; it needs the facts `sim` (ready) and `phone-number`"
                                     : ": no account. " + cli::signInAdvice()));
        }
        end();
    }

    static std::string stateOf(const ListedAccount& account) {
        if (!account.isActive) return "deactivated";
        if (static_cast<LoginStatus>(account.loginStatus) == LoginStatus::loggedIn) return "logged in";
        return "not logged in" + (account.loginStatusMessage.empty() ? "" : " (" + account.loginStatusMessage + ")");
    }

    static std::string waitingOf(const ListedAccount& account) {
        if (account.waitingCount == 0) return "";
        return formatText(account.waitingCount == 1 ? "; %lld message waits" : "; %lld messages wait",
                          account.waitingCount);
    }
};

// Plays the messages app in front, so that one is not woken meanwhile.
class Watching final : public ListenerCommand {
public:
    Watching() : ListenerCommand(kCHBListenerCapChats | kCHBListenerCapOnDemandChatRegistry) {}

private:
    void registered(const Dictionary&) override {
        print(std::exchange(hasBegun_, true)
                  ? "The messaging daemon is back; " + cli::toType("messages list") + " shows what has come meanwhile."
                  : "Watching. Ctrl-C ends.");
    }

    void heard(const std::string& name, const Array& arguments) override {
        for (const std::string& line : newsLines(name, arguments)) print(line);
    }

    bool hasBegun_ = false;
    const Subscription interruption_ = endWellOnInterrupt();
};

template <class Command>
Result<Task> withoutArguments(const Arguments& arguments) {
    TRY(cli::operands(arguments, 0));
    return ListenerCommand::starting<Command>();
}

}  // namespace

Result<Task> parseListChats(Arguments arguments) { return withoutArguments<Listing>(arguments); }

Result<Task> parseMessagingStatus(Arguments arguments) { return withoutArguments<Status>(arguments); }

Result<Task> parseWatchMessages(Arguments arguments) { return withoutArguments<Watching>(arguments); }
