/*
 * The shared base of the command line tools: it finds the command in the arguments, answers
 * requests for help, checks operands and option values, and prints results and errors.
 * Tool::takeCommandOrHelp() leads the way: it takes the device, then help, then the command, then
 * checks that options have values, and it yields either a row of the usage table or an exit
 * status. Errors carry a domain that later decides how report() words them and which status it
 * returns. The device option is kept for the whole program, so that advice repeats it.
 */
#include "tools/cli/Commands.h"

#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cmath>
#include <cstdio>
#include <ctime>
#include <span>

#include "platform/launch/process/DeviceFolder.h"
#include "platform/values/Files.h"
#include "platform/values/Spelling.h"
#include "platform/values/Text.h"

namespace cli {
namespace {

constexpr std::string_view misuseDomain = "Usage", refusalDomain = "Refusal";

// Ends with a blank when set, since toType() inserts it right before the next word.
std::string deviceOption;  // empty: a command without it reaches the same device

bool isHelpOption(std::string_view word) { return word == "--help" || word == "-h"; }

bool asksForHelp(std::string_view firstWord) { return firstWord == "help" || isHelpOption(firstWord); }

bool beginsWith(const Arguments& words, const Arguments& beginning) {
    // The first range is used up only if all its words match, so a beginning longer than `words`
    // fails and an empty one fits everything.
    return std::ranges::mismatch(beginning, words).in1 == beginning.end();
}

bool isBlank(std::string_view word) { return trimmed(word).empty(); }

// What an option takes by its command's usage, such as "NAME" in "[--to NAME]". Nothing for a flag.
std::string_view valueInUsage(std::string_view usage, std::string_view option) {
    // The blank keeps "--to" from being found in "--tool", and a flag written as "[--all]" from
    // being taken for an option with a value.
    const std::size_t place = usage.find(std::string(option) + " ");
    if (place == usage.npos) return {};
    const std::string_view rest = usage.substr(place + option.size() + 1);
    // The word may keep its bracket, as in "NAME]". The caller only asks whether it is empty or
    // contains "".
    return !rest.empty() && std::isalpha(rest.front()) ? rest.substr(0, rest.find(' ')) : std::string_view();
}

// An option that has no value, or a blank one where the usage does not offer "".
std::string_view optionWithoutValue(std::string_view usage, std::span<const std::string> arguments) {
    // Words after "--" are operands, whatever they look like.
    const auto options = arguments.first(std::ranges::find(arguments, "--") - arguments.begin());
    for (std::size_t index = 0; index < options.size(); ++index) {
        const std::string_view word = options[index], option = word.substr(0, word.find('='));
        const std::string_view wanted = option.starts_with("--") ? valueInUsage(usage, option) : std::string_view();
        if (wanted.empty()) continue;
        // "--to=Ann" has its value in the same word, "--to Ann" in the next. "--to" as the last
        // word has none, and "--to=" has a blank one.
        const bool isOneWord = option.size() < word.size(), hasValue = isOneWord || index + 1 < options.size();
        if (!hasValue) return option;
        const std::string_view value = isOneWord ? word.substr(option.size() + 1) : options[index + 1];
        if (isBlank(value) && wanted.find("\"\"") == wanted.npos) return option;
    }
    return {};
}

Result<Arguments> words(Arguments arguments) {
    // Runs after the known options were taken, so what still begins with "--" is unknown. Only the
    // first "--" is removed: "-- --odd" gives the operand "--odd".
    const auto end = std::ranges::find(arguments, "--");
    for (auto word = arguments.begin(); word != end; ++word)
        if (word->starts_with("--")) return misuse("cannot make sense of " + *word);
    if (end != arguments.end()) arguments.erase(end);
    return arguments;
}

// Any "--device" stands before the command, in place of QUOLM_DEVICE.
Result<void> takeDevice(Arguments& arguments) {
    if (arguments.empty() || (arguments[0] != "--device" && !arguments[0].starts_with("--device="))) return {};
    const std::optional<std::string> device = takeOption(arguments, "--device");
    if (!device || isBlank(*device)) return misuse("--device takes a device");
    const char* usual = std::getenv(launch::deviceSetting);
    // Compared before setenv(), which may change the text that `usual` points to.
    deviceOption = usual && *device == usual ? "" : "--device " + quotedForShell(*device) + " ";
    setenv(launch::deviceSetting, device->c_str(), true);
    return {};
}

std::size_t screenWidth() {
    winsize size{};
    // Output that goes to no terminal, or to one narrower than 40 columns, is laid out for 100.
    return ioctl(STDOUT_FILENO, TIOCGWINSZ, &size) == 0 && size.ws_col >= 40 ? size.ws_col : 100;
}

// Breaks it between words, with so many blanks before each further line. The first line has `used` letters already.
std::string wrapped(std::string_view text, std::size_t indentation, std::size_t used) {
    const std::size_t width = screenWidth();
    std::string lines;
    for (const std::string& word : split(text, ' ')) {
        // Counted in code points, as bytes would make lines with other than ASCII letters too
        // short.
        const std::size_t length = toCodePoints(word).size();
        // At a width of 100 with 95 used, a word of 4 letters still fits and one of 5 goes to the
        // next line. A word longer than a line is not split.
        if (!lines.empty() && used + 1 + length > width) {
            lines += "\n" + std::string(indentation, ' ');
            used = indentation;
        } else if (!lines.empty()) {
            lines += ' ';
            ++used;
        }
        lines += word;
        used += length;
    }
    return lines;
}

void printExactly(std::string_view text) {
    // Written by its length, because a string_view need not end in a zero and may contain some.
    std::fwrite(text.data(), 1, text.size(), stdout);
    std::fputc('\n', stdout);
}

std::string wrappedLines(std::string_view text) {
    Arguments lines = split(text, '\n');
    for (std::string& line : lines) line = wrapped(line, 0, 0);
    return join(lines, "\n");
}

}  // namespace

// With an empty text, report() prints just the usage line, provided that it knows the command.
Error misuse(std::string text) { return {std::string(misuseDomain), usageStatus, std::move(text)}; }

Error refusal(std::string text) { return {std::string(refusalDomain), failureStatus, std::move(text)}; }

std::string toType(std::string_view command) {
    // The option goes between the tool and its command: "beam send -" becomes "beam --device tv
    // send -". The command must therefore have a blank after the tool's name.
    const std::size_t toolEnd = command.find(' ') + 1;
    return "`" + std::string(command).insert(toolEnd, deviceOption) + "`";
}

std::string signInAdvice() { return toType("device set account ADDRESS") + " signs it in."; }

std::string logAdvice() { return toType("device log") + " says why."; }

Result<Arguments> operands(Arguments arguments) {
    arguments = TRY(words(std::move(arguments)));
    if (std::ranges::any_of(arguments, isBlank)) return misuse("an empty name stands for nothing");
    return arguments;
}

Result<Arguments> operands(Arguments arguments, std::size_t least, std::size_t most) {
    arguments = TRY(operands(std::move(arguments)));
    if (arguments.size() < least || arguments.size() > most) return misuse();
    return arguments;
}

Result<Arguments> operands(Arguments arguments, std::size_t count) {
    return operands(std::move(arguments), count, count);
}

Result<void> checkValues(std::string_view usage, const Arguments& arguments) {
    const std::string_view option = optionWithoutValue(usage, arguments);
    if (!option.empty()) return misuse(std::string(option) + " needs a value");
    return {};
}

// The name must not be blank, but the value may be, so that a setting can be emptied.
Result<std::pair<std::string, std::string>> nameAndValue(Arguments arguments) {
    arguments = TRY(words(std::move(arguments)));
    if (arguments.size() != 2) return misuse();
    // The words have been through words() once, which removed the "--". It is put back so that a
    // name such as "--odd" is not refused the second time.
    const Arguments name = TRY(operands({"--", arguments[0]}, 1));
    return std::pair(name[0], arguments[1]);
}

// A longer text is returned whole, so a caller that needs a gap must put a blank into the text.
std::string column(std::string text, std::size_t width) {
    const std::size_t length = toCodePoints(text).size();
    return length < width ? text.append(width - length, ' ') : text;
}

std::string localTime(Date date, const char* format) {
    // Rounds down before 1970 too: -0.5 becomes -1, where the cast alone would give 0.
    const auto seconds = static_cast<std::time_t>(std::floor(date.since1970));
    std::tm local{};
    localtime_r(&seconds, &local);
    char text[80];
    // strftime() returns 0 when the text does not fit, which makes this an empty string.
    return {text, std::strftime(text, sizeof text, format, &local)};
}

void printLine(std::string_view text) {
    // Split first, so that the tabs between cells survive while control characters inside a cell
    // are removed.
    std::vector<std::string> cells = split(text, '\t');
    for (std::string& cell : cells) cell = withoutControlCharacters(cell);
    printExactly(join(cells, "\t"));
}

void printLines(std::string_view text) {
    for (const std::string& line : split(text, '\n')) printLine(line);
}

// A terminal gets the text without control characters, while a file or another program gets it
// unchanged.
void printValue(std::string_view text) { isatty(STDOUT_FILENO) ? printLines(text) : printExactly(text); }

void printError(std::string_view line) { (void)writeAll(STDERR_FILENO, asBytes(errorLine(line))); }

std::string errorLine(std::string_view text) {
    constexpr std::size_t lettersMax = 2000, lettersLeft = 500;
    std::u32string letters = toCodePoints(text);
    // Keeps 500 letters at each end: of 3000, the middle 2000 give way to 5, which leaves 1005.
    // Working on code points cuts no letter in two.
    if (letters.size() > lettersMax) letters.replace(lettersLeft, letters.size() - 2 * lettersLeft, U" ... ");
    // The line break is added last, since it is a control character itself.
    return withoutControlCharacters(toUtf8(letters)) + "\n";
}

void printList(const std::vector<std::string>& lines, std::string_view textForNone) {
    for (const std::string& line : lines) printLine(line);
    if (lines.empty()) printLine(textForNone);
}

std::string failureText(std::string_view tool, const Error& error) {
    const std::string text = error.text.empty() ? error.description() : error.text;
    // A refusal is a whole sentence to the user and stands without the tool's name.
    return error.domain == refusalDomain ? text : std::string(tool) + ": " + text;
}

std::string Tool::callOf(const Usage& usage) const {
    return std::string(trimmed(name_ + " " + std::string(usage.name) + " " + std::string(usage.arguments)));
}

// A line for each command, under headings.
std::string Tool::overview() const {
    constexpr std::size_t summaryColumn = 28;
    std::string lines;
    for (const Usage& usage : usages_) {
        // A call longer than the column is not cut; its summary starts right after it and has less
        // room on the first line.
        const std::string call = column("  " + name_ + " " + std::string(usage.name) + " ", summaryColumn);
        // A row without a name is a heading, with its text in the summary.
        lines += usage.name.empty() ? "\n\n" + std::string(usage.summary) + ":"
                                    : "\n" + call + wrapped(usage.summary, summaryColumn, call.size());
    }
    return lines + "\n\n\"" + name_ + " help COMMAND\" tells what a command takes.";
}

std::optional<std::string> Tool::help(const Arguments& arguments) const {
    if (arguments.empty()) return {};
    const bool comesFirst = asksForHelp(arguments[0]);
    if (!comesFirst && !isHelpOption(arguments.back())) return {};
    // The flag counts as 0 or 1 here and drops the help word from the end where it stands: "help
    // send" and "send --help" both leave "send".
    const Arguments topic(arguments.begin() + comesFirst, arguments.end() - !comesFirst);

    // A table that begins with a heading gets the short overview; others list each command with
    // its arguments.
    if (topic.empty() && !usages_.empty() && usages_[0].name.empty()) return wrappedLines(introduction_) + overview();
    std::string rows;
    for (const Usage& usage : usages_) {
        if (usage.name.empty()) continue;
        const Arguments words = split(usage.name, ' ');
        // A topic may be the beginning of several commands, which are then all listed. It may go
        // on beyond a command's name only after a leading "help"; with the help word last, such
        // arguments are no request for help.
        if (beginsWith(words, topic) || (comesFirst && beginsWith(topic, words)))
            rows += "  " + wrapped(callOf(usage), 6, 2) + "\n      " + wrapped(usage.summary, 6, 6) + "\n";
    }
    if (rows.empty()) return {};
    // Drops the last line break, which printLines() would show as an empty line.
    rows.pop_back();
    return topic.empty() ? wrappedLines(introduction_) + "\n\n" + rows : rows;
}

Result<std::size_t> Tool::takeCommand(Arguments& arguments) const {
    std::size_t found = 0, wordCount = 0;
    for (std::size_t row = 0; row < usages_.size(); ++row) {
        const Arguments words = split(usages_[row].name, ' ');
        // The command with the most matching words wins, so "account show" goes before "account"
        // in whatever order they are listed. Headings are passed over.
        if (words[0].empty() || words.size() <= wordCount || !beginsWith(arguments, words)) continue;
        found = row;
        wordCount = words.size();
    }
    if (wordCount == 0) return unknownCommand(arguments);
    arguments.erase(arguments.begin(), arguments.begin() + wordCount);
    return found;
}

std::optional<std::size_t> Tool::takeCommandOrHelp(Arguments& arguments, int& status) const {
    // The device has to go first, since it stands before the command and would hide it from the
    // steps below.
    if (const auto taken = takeDevice(arguments); !taken) {
        status = report(taken);
        return {};
    }
    if (const auto text = help(arguments)) {
        printLines(*text);
        status = report({});
        return {};
    }
    // Without the help word, the error names the topic: "help frob" says that there is no command
    // "frob".
    if (!arguments.empty() && asksForHelp(arguments[0])) arguments.erase(arguments.begin());  // on what does not exist
    const Result<std::size_t> row = takeCommand(arguments);
    const Result<void> hasValues = row ? checkValues(usages_[*row].arguments, arguments) : row.error();
    if (hasValues) return *row;
    // The row is passed only when the command was found, as report() prints that command's usage.
    status = row ? report(hasValues, *row) : report(hasValues);
    return {};
}

Error Tool::unknownCommand(const Arguments& arguments) const {
    const std::string advice = " \"" + name_ + " help\" lists the commands.";
    if (arguments.empty()) return misuse("a command is missing." + advice);

    Arguments firstWords{"help"}, secondWords;
    for (const Usage& usage : usages_) {
        const Arguments words = split(usage.name, ' ');
        if (words[0].empty()) continue;
        firstWords.push_back(words[0]);
        // A command of one word would have been found by takeCommand(), so one that shares its
        // first word with the arguments has a second.
        if (words[0] == arguments[0]) secondWords.push_back(words[1]);
    }
    if (arguments[0].starts_with('-')) return misuse("cannot make sense of " + arguments[0] + "." + advice);
    if (!secondWords.empty()) return misuse(arguments[0] + " goes on with one of: " + join(secondWords, ", ") + ".");
    const auto meant = didYouMean(arguments[0], firstWords);
    return misuse("there is no command " + arguments[0] + "." + (meant ? " Did you mean " + *meant + "?" : advice));
}

int Tool::report(const Result<void>& result, std::optional<std::size_t> row) const {
    // Cleared so that a value found below comes from this flush and not from an earlier call.
    errno = 0;
    const bool outputLost = std::fflush(stdout) != 0 || std::ferror(stdout);
    if (result && !outputLost) return 0;
    // A reader that has seen enough need not be told.
    if (result && errno == EPIPE) return failureStatus;
    // An earlier write may have failed while this flush succeeds. The stream's error flag is then
    // set but errno is 0, so EIO stands in. An error of the command itself goes before one of the
    // output.
    const Error error = result ? errnoError(errno ? errno : EIO, "cannot write the output") : result.error();
    const bool misused = error.domain == misuseDomain;
    if (!misused || !error.text.empty()) printError(failureText(name_, error));
    if (misused && row) printError("usage: " + callOf(usages_[*row]));
    return misused ? usageStatus : failureStatus;
}

}  // namespace cli
