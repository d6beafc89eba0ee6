/*
 * Marks one message as played or saved and reports what a fresh look at it shows. Both parsers
 * want exactly one GUID and start the same listener with a different mark. The listener sends the
 * mark and then the load, in that order; heard keeps the loaded item, and judge compares it with
 * the mark asked for.
 */
#include "tools/messages/Commands.h"
#include "tools/messages/KnownChats.h"
#include "tools/messages/ListenerCommand.h"
#include "tools/messages/MessageTexts.h"

namespace {

enum class Mark { played, saved };

// Marks one message, and looks at it afterwards: the daemon does not say when it has found nothing to mark.
class Marking final : public ListenerCommand {
public:
    Marking(std::string guid, Mark mark)
        : ListenerCommand(kCHBListenerCapMessageHistory | kCHBListenerCapModifyReadState),
          guid_(std::move(guid)),
          mark_(mark) {}

private:
    void registered(const Dictionary&) override {
        ask(mark_ == Mark::played ? "markPlayedForMessageGUID:" : "markSavedForMessageGUID:", {guid_});
        ask("loadMessageWithGUID:queryID:", {guid_, {}}, [this] { judge(); });
    }

    // Each result replaces the last one. If it holds no item, message_ is empty, and judge reports
    // that there is no such message.
    void heard(const std::string& name, const Array& arguments) override {
        if (name == "messageQuery:finishedWithResult:chatGUIDs:") message_ = unarchive<IMItem>(arguments.at(1));
    }

    void judge() const {
        if (!message_) return end(textForNoMessage(guid_), cli::failureStatus);
        const bool isSaved = message_->expireState == IMItem::savedExpireState;
        // Playing is proved by the played flag, saving by the expire state; the other property
        // does not matter to either.
        if (mark_ == Mark::played ? !message_->has(messageFlag::played) : !isSaved)
            return end("The message could not be marked; " + cli::logAdvice(), cli::failureStatus);
        if (mark_ == Mark::saved) return end("Saved. It will not disappear.", EXIT_SUCCESS);
        print(itemLine(*message_));
        // A played message that does not expire is printed without this advice.
        if (message_->isExpiring())
            print("It will disappear, unless you keep it: " + cli::toType("messages save " + guid_));
        end();
    }

    const std::string guid_;
    const Mark mark_;
    std::optional<IMItem> message_;
};

Result<Task> parseMarking(Arguments arguments, Mark mark) {
    const Arguments words = TRY(cli::operands(std::move(arguments)));
    if (words.size() != 1) return cli::misuse("it takes one of the GUIDs that `messages read` shows");
    return ListenerCommand::starting<Marking>(words.front(), mark);
}

}  // namespace

Result<Task> parsePlayMessage(Arguments arguments) { return parseMarking(std::move(arguments), Mark::played); }

Result<Task> parseSaveMessage(Arguments arguments) { return parseMarking(std::move(arguments), Mark::saved); }
