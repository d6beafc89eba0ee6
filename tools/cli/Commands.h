#pragma once

#include "platform/launch/Options.h"
#include "platform/values/Date.h"

// What all command-line tools share: finding a command in a table, `help`, and how they end.
namespace cli {

inline constexpr int failureStatus = 1, usageStatus = 2;

// A command line that makes no sense. The tool prints the text, if any, and how the command is called.
Error misuse(std::string text = {});

// A failure whose text is a whole sentence for the user, and is printed without the tool's name.
Error refusal(std::string text);

// An advice: "`device log`", or "`device --device Desk log`" where that is needed to reach the same device.
std::string toType(std::string_view command);
std::string signInAdvice();  // a whole sentence
std::string logAdvice();     // "`device log` says why.", behind what has failed
inline constexpr const char* unlockAdvice = "Unlock the device first.";

// What is left once the known options are taken: without its "--", and refused if an option stands before that, if a
// word is blank, as by a shell's variable that is not set, or if it has fewer or more words than that.
Result<Arguments> operands(Arguments arguments, std::size_t least, std::size_t most);
Result<Arguments> operands(Arguments arguments, std::size_t count);
Result<Arguments> operands(Arguments arguments);

// Refuses an option that has no value, or a blank one where the usage does not offer "". All commands are checked so.
Result<void> checkValues(std::string_view usage, const Arguments& arguments);

// A name and its value, which may be empty.
Result<std::pair<std::string, std::string>> nameAndValue(Arguments arguments);

std::string column(std::string text, std::size_t width);  // with blanks up to that many characters

// In this computer's time zone; as strftime() formats it.
std::string localTime(Date date, const char* format = "%Y-%m-%d %H:%M:%S");

// One line. Its control characters, but for tabs, become blanks, so a peer's names may be printed as they came.
void printLine(std::string_view text);
void printLines(std::string_view text);  // a text with several
void printList(const std::vector<std::string>& lines, std::string_view textForNone);
// What a script may want to the byte: only a terminal gets it without control characters.
void printValue(std::string_view text);

// On standard error, as errorLine().
void printError(std::string_view line);
std::string errorLine(std::string_view text);  // without control characters, and cut in the middle if it is very long

// What is told of a failure: "TOOL: text", or a refusal's sentence.
std::string failureText(std::string_view tool, const Error& error);

class Tool {
public:
    // Each row has `name` (one word or several: "prefs set"), `arguments` and `summary`. A row with only a summary is
    // the heading of those that follow, in a tool with many commands. The texts outlive the tool.
    template <class Rows>
    Tool(std::string_view name, std::string_view introduction, const Rows& rows)
        : name_(name), introduction_(introduction) {
        for (const auto& row : rows) usages_.push_back({row.name, row.arguments, row.summary});
    }

    // The answer to "help [COMMAND]", "-h", "--help" and "COMMAND --help"; nothing for any other command line.
    std::optional<std::string> help(const Arguments& arguments) const;

    // Takes the command's words off the front, and answers its row. The longest name wins.
    Result<std::size_t> takeCommand(Arguments& arguments) const;

    // The same, where a command line may begin with "--device DEVICE", for QUOLM_DEVICE, or ask for help. Nothing once
    // that or what is wrong has been printed: the tool then ends with `status`.
    std::optional<std::size_t> takeCommandOrHelp(Arguments& arguments, int& status) const;

    // Prints an error to standard error, and answers the exit status. It has failed too when the output was lost.
    int report(const Result<void>& result, std::optional<std::size_t> row = {}) const;

private:
    struct Usage {
        std::string_view name, arguments, summary;
    };

    std::string callOf(const Usage& usage) const;
    std::string overview() const;
    Error unknownCommand(const Arguments& arguments) const;

    std::string name_, introduction_;
    std::vector<Usage> usages_;
};

}  // namespace cli
