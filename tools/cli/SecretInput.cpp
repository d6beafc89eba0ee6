#include "tools/cli/SecretInput.h"

#include <termios.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <list>

#include "platform/queues/Program.h"
#include "tools/cli/Commands.h"

namespace {

// For the signal handlers, while a secret is typed.
struct Typing {
    termios usual{}, hidden{};
    const char* prompt = "";
} typing;

// The terminal is the shell's then, and a change would stop the tool.
bool isInBackground() {
    const pid_t foreground = tcgetpgrp(STDIN_FILENO);
    return foreground != -1 && foreground != getpgrp();
}

void hideTyping() {
    tcsetattr(STDIN_FILENO, TCSANOW, &typing.hidden);
    (void)!write(STDERR_FILENO, typing.prompt, std::strlen(typing.prompt));
}

void showTyping() {
    if (!isInBackground()) tcsetattr(STDIN_FILENO, TCSANOW, &typing.usual);
}

// Handles a signal for as long as it lives, unless the signal is ignored.
class SignalHandler {
public:
    SignalHandler(int signal, void (*handler)(int), int flags) : signal_(signal) {
        struct sigaction action {};
        action.sa_handler = handler;
        action.sa_flags = flags;
        sigaction(signal_, &action, &before_);
        if (before_.sa_handler == SIG_IGN) sigaction(signal_, &before_, nullptr);
    }
    SignalHandler(const SignalHandler&) = delete;
    ~SignalHandler() { sigaction(signal_, &before_, nullptr); }

private:
    const int signal_;
    struct sigaction before_ {};
};

// While the tool was stopped, the shell has made typing visible again.
void continued(int) {
    const int before = errno;
    if (!isInBackground()) hideTyping();
    errno = before;
}

void ended(int signal) {
    showTyping();
    std::raise(signal);
}

struct Line {
    SecureBytes text;
    bool isWhole = false;  // false: the input has ended in it
};

Line readLine() {
    Line line;
    int byte = 0;
    while ((byte = std::getchar()) != EOF && byte != '\n') line.text.push_back(byte);
    line.isWhole = byte == '\n';
    return line;
}

Result<SecureBytes> textOf(Line line, const char* whenEmpty) {
    if (!line.isWhole && line.text.empty()) return cli::refusal(whenEmpty);
    return std::move(line.text);
}

}  // namespace

Result<SecureBytes> readSecretLine(const char* prompt) {
    if (tcgetattr(STDIN_FILENO, &typing.usual) != 0) return textOf(readLine(), "There is no line on standard input.");
    typing.hidden = typing.usual;
    typing.hidden.c_lflag = (typing.hidden.c_lflag & ~ECHO) | ECHONL;
    typing.prompt = prompt;

    // A program ends by itself at Ctrl-C, and the rest of a tool does not.
    Program* const program = Program::currentOrNull();
    const Subscription atExit = program ? program->atExit(nullptr, showTyping) : Subscription();
    std::list<SignalHandler> handlers;
    handlers.emplace_back(SIGCONT, continued, SA_RESTART);
    if (!program)
        for (const int signal : {SIGINT, SIGTERM, SIGHUP, SIGQUIT}) handlers.emplace_back(signal, ended, SA_RESETHAND);

    hideTyping();
    Line line = readLine();
    showTyping();
    if (!line.isWhole) (void)!write(STDERR_FILENO, "\n", 1);  // the cursor still stands behind the prompt
    return textOf(std::move(line), "Nothing was typed.");
}
