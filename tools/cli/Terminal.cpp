/*
 * Keeps lines, a passing status and one open question from mixing on a terminal. `answer_` is set
 * while a question is open and `reading_` while a line is being read. They can differ, because
 * withdrawing a question does not stop the read begun for it. lineRead() then decides what becomes
 * of a line that nobody asked for.
 */
#include "tools/cli/Terminal.h"

#include <unistd.h>

#include <csignal>

#include "platform/queues/Program.h"
#include "platform/values/Check.h"
#include "platform/values/Text.h"
#include "tools/cli/Commands.h"
#include "tools/cli/StandardTerminal.h"

namespace {
constexpr Duration timeToNotice = 1s;
}

std::shared_ptr<Terminal> Terminal::current() {
    Program& program = Program::current();
    if (const auto published = program.find<Terminal>()) return published;
    return program.shared<StandardTerminal>();
}

void Terminal::print(std::string_view line) {
    clearStatus();
    const std::string text = withoutControlCharacters(line) + "\n";
    // An open question is repeated below the news. With "Sure? " open, printing "Hi" writes a line
    // break, "Hi", another line break and "Sure? " again.
    write(answer_ && !question_.empty() ? "\n" + text + question_ : text);
}

void Terminal::printError(std::string_view line) {
    clearStatus();
    writeError(cli::errorLine(line));
}

void Terminal::printStatus(std::string_view line) {
    // A status shares its line with the cursor, and erasing it later would erase an open question
    // too.
    if (!showsStatus() || answer_) return;
    clearStatus();
    write(withoutControlCharacters(line));
    statusShown_ = true;
}

void Terminal::clearStatus() {
    constexpr std::string_view eraseLine = "\r\033[K";
    if (std::exchange(statusShown_, false)) write(eraseLine);
}

void Terminal::end(int status, std::initializer_list<std::string_view> lastLines) {
    clearStatus();
    // This has to come before the last lines, or print() would repeat the question behind them.
    withdrawQuestion();
    for (const std::string_view line : lastLines) {
        if (line.empty()) continue;
        status == EXIT_SUCCESS ? print(line) : printError(line);
    }
    Program::current().exit(status);
}

void Terminal::end(int status, std::string_view lastWords) { end(status, {lastWords}); }

void Terminal::fail(const Error& error) { end(EXIT_FAILURE, cli::failureText(Program::current().name, error)); }

void Terminal::fail(std::string_view text) { fail(Error{"Tool", EXIT_FAILURE, std::string(text)}); }

void Terminal::ask(std::string_view question, Answer answer) {
    CHECK(!answer_);
    clearStatus();
    question_ = withoutControlCharacters(question);
    answer_ = std::move(answer);
    // What was typed before the question stood there is no answer to it.
    if (inputIsTyped()) dropTypedInput();
    write(question_);

    // A read left over from a withdrawn question is still waiting, and its line will go to the new
    // answer. A second read would compete with it for the input.
    if (std::exchange(reading_, true)) return;
    // The kept line goes through the queue, so the answer is not called before ask() has returned.
    if (auto line = std::exchange(earlyLine_, std::nullopt))
        Program::current().mainQueue->async([this, line = std::move(line)] { lineRead(line); });
    else
        readLine([this](std::optional<std::string> read) { lineRead(std::move(read)); });
}

void Terminal::lineRead(std::optional<std::string> line) {
    reading_ = false;
    // Taken out before it is called, since an answer may ask the next question and ask() insists
    // that none is open.
    const Answer answer = std::exchange(answer_, nullptr);
    if (!answer) {
        // Lines from a script are meant in order, so this one waits for the next question. A typed
        // one belonged to the withdrawn question and is dropped.
        if (!inputIsTyped()) earlyLine_ = std::move(line);
        return;
    }
    // Whoever was still typing as the question changed has not read the new one. After a
    // withdrawal at 10.0 s, a line at 10.6 s makes the question appear again, and one at 11.2 s
    // counts.
    if (line && inputIsTyped() && Program::current().engine.now() < answersCountFrom_) return ask(question_, answer);
    if (line) line = std::string(trimmed(*line));
    // A terminal has already echoed what was typed, so only other input is written behind its
    // question. When the input ends, just the line break is added.
    if (line ? !inputIsTyped() : !question_.empty()) write(withoutControlCharacters(line.value_or("")) + "\n");
    answer(std::move(line));
}

void Terminal::askYesOrNo(const std::string& question, YesOrNo answer) { askYesOrNo(question, std::move(answer), {}); }

void Terminal::askYesOrNo(const std::string& question, YesOrNo answer, FurtherAnswer further) {
    const std::string more = further.meaning.empty() ? "" : ", or \"" + further.word + "\" " + further.meaning;
    ask(question + " [y/n" + more + "] ",
        [this, question, answer = std::move(answer), further = std::move(further)](const auto& line) {
            if (!line) return answer(std::nullopt);
            // The typed word is in lower case from here on, so `further.word` has to be as well,
            // or it never matches. An empty line or an unknown word asks again.
            const std::string word = lowerAscii(*line);
            if (word == "y" || word == "yes") return answer(true);
            if (word == "n" || word == "no") return answer(false);
            if (!word.empty() && word == further.word) return further.chosen();
            askYesOrNo(question, answer, further);
        });
}

void Terminal::withdrawQuestion() {
    if (!std::exchange(answer_, nullptr)) return;
    answersCountFrom_ = Program::current().engine.now() + timeToNotice;
    if (!question_.empty()) write("\n");
}

bool mayReadStandardInput() {
    // With this signal ignored, a read from the background fails instead of stopping the process.
    // The setting stays after the call.
    std::signal(SIGTTIN, SIG_IGN);
    return !isatty(STDIN_FILENO) || tcgetpgrp(STDIN_FILENO) == getpgrp();
}
