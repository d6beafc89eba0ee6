#include <algorithm>
#include <csignal>
#include <iostream>

#include "platform/chatter/sessions/IMDServiceSession.h"
#include "platform/chatter/transfers/Parcel.h"
#include "platform/chatterbase/FerrywrightMessages.h"
#include "platform/chatterbase/MessageSettings.h"
#include "platform/log/Log.h"
#include "platform/queues/Device.h"
#include "platform/queues/Signals.h"
#include "platform/values/Text.h"
#include "tools/cli/News.h"
#include "tools/cli/Terminal.h"
#include "tools/messages/Commands.h"
#include "tools/messages/KnownChats.h"
#include "tools/messages/ListenerCommand.h"
#include "tools/messages/MessageTexts.h"

namespace {

constexpr Duration sentWaitDefault = 10s, deliveredWait = 2s;
constexpr int interruptedStatus = 128 + SIGINT;

struct Outgoing {
    std::string to, text, service;
    Duration wait;
    std::vector<Path> files;
    bool expires;
};

// Hands one message to the daemon, and tells how far it gets. The GUID is made here, so handing it over again after the
// daemon was lost doubles nothing.
class Sending final : public ListenerCommand {
public:
    explicit Sending(Outgoing outgoing)
        : ListenerCommand(kCHBListenerCapSendMessages | kCHBListenerCapDatabaseUpdateObserver |
                          (outgoing.files.empty() ? 0 : kCHBListenerCapFileTransfers) |
                          (addressesIn(outgoing.to).size() == 1 ? kCHBListenerCapOnDemandChatRegistry
                                                                : kCHBListenerCapSkipLastMessageLoad)),
          outgoing_(std::move(outgoing)) {
        while (transfers_.size() < outgoing_.files.size()) transfers_.push_back(Device::current().random.uuid().text());
        limit_.arm(std::max(outgoing_.wait, sentWaitDefault));  // however short the wait, the daemon may have to start
    }

private:
    enum class Stage { connecting, handedOver, stored, sent };

    void registered(const Dictionary& information) override {
        if (const Result<void> found = findAccountAndChat(information); !found && stage_ == Stage::connecting)
            return refuse(found.error().text);
        stage_ = std::max(stage_, Stage::handedOver);
        const IMDChat& chat = *chat_;
        if (chat.isGroup() && chat.guid.empty()) {
            Array members;
            for (const std::string& address : chat.participants) members.push_back(Dictionary{{"ID", address}});
            ask("joinChatID:handleInfo:identifier:style:groupID:lastAddressedHandle:lastAddressedSIMID:joinProperties:"
                "account:",
                {{}, members, chat.chatIdentifier, chat.style, {}, {}, {}, {}, account_.accountID});
        }
        for (std::size_t index = 0; index < transfers_.size(); ++index)
            ask("fileTransfer:createdWithProperties:",
                {transfers_[index], Dictionary{{"path", outgoing_.files[index].native()}}});
        const IMItem message{.guid = guid_,
                             .text = outgoing_.text,
                             .flags = messageFlag::finished | messageFlag::fromMe,
                             .quilletOnlyMarker = outgoing_.expires ? IMItem::expiringMarker : 0,
                             .fileTransferGUIDs = transfers_};
        ask("sendMessage:toChatID:identifier:style:account:",
            {archive(message), {}, chat.chatIdentifier, chat.style, account_.accountID}, [this] {
                if (stage_ < Stage::stored) refuse("the message could not be stored; " + cli::logAdvice());
            });
    }

    Result<void> findAccountAndChat(const Dictionary& information) {
        const std::vector<ListedAccount> accounts = accountsOfSetup(information);
        const auto account = std::ranges::find_if(accounts, [&](const ListedAccount& each) {
            return each.service == outgoing_.service && !each.addresses.empty();
        });
        if (account == accounts.end())
            return cli::refusal(isSMS() ? "this device has no phone number; see " + cli::toType("messages status") + "."
                                        : "nobody is signed in on this device. " + cli::signInAdvice());
        account_ = *account;
        if (!chat_) chat_ = TRY(findChat(information));
        if (chat_->isGroup() && isSMS()) return cli::refusal("an SMS goes to one number.");
        return {};
    }

    Result<IMDChat> findChat(const Dictionary& information) {
        std::vector<std::string> addresses = recipientsIn(outgoing_.to, information);
        if (addresses.empty()) {
            const IMDChat named = TRY(theChatCalled(outgoing_.to, information)).front();
            if (named.hasLeft()) return cli::refusal("you have left " + outgoing_.to + ".");
            return named;
        }
        if (addresses.size() == 1) return IMDChat{.chatIdentifier = addresses.front(), .participants = addresses};
        for (const IMDChat& group : chatsCalled(outgoing_.to, information))
            if (!group.hasLeft()) return group;
        return IMDChat{.chatIdentifier = "chat" + lowerAscii(Device::current().random.uuid().text()),
                       .style = groupChatStyle,
                       .participants = addresses};
    }

    void heard(const std::string& name, const Array& arguments) override {
        if (name == "account:loginStatusChanged:message:reason:properties:" && arguments.at(0) == account_.accountID)
            account_.loginStatus = arguments.at(1).to<std::uint32_t>().value_or(0);
        if (name.starts_with("fileTransfer:")) heardOfTransfer(name, arguments);
        if (const auto news = ChatNews::from(name, arguments))
            for (const IMItem& item : news->items)
                if (item.guid == guid_ && !Program::current().ended())
                    progressed(item, textsIn(news->chat.properties.at(chatPropertyLeftOut)));
    }

    // While a file moves, the wait begins anew.
    void heardOfTransfer(const std::string& name, const Array& arguments) {
        const auto found = std::ranges::find(transfers_, arguments.at(0).to<std::string>().value_or(""));
        if (found == transfers_.end() || stage_ == Stage::sent) return;
        const std::string file = outgoing_.files[found - transfers_.begin()].filename();
        if (const Dictionary* fields = arguments.at(1).as<Dictionary>()) {
            const auto transfer = recordFields::decode<IMFileTransfer>(*fields);
            if (transfer.state == IMFileTransfer::State::failed) fileFailure_ = attachmentText(transfer);
            if (transfer.state == IMFileTransfer::State::transferring) return;  // only a further attempt
        } else if (name.ends_with("averageTransferRate:") && Terminal::current()->showsStatus()) {
            Terminal::current()->printStatus(formatText("Sending %s: %s", file,
                                                        percentText(arguments.at(1).to<std::int64_t>().value_or(0),
                                                                    arguments.at(2).to<std::int64_t>().value_or(0))));
        }
        limit_.arm(stage_ < Stage::stored ? std::max(outgoing_.wait, sentWaitDefault) : outgoing_.wait);
    }

    void progressed(const IMItem& message, const std::vector<std::string>& leftOut) {
        hasFallenBack_ = !isSMS() && message.service == smsServiceName;
        if (!message.isSent() && message.error != SendError::none) return refuse(whyFailed(message.error));
        if (stage_ < Stage::stored) {
            stage_ = Stage::stored;
            limit_.arm(outgoing_.wait);
        }
        if (message.isSent() && hasFallenBack_) return end("Sent as SMS.", EXIT_SUCCESS);
        if (message.isSent() && std::exchange(stage_, Stage::sent) != Stage::sent) {
            print("Sent.");
            for (const std::string& member : leftOut) print("Not to " + member + ", who has no Quillet account.");
            if (isSMS()) return end();  // the telephone network has no receipts
            limit_.arm(deliveredWait);
        }
        if (stage_ == Stage::sent && message.timeDelivered) end("Delivered.", EXIT_SUCCESS);
    }

    std::string whyFailed(SendError error) const {
        if (!fileFailure_.empty()) return fileFailure_ + ".";
        if (error == SendError::other) return "it has failed; " + cli::logAdvice();
        if (error != SendError::noSuchRecipient) return sendErrorText(error) + ".";
        const std::string who = join(chat_->participants, ", ");
        if (chat_->participants.size() > 1) return "none of " + who + " has a Quillet account.";
        if (hasFallenBack_) return who + " has no Quillet account, and is no number of the telephone network.";
        return who + (isSMS() ? " is no number of the telephone network." : " has no Quillet account.");
    }

    void timeIsUp() const {
        switch (stage_) {
            case Stage::connecting: return refuse("the messaging daemon does not answer.");
            case Stage::handedOver:
                return end("The messaging daemon has not answered. See with " + cli::toType("messages read") +
                               " whether it has the message.",
                           cli::failureStatus);
            case Stage::stored:
                return end(
                    "Not sent yet: " + whyWaiting() + " or fail after " + watchdogText() + "; don't send it again.",
                    cli::failureStatus);
            case Stage::sent: return end();
        }
    }

    // What the daemon has been given goes on without this tool.
    void interrupted() const {
        if (stage_ == Stage::sent) return end();
        if (stage_ == Stage::connecting) return end(interruptedStatus);
        end("Not sent yet, but it will go by itself. " + cli::toType("messages delete " + guid_) +
                " takes it back, unless it has gone by then.",
            interruptedStatus);
    }

    std::string whyWaiting() const {
        switch (static_cast<LoginStatus>(account_.loginStatus)) {
            case LoginStatus::waitingForNetwork: return "this device has no network. It will go by itself";
            case LoginStatus::loggedOut: return "the account is logged out. It will go at the next log-in";
            default: return "the network has not answered. It will go by itself";
        }
    }

    static std::string watchdogText() {
        const std::int64_t seconds = messageWatchdogDuration();
        return seconds >= 120 ? formatText("%lld minutes", seconds / 60) : formatText("%lld s", seconds);
    }

    bool isSMS() const { return outgoing_.service == smsServiceName; }
    static void refuse(const std::string& why) { end("Not sent: " + why, cli::failureStatus); }

    const Outgoing outgoing_;
    const std::string guid_ = Device::current().random.uuid().text();
    std::vector<std::string> transfers_;  // a GUID for each file
    std::string fileFailure_;
    bool hasFallenBack_ = false;
    ListedAccount account_;
    std::optional<IMDChat> chat_;  // without a GUID if it may be new
    Stage stage_ = Stage::connecting;
    Timer limit_{Program::current().mainQueue, [this] { timeIsUp(); }};
    const Subscription interrupt_ =
        Program::current().shared<Signals>()->handle(SIGINT, Program::current().mainQueue, [this] { interrupted(); });
    const Subscription deviceStop_ = sayWhenDeviceStops();
};

// Without its last line end, and cut once it is surely too long.
std::string textOfStandardInput() {
    std::string text(messageTextSizeMax + 2, '\0');
    std::cin.read(text.data(), std::ssize(text));
    text.resize(std::cin.gcount());
    if (text.ends_with('\n')) text.pop_back();
    return text;
}

// All that follows "--attach" is a file, whatever it begins with.
Result<std::vector<Path>> takeAttachments(Arguments& arguments) {
    const auto option = std::find(arguments.begin(), std::ranges::find(arguments, "--"), "--attach");
    if (option == arguments.end() || *option != "--attach") return std::vector<Path>();
    std::vector<Path> files;
    for (const std::string& word : std::span(option, arguments.end())) {
        if (word == "--attach" || word == "--") continue;
        if (word.empty()) return cli::misuse("--attach needs a file");
        std::error_code problem;
        const Path& file = files.emplace_back(std::filesystem::absolute(word, problem));
        if (!is_regular_file(file, problem) || access(file.c_str(), R_OK))
            return cli::refusal("Not sent: " + word + " is no file that can be read.");
        if (file_size(file, problem) > ferrywright::fileSizeMax)
            return cli::refusal(
                formatText("Not sent: %s has more than %lu MiB.", word, ferrywright::fileSizeMax >> 20));
    }
    arguments.erase(option, arguments.end());
    if (files.empty()) return cli::misuse("--attach takes one file or more");
    if (files.size() > attachmentsPerMessageMax)
        return cli::refusal(formatText("Not sent: a message has at most %lu files.", attachmentsPerMessageMax));
    return files;
}

}  // namespace

Result<Task> parseSendMessage(Arguments arguments) {
    const bool sms = takeFlag(arguments, "--sms"), expires = takeFlag(arguments, "--expiring");
    if (sms && expires) return cli::refusal("Not sent: an SMS cannot expire.");
    const Duration wait = TRY(takeWaitOption(arguments)).value_or(sentWaitDefault);
    const std::vector<Path> files = TRY(takeAttachments(arguments));
    if (arguments.size() == 1 && !files.empty()) arguments.emplace_back();
    const auto words = cli::nameAndValue(std::move(arguments));
    if (!words && words.error().text.empty())
        return cli::misuse("send takes whom to write to, and one text; put quotes around it");
    const auto [to, typed] = TRY(words);
    if (std::ranges::count(split(to, ','), "") > 0) return cli::misuse("a name is missing in \"" + to + "\"");

    const std::string text = typed == "-" ? textOfStandardInput() : typed;
    if (text.empty() && files.empty()) return cli::refusal("Not sent: there is no text.");
    if (text.size() > messageTextSizeMax)
        return cli::refusal(formatText("Not sent: a text has at most %lu KiB.", messageTextSizeMax >> 10));
    if (!isUtf8(text)) return cli::refusal("Not sent: the text is not in UTF-8.");
    if (split(to, ',').size() >= groupMembersMax)
        return cli::refusal(formatText("Not sent: a group has at most %lu members, you among them.", groupMembersMax));
    return ListenerCommand::starting<Sending>(
        Outgoing{to, text, sms ? smsServiceName : quilletServiceName, wait, files, expires});
}
