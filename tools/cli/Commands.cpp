#include "tools/cli/Commands.h"

#include <algorithm>
#include <cstdio>
#include <numeric>

#include "platform/values/Text.h"

namespace cli {
namespace {

constexpr std::string_view misuseDomain = "Usage", refusalDomain = "Refusal";

bool isHelpOption(std::string_view word) { return word == "--help" || word == "-h"; }

bool asksForHelp(std::string_view firstWord) { return firstWord == "help" || isHelpOption(firstWord); }

bool beginsWith(const Arguments& words, const Arguments& beginning) {
    return std::ranges::mismatch(beginning, words).in1 == beginning.end();
}

std::size_t editsBetween(std::string_view from, std::string_view to) {
    std::vector<std::size_t> edits(to.size() + 1);
    std::iota(edits.begin(), edits.end(), 0);
    for (const char letter : from) {
        std::size_t diagonal = edits[0]++;
        for (std::size_t place = 1; place < edits.size(); ++place) {
            const std::size_t replaced = diagonal + (letter != to[place - 1]);
            diagonal = std::exchange(edits[place], std::min({replaced, edits[place] + 1, edits[place - 1] + 1}));
        }
    }
    return edits.back();
}

}  // namespace

Error misuse(std::string text) { return {std::string(misuseDomain), usageStatus, std::move(text)}; }

Error refusal(std::string text) { return {std::string(refusalDomain), failureStatus, std::move(text)}; }

Result<Arguments> operands(Arguments arguments) {
    const auto end = std::ranges::find(arguments, "--");
    for (auto word = arguments.begin(); word != end; ++word)
        if (word->starts_with("--")) return misuse("cannot make sense of " + *word);
    if (end != arguments.end()) arguments.erase(end);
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

std::optional<std::string> didYouMean(std::string_view word, const std::vector<std::string>& choices) {
    std::optional<std::string> best;
    std::size_t editsMax = word.size() < 4 ? 1 : 2;
    for (const std::string& choice : choices) {
        const std::size_t edits = editsBetween(lowerAscii(word), lowerAscii(choice));
        if (edits > editsMax || (best && edits == editsMax)) continue;
        best = choice;
        editsMax = edits;
    }
    return best;
}

std::string column(std::string text, std::size_t width) {
    const std::size_t length = toCodePoints(text).size();
    return length < width ? text.append(width - length, ' ') : text;
}

void printLine(std::string_view text) {
    std::fwrite(text.data(), 1, text.size(), stdout);
    std::fputc('\n', stdout);
}

std::string failureText(std::string_view tool, const Error& error) {
    const std::string text = error.text.empty() ? error.description() : error.text;
    return error.domain == refusalDomain ? text : std::string(tool) + ": " + text;
}

std::string Tool::callOf(const Usage& usage) const {
    return std::string(trimmed(name_ + " " + std::string(usage.name) + " " + std::string(usage.arguments)));
}

std::optional<std::string> Tool::help(const Arguments& arguments) const {
    if (arguments.empty()) return {};
    const bool comesFirst = asksForHelp(arguments[0]);
    if (!comesFirst && !isHelpOption(arguments.back())) return {};
    const Arguments topic(arguments.begin() + comesFirst, arguments.end() - !comesFirst);

    std::string rows;
    for (const Usage& usage : usages_) {
        const Arguments words = split(usage.name, ' ');
        if (beginsWith(words, topic) || (comesFirst && beginsWith(topic, words)))
            rows += "  " + callOf(usage) + "\n      " + std::string(usage.summary) + "\n";
    }
    if (rows.empty()) return {};
    rows.pop_back();
    return topic.empty() ? introduction_ + "\n\n" + rows : rows;
}

Result<std::size_t> Tool::takeCommand(Arguments& arguments) const {
    std::size_t found = 0, wordCount = 0;
    for (std::size_t row = 0; row < usages_.size(); ++row) {
        const Arguments words = split(usages_[row].name, ' ');
        if (words.size() <= wordCount || !beginsWith(arguments, words)) continue;
        found = row;
        wordCount = words.size();
    }
    if (wordCount == 0) return unknownCommand(arguments);
    arguments.erase(arguments.begin(), arguments.begin() + wordCount);
    return found;
}

std::optional<std::size_t> Tool::takeCommandOrHelp(Arguments& arguments, int& status) const {
    if (const auto text = help(arguments)) {
        printLine(*text);
        status = report({});
        return {};
    }
    if (!arguments.empty() && asksForHelp(arguments[0])) arguments.erase(arguments.begin());  // on what does not exist
    const Result<std::size_t> row = takeCommand(arguments);
    if (row) return *row;
    status = report(row.error());
    return {};
}

Error Tool::unknownCommand(const Arguments& arguments) const {
    const std::string advice = " \"" + name_ + " help\" lists the commands.";
    if (arguments.empty()) return misuse("a command is missing." + advice);

    Arguments firstWords, secondWords;
    for (const Usage& usage : usages_) {
        const Arguments words = split(usage.name, ' ');
        firstWords.push_back(words[0]);
        if (words[0] == arguments[0]) secondWords.push_back(words[1]);
    }
    if (arguments[0].starts_with('-')) return misuse("cannot make sense of " + arguments[0] + "." + advice);
    if (!secondWords.empty()) return misuse(arguments[0] + " goes on with one of: " + join(secondWords, ", ") + ".");
    const auto meant = didYouMean(arguments[0], firstWords);
    return misuse("there is no command " + arguments[0] + "." + (meant ? " Did you mean " + *meant + "?" : advice));
}

int Tool::report(const Result<void>& result, std::optional<std::size_t> row) const {
    errno = 0;
    const bool outputLost = std::fflush(stdout) != 0 || std::ferror(stdout);
    if (result && !outputLost) return 0;
    // A reader that has seen enough need not be told.
    if (result && errno == EPIPE) return failureStatus;
    const Error error = result ? errnoError(errno ? errno : EIO, "cannot write the output") : result.error();
    const bool misused = error.domain == misuseDomain;
    if (!misused || !error.text.empty()) std::fprintf(stderr, "%s\n", failureText(name_, error).c_str());
    if (misused && row) std::fprintf(stderr, "usage: %s\n", callOf(usages_[*row]).c_str());
    return misused ? usageStatus : failureStatus;
}

}  // namespace cli
