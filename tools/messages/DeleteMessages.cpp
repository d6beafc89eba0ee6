/*
 * Runs the delete command as one of two listeners: one deletes messages by GUID, the other a whole
 * chat. Both send their requests through ask and judge the outcome in a callback, from what heard
 * has collected until then. For a message that is a load before and a load after its deletion; for
 * a chat, the reports that it was left.
 */
#include <deque>
#include <set>

#include "tools/cli/Terminal.h"
#include "tools/messages/Commands.h"
#include "tools/messages/KnownChats.h"
#include "tools/messages/ListenerCommand.h"
#include "tools/messages/MessageTexts.h"

namespace {

// One message after the other, since the daemon tells a deletion only on the service of its first. It looks before and
// after: only the messages app hears of a deletion.
class MessageDeletion final : public ListenerCommand {
public:
    explicit MessageDeletion(const Arguments& guids)
        : ListenerCommand(kCHBListenerCapMessageHistory), guids_(guids.begin(), guids.end()) {}

private:
    void registered(const Dictionary&) override { deleteNext(); }

    // The front GUID leaves the queue only in judge, so if the daemon is lost and registered runs
    // again, the message in progress is asked for afresh.
    void deleteNext() {
        if (guids_.empty()) return end(status_);
        // Or-ed, not assigned: after a reconnection the message may already be gone, and the
        // earlier sighting must still count.
        ask("loadMessageWithGUID:queryID:", {guids_.front(), {}}, [this] { wasThere_ |= isThere_; });
        ask("deleteMessageWithGUIDs:queryID:", {Array{guids_.front()}, {}});
        ask("loadMessageWithGUID:queryID:", {guids_.front(), {}}, [this] { judge(); });
    }

    void heard(const std::string& name, const Array& arguments) override {
        if (name == "messageQuery:finishedWithResult:chatGUIDs:")
            isThere_ = !arguments.at(1).isNull() || !textsIn(arguments.at(2)).empty();
    }

    void judge() {
        const std::string& guid = guids_.front();
        if (wasThere_ && !isThere_) {
            print("Deleted " + guid + ".");
        } else {
            Terminal::current()->printError(isThere_ ? guid + " could not be deleted." : textForNoMessage(guid));
            status_ = cli::failureStatus;
        }
        // Without this reset the next GUID would inherit the sighting, and one that never existed
        // would be reported as deleted.
        wasThere_ = false;
        guids_.pop_front();
        deleteNext();
    }

    std::deque<std::string> guids_;
    bool wasThere_ = false, isThere_ = false;  // of the first
    int status_ = EXIT_SUCCESS;
};

// This takes the messages app's role, and so prints what arrives meanwhile.
class ChatDeletion final : public ListenerCommand {
public:
    explicit ChatDeletion(std::string chat)
        : ListenerCommand(kCHBListenerCapChats | kCHBListenerCapSkipLastMessageLoad), chat_(std::move(chat)) {}

private:
    void registered(const Dictionary& information) override {
        const auto chats = theChatCalled(chat_, information);
        if (!chats) return end(chats.error().text, cli::failureStatus);
        remaining_.clear();
        for (const IMDChat& chat : *chats) remaining_.insert(chat.guid);
        // Just the last request carries the judgement, so it is made once. The last chat is
        // recognised by its address, which is why the loop binds references and must not copy.
        for (const IMDChat& chat : *chats)
            ask(
                "removeChat:", {chat.guid}, &chat != &chats->back() ? Task() : [this] {
                    remaining_.empty() ? end()
                                       : end("The chat could not be deleted; " + cli::logAdvice(), cli::failureStatus);
                });
    }

    // Erasing a GUID that is not in the set does nothing: the leaving of another chat is printed
    // but does not count.
    void heard(const std::string& name, const Array& arguments) override {
        if (name == "leftChat:") remaining_.erase(arguments.at(0).to<std::string>().value_or(""));
        for (const std::string& line : newsLines(name, arguments)) print(line);
    }

    const std::string chat_;
    std::set<std::string> remaining_;
};

}  // namespace

Result<Task> parseDeleteMessages(Arguments arguments) {
    const std::optional<std::string> chat = takeOption(arguments, "--chat");
    const Arguments guids = TRY(cli::operands(std::move(arguments)));
    // Equal in both wrong cases: a chat together with GUIDs (true, true), and neither (false,
    // false).
    if (chat.has_value() == !guids.empty())
        return cli::misuse("delete takes the GUIDs that `messages read` shows, or a chat");
    return chat ? ListenerCommand::starting<ChatDeletion>(*chat) : ListenerCommand::starting<MessageDeletion>(guids);
}
