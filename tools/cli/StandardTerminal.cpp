#include "tools/cli/StandardTerminal.h"

#include <termios.h>

#include <csignal>
#include <cstdio>

#include "platform/queues/Signals.h"
#include "platform/values/Files.h"

namespace {

constexpr std::size_t lineSizeMax = 4096;

// Byte by byte, so that what follows the line stays where dropTypedInput() finds it.
std::optional<std::string> waitForLine() {
    std::string line;
    for (char byte; line.size() < lineSizeMax;) {
        const ssize_t count = read(STDIN_FILENO, &byte, 1);
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0 && line.empty()) return std::nullopt;
        if (count <= 0 || byte == '\n') break;
        line += byte;
    }
    return line;
}

}  // namespace

bool StandardTerminal::showsStatus() const { return isatty(STDOUT_FILENO); }

bool StandardTerminal::inputIsTyped() const { return isatty(STDIN_FILENO); }

void StandardTerminal::dropTypedInput() { tcflush(STDIN_FILENO, TCIFLUSH); }

void StandardTerminal::write(std::string_view text) {
    if (outputLost_) return;
    std::fwrite(text.data(), 1, text.size(), stdout);
    if (std::fflush(stdout) == 0) return;
    outputLost_ = true;
    // A reader that has seen enough need not be told.
    if (errno != EPIPE)
        writeError(Program::current().name + ": " + errnoError(errno, "cannot write the output").text + "\n");
    Program::current().shared<Signals>()->raise(SIGHUP);
}

void StandardTerminal::writeError(std::string_view text) { (void)writeAll(STDERR_FILENO, asBytes(text)); }

// The input may be a plain file, which the engine cannot watch.
void StandardTerminal::readLine(Answer done) {
    Program& program = Program::current();
    program.background([&program, done = std::move(done)] {
        std::optional<std::string> line;
        program.engine.blocking([&] { line = waitForLine(); });
        program.mainQueue->async([done, line] { done(line); });
    });
}
