/*
 * Gives a group a new name and ends with success only if the daemon has announced a changed name
 * by the time the request is served. registered finds the group and sends the request; heard sets
 * the flag that the callback reads, and prints what others send meanwhile.
 */
#include <algorithm>

#include "tools/cli/Terminal.h"
#include "tools/messages/Commands.h"
#include "tools/messages/KnownChats.h"
#include "tools/messages/ListenerCommand.h"
#include "tools/messages/MessageTexts.h"

namespace {

// This takes the messages app's role, and so prints what arrives meanwhile.
class Renaming final : public ListenerCommand {
public:
    Renaming(std::string group, std::string name)
        : ListenerCommand(kCHBListenerCapChats | kCHBListenerCapSkipLastMessageLoad),
          group_(std::move(group)),
          name_(std::move(name)) {}

private:
    void registered(const Dictionary& information) override {
        const auto chats = theChatCalled(group_, information);
        if (!chats) return end(chats.error().text, cli::failureStatus);
        // The list is not empty here, because theChatCalled gives an error when nothing fits.
        const IMDChat& group = chats->front();
        if (!group.isGroup()) return end("Only a group has a name.", cli::failureStatus);
        ask("chat:updateDisplayName:", {group.guid, name_}, [this] {
            isRenamed_ ? end() : end("The group could not be renamed; `device log` says why.", cli::failureStatus);
        });
    }

    void heard(const std::string& name, const Array& arguments) override {
        // Or-ed, so that events after the announcement do not clear it.
        isRenamed_ |= name == "chat:displayNameUpdated:";
        const auto news = ChatNews::from(name, arguments);
        // The user's own items are not news. all_of is also true for an empty list, so news
        // without items prints nothing.
        if (!news || std::ranges::all_of(news->items, &IMItem::isFromMe)) return;
        for (const std::string& line : newsLines(name, arguments)) print(line);
    }

    const std::string group_, name_;
    bool isRenamed_ = false;
};

}  // namespace

Result<Task> parseRenameGroup(Arguments arguments) {
    const auto [group, name] = TRY(cli::nameAndValue(std::move(arguments)));
    return ListenerCommand::starting<Renaming>(group, name);
}
