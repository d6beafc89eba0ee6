#include "tools/noteutil/NoteUtil.h"

#include <cstdio>

#include "platform/launch/NotifyName.h"
#include "platform/notices/DistributedCenter.h"
#include "platform/queues/Program.h"
#include "platform/values/Text.h"

namespace {

constexpr Duration daemonLimit = 10s;

Error misuse(std::string text) { return posixError(posix::invalidArgument, std::move(text)); }

Error checkOptionsFit(const NoteCommand& command) {
    const bool posts = command.verb == NoteCommand::Verb::post;
    if (command.names.empty() && (posts || command.notify)) return misuse("a name is missing");
    if (command.notify && (command.object || command.userInfo || command.immediate))
        return misuse("a notify name carries nothing but its state");
    if (command.state && !(posts && command.notify)) return misuse("--state goes with post --notify");
    if (command.count && (posts || command.count == 0u)) return misuse("--count goes with watch, and is at least 1");
    if (command.immediate && !posts) return misuse("--immediate goes with post");
    return {};
}

void print(std::string_view line) {
    const bool written = std::puts(withoutControlCharacters(line).c_str()) >= 0 && std::fflush(stdout) == 0;
    if (!written) Program::current().exit(EXIT_FAILURE);
}

void fail(const Error& error) {
    std::fprintf(stderr, "noteutil: %s\n", error.text.c_str());
    Program::current().exit(EXIT_FAILURE);
}

Error awaitDaemon() {
    Error error = DistributedCenter::current()->flush(daemonLimit);
    if (error) error.text = "notewaved does not answer: " + error.text;
    return error;
}

void post(const NoteCommand& command) {
    if (command.notify) {
        const NotifyName name(command.names[0]);
        if (command.state) name.setState(*command.state);
        name.post();
    } else {
        using Delivery = DistributedCenter::Delivery;
        Error error = DistributedCenter::current()->post(command.names[0], command.object, command.userInfo,
                                                         command.immediate ? Delivery::immediate : Delivery::normal);
        if (error || (error = awaitDaemon())) return fail(error);
    }
    Program::current().exit(EXIT_SUCCESS);
}

// Prints notifications as they come. Lives on the main queue, as a shared object of the program.
class Watcher {
public:
    void watch(const NoteCommand& command) {
        left_ = command.count;
        if (command.notify) {
            for (const std::string& name : command.names) watchNotifyName(name);
        } else {
            if (command.names.empty()) watchDistributed(std::nullopt, command.object);
            for (const std::string& name : command.names) watchDistributed(name, command.object);
            if (const Error error = awaitDaemon()) return fail(error);
        }
        print("watching");
    }

private:
    void watchNotifyName(const std::string& text) {
        const NotifyName name(text);
        subscriptions_.push_back(name.observe(Program::current().mainQueue, [this, name, text] {
            heard(text + " state=" + std::to_string(name.state()));
        }));
    }

    void watchDistributed(std::optional<std::string> name, std::optional<std::string> object) {
        const auto show = [this](const DistributedNotification& notification) {
            std::string line = notification.name;
            if (notification.object) line += " object=" + *notification.object;
            if (!notification.userInfo.empty()) line += " " + notification.userInfo.description();
            heard(line);
        };
        subscriptions_.push_back(DistributedCenter::current()->observe({std::move(name), std::move(object)}, show));
    }

    void heard(std::string_view line) {
        print(line);
        if (left_ && --*left_ == 0) Program::current().exit(EXIT_SUCCESS);
    }

    std::optional<std::uint64_t> left_;
    std::vector<Subscription> subscriptions_;
};

}  // namespace

Result<NoteCommand> NoteCommand::parse(const Arguments& arguments) {
    if (arguments.empty() || (arguments[0] != "post" && arguments[0] != "watch")) return misuse("say post or watch");
    NoteCommand command{arguments[0] == "post" ? Verb::post : Verb::watch};

    for (auto next = arguments.begin() + 1; next != arguments.end();) {
        const std::string& word = *next++;
        const bool takesValue = word == "--object" || word == "--state" || word == "--count";
        if (takesValue && next == arguments.end()) return misuse(word + " needs a value");

        if (word == "--object") {
            command.object = *next++;
        } else if (takesValue) {
            std::optional<std::uint64_t>& number = word == "--state" ? command.state : command.count;
            if (!(number = parseNumber<std::uint64_t>(*next++))) return misuse(word + " needs a number");
        } else if (word == "--notify") {
            command.notify = true;
        } else if (word == "--immediate") {
            command.immediate = true;
        } else if (word.starts_with("--")) {
            return misuse("there is no option " + word);
        } else if (command.verb == Verb::watch || command.names.empty()) {
            command.names.push_back(word);
        } else if (const std::size_t equals = word.find('='); equals != word.npos) {
            if (!command.userInfo) command.userInfo.emplace();
            (*command.userInfo)[word.substr(0, equals)] = word.substr(equals + 1);
        } else {
            return misuse("\"" + word + "\" is not KEY=TEXT");
        }
    }
    if (Error error = checkOptionsFit(command)) return error;
    return command;
}

void NoteCommand::run() const {
    if (verb == Verb::post)
        post(*this);
    else
        Program::current().shared<Watcher>()->watch(*this);
}
