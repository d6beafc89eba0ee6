#include "tools/device/PasscodeCommand.h"

#include <termios.h>

#include <cstdio>

#include "platform/keys/store/SecureBytes.h"
#include "platform/keys/store/SoftServices.h"
#include "platform/queues/Device.h"

namespace {

// Nothing when the input ends before anything was typed.
std::optional<SecureBytes> readLine() {
    SecureBytes line;
    int byte = 0;
    while ((byte = std::getchar()) != EOF && byte != '\n') line.push_back(byte);
    if (byte == EOF && line.empty()) return {};
    return line;
}

std::optional<SecureBytes> readWithoutEcho() {
    termios usual{};
    if (tcgetattr(STDIN_FILENO, &usual) != 0) return readLine();
    termios silent = usual;
    silent.c_lflag = (silent.c_lflag & ~ECHO) | ECHONL;
    tcsetattr(STDIN_FILENO, TCSANOW, &silent);
    std::fputs("Passcode: ", stderr);
    auto line = readLine();
    tcsetattr(STDIN_FILENO, TCSANOW, &usual);
    return line;
}

}  // namespace

Result<void> passcodeCommand(const Path&, Arguments arguments) {
    if (!arguments.empty()) return usageError();
    const auto passcode = readWithoutEcho();
    if (!passcode) return usageError();
    return setDevicePasscode(Device::current(), asText(*passcode));
}
