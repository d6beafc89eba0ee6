#include "tools/cli/SecretInput.h"

#include <termios.h>
#include <unistd.h>

#include <cstdio>

#include "platform/queues/Program.h"

namespace {

std::optional<SecureBytes> readLine() {
    SecureBytes line;
    int byte = 0;
    while ((byte = std::getchar()) != EOF && byte != '\n') line.push_back(byte);
    if (byte == EOF && line.empty()) return {};
    return line;
}

}  // namespace

std::optional<SecureBytes> readSecretLine(const char* prompt) {
    termios usual{};
    if (tcgetattr(STDIN_FILENO, &usual) != 0) return readLine();
    termios silent = usual;
    silent.c_lflag = (silent.c_lflag & ~ECHO) | ECHONL;
    const Task restore = [usual] { tcsetattr(STDIN_FILENO, TCSANOW, &usual); };
    Program* const program = Program::currentOrNull();
    const Subscription alsoAtCtrlC = program ? program->atExit(restore) : Subscription();
    tcsetattr(STDIN_FILENO, TCSANOW, &silent);
    std::fputs(prompt, stderr);
    auto line = readLine();
    restore();
    return line;
}
