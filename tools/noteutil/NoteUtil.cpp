#include "tools/noteutil/NoteUtil.h"

#include "platform/launch/NotifyName.h"
#include "platform/notices/DistributedCenter.h"
#include "platform/queues/Program.h"
#include "platform/values/Text.h"
#include "tools/cli/News.h"
#include "tools/cli/Terminal.h"

namespace {

constexpr Duration deliveryLimit = 10s;

constexpr const char* stateOnlyText = "a notify name carries nothing but its state";

struct NoteCommand {
    bool notify = false, immediate = false;
    std::vector<std::string> names;
    std::optional<std::string> object;
    std::optional<Dictionary> userInfo;
    std::optional<std::uint64_t> state, count;
};

Result<std::optional<std::uint64_t>> takeNumber(Arguments& arguments, std::string_view option) {
    const std::optional<std::string> text = takeOption(arguments, option);
    if (!text) return std::nullopt;
    const auto number = parseNumber<std::uint64_t>(*text);
    if (!number) return cli::misuse(std::string(option) + " takes a number");
    return number;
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
        if (error || (error = DistributedCenter::current()->flush(deliveryLimit)))
            return Terminal::current()->fail(error);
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
            if (const Error error = DistributedCenter::current()->flush(deliveryLimit))
                return Terminal::current()->fail(error);
        }
        Terminal::current()->print("watching");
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
        Terminal::current()->print(line);
        if (left_ && --*left_ == 0) Program::current().exit(EXIT_SUCCESS);
    }

    std::optional<std::uint64_t> left_;
    std::vector<Subscription> subscriptions_;
    const Subscription deviceStop_ = sayWhenDeviceStops();
};

Result<Task> parsePostCommand(Arguments arguments) {
    NoteCommand command{.notify = takeFlag(arguments, "--notify"),
                        .immediate = takeFlag(arguments, "--immediate"),
                        .object = takeOption(arguments, "--object"),
                        .state = TRY(takeNumber(arguments, "--state"))};
    const Arguments words = TRY(cli::operands(std::move(arguments)));
    if (words.empty()) return cli::misuse("a name is missing");
    command.names = {words.front()};
    for (const std::string& word : std::span(words).subspan(1)) {
        const std::size_t equals = word.find('=');
        if (equals == word.npos) return cli::misuse("\"" + word + "\" is not KEY=TEXT");
        if (!command.userInfo) command.userInfo.emplace();
        (*command.userInfo)[word.substr(0, equals)] = word.substr(equals + 1);
    }
    if (command.notify && (command.object || command.userInfo || command.immediate)) return cli::misuse(stateOnlyText);
    if (command.state && !command.notify) return cli::misuse("--state goes with --notify");
    return Task([command] { post(command); });
}

Result<Task> parseWatchCommand(Arguments arguments) {
    NoteCommand command{.notify = takeFlag(arguments, "--notify"),
                        .object = takeOption(arguments, "--object"),
                        .count = TRY(takeNumber(arguments, "--count"))};
    command.names = TRY(cli::operands(std::move(arguments)));
    if (command.notify && command.names.empty()) return cli::misuse("a name is missing");
    if (command.notify && command.object) return cli::misuse(stateOnlyText);
    if (command.count == 0u) return cli::misuse("--count is at least 1");
    return Task([command] { Program::current().shared<Watcher>()->watch(command); });
}

constexpr std::string_view introduction =
    "Posts and watches notifications between the programs of a device.\n"
    "Distributed notifications go through notewaved. With --notify it is about notify names, which carry a number.";

// clang-format off
constexpr cli::TaskCommand commands[] = {
    {"post", "NAME [--object TEXT] [--immediate] [KEY=TEXT]... | --notify NAME [--state NUMBER]", "Posts a notification; --immediate also reaches programs that are suspended.", parsePostCommand},
    {"watch", "[NAME]... [--object TEXT] [--count N] | --notify NAME... [--count N]", "Prints \"watching\" once it listens, then a line for each notification, and ends after N of them. Without a name it prints all.", parseWatchCommand},
};
// clang-format on

}  // namespace

std::variant<Task, int> parseNoteutilCommandLine(Arguments arguments) {
    return cli::parseCommandLine("noteutil", introduction, commands, std::move(arguments));
}
