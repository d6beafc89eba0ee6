#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "platform/queues/Time.h"
#include "platform/values/Error.h"

// After this long a command that still waits says so.
inline constexpr Duration silenceMax = 3s;
// After this long without an answer it gives up. A busy machine may need a while to start a daemon.
inline constexpr Duration daemonLimit = 30s;

// The person at the other end of the standard streams. Lives on the main queue. No text gets out with its control
// characters, so a peer's names may be printed as they came. Output that nobody reads any more raises SIGHUP.
class Terminal {
public:
    using Answer = std::function<void(std::optional<std::string> line)>;  // nothing: the input has ended

    virtual ~Terminal() = default;

    static std::shared_ptr<Terminal> current();  // the one that a test has published, else the process's own

    // While a question is open, the line is put before it.
    void print(std::string_view line);
    void printError(std::string_view line);  // on standard error. No question may be open
    // A line that the next output replaces. Only where showsStatus(): a log cannot be rewritten.
    void printStatus(std::string_view line);
    virtual bool showsStatus() const = 0;
    // The last words, on standard error unless the status is 0; then the program exits. In tests it returns: return
    // after it.
    void end(int status, std::string_view lastWords);
    void end(int status, std::initializer_list<std::string_view> lastLines);
    void fail(const Error& error);  // with status 1 and cli::failureText
    void fail(std::string_view text);

    // One question at a time. The answer comes later, without the blanks around it.
    void ask(std::string_view question, Answer answer);
    // Asks "question [y/n] " until it gets one of them. Nothing: the input has ended.
    using YesOrNo = std::function<void(std::optional<bool> yes)>;
    void askYesOrNo(const std::string& question, YesOrNo answer);
    // The same, with one answer more: "question [y/n, or "all" to ...] ". Without a meaning it is taken, but not
    // offered.
    struct FurtherAnswer {
        std::string word, meaning;
        Task chosen;
    };
    void askYesOrNo(const std::string& question, YesOrNo answer, FurtherAnswer further);
    // Its answer never comes. What is typed within the next second was still meant for it, and answers no other
    // question.
    void withdrawQuestion();

protected:
    virtual void write(std::string_view text) = 0;
    virtual void writeError(std::string_view text) = 0;
    // Whether someone types the input, and sees it as he does. Else it is a script: no line of it is ever dropped.
    virtual bool inputIsTyped() const = 0;
    virtual void dropTypedInput() = 0;
    virtual void readLine(Answer done) = 0;  // answers later, on the main queue

private:
    void lineRead(std::optional<std::string> line);
    void clearStatus();

    std::string question_;
    Answer answer_;
    std::optional<std::string> earlyLine_;  // read for a question that was withdrawn
    Instant answersCountFrom_{};
    bool reading_ = false, statusShown_ = false;
};

// A job in the background that touched its terminal would be stopped, so it reads no lines.
bool mayReadStandardInput();
