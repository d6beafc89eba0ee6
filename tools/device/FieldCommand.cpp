#include "tools/device/FieldCommand.h"

#include <csignal>

#include "platform/log/Log.h"
#include "platform/queues/Program.h"
#include "platform/queues/Semaphore.h"
#include "platform/queues/Signals.h"
#include "platform/textinput/TextField.h"
#include "platform/values/Text.h"
#include "tools/cli/Terminal.h"

namespace {

// An app with nothing but a text field. Lives on the main queue.
class FieldApp {
public:
    FieldApp(TextFieldTraits traits, bool printsKeys, const std::function<void(const Error&)>& ended)
        : field_(Program::current().mainQueue, std::move(traits)) {
        field_.changed = [](const std::string& text) { print("text \"%s\"", text); };
        field_.returnPressed = [ended] { ended({}); };
        field_.refused = [ended] { ended(posixError(posix::notPermitted, "the text system has refused the field")); };
        if (printsKeys) printKeys();
        field_.focus();
        print("The field has the focus. Return from a keyboard ends it.");
        if (mayReadStandardInput()) readLines();
    }
    ~FieldApp() { Terminal::current()->withdrawQuestion(); }

private:
    static void print(std::string_view format, const auto&... arguments) {
        Terminal::current()->print(formatText(format, arguments...));
    }

    void printKeys() {
        const auto milliseconds = [start = Program::current().engine.now().time_since_epoch()](Duration timestamp) {
            return toSeconds(timestamp - start) * 1000;
        };
        field_.keyReceived = [=](const textinput::KeyEvent& key) {
            print("key %d %s at %.1f ms", key.usage, key.down ? "down" : "up", milliseconds(key.timestamp));
        };
        field_.unicodeReceived = [=](const textinput::UnicodeEvent& event) {
            print("unicode \"%s\" at %.1f ms", event.text, milliseconds(event.timestamp));
        };
    }

    // The field stays when the input ends.
    void readLines() {
        Terminal::current()->ask("", [this](const std::optional<std::string>& line) {
            if (!line) return;
            field_.setText(*line);
            readLines();
        });
    }

    textinput::TextField field_;
};

}  // namespace

Result<void> fieldCommand(const Path&, Arguments arguments) {
    const auto returnKey = parseNumber<std::int64_t>(takeOption(arguments, "--return-key").value_or("0"));
    const TextFieldTraits traits{.prompt = takeOption(arguments, "--prompt"),
                                 .title = takeOption(arguments, "--title"),
                                 .keyboardType = takeFlag(arguments, "--number") ? TextFieldTraits::keyboardNumberPad
                                                                                 : TextFieldTraits::keyboardDefault,
                                 .returnKeyType = returnKey.value_or(0),
                                 .secureTextEntry = takeFlag(arguments, "--secure")};
    const bool printsKeys = takeFlag(arguments, "--keys");
    TRY(cli::operands(arguments, 0));
    if (!returnKey) return cli::misuse("the Return key's type is a number, such as 6 for Search");
    if (!TextFieldState{.documentTraits = traits}.isValid())
        return cli::misuse(formatText("prompt and title are UTF-8 texts of at most %d bytes", fieldLabelSizeMax));

    const auto queue = Program::current().mainQueue;
    const Semaphore ended;
    std::optional<Error> end;
    const auto endWith = [&](const Error& error) {
        if (!end) end = error;
        ended.signal();
    };
    std::optional<FieldApp> app;
    Subscription interrupt;
    queue->sync([&] {
        app.emplace(traits, printsKeys, endWith);
        interrupt = Program::current().shared<Signals>()->handle(
            SIGINT, queue, [&] { endWith(posixError(posix::cancelled, "the field was left without Return")); });
    });
    ended.wait();
    queue->sync([&] {
        interrupt.cancel();
        app.reset();
    });
    if (*end) return *end;
    return {};
}
