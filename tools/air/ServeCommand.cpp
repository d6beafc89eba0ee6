#include "tools/air/ServeCommand.h"

#include <pwd.h>
#include <unistd.h>

#include <climits>

#include "platform/ether/MeetingPlace.h"
#include "platform/log/Log.h"
#include "platform/values/Text.h"
#include "tools/air/Onlooker.h"
#include "tools/cli/Commands.h"
#include "tools/cli/Terminal.h"

namespace {

std::string shellWord(std::string_view text) {
    if (text.find_first_not_of("abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789/._-@") == text.npos)
        return std::string(text);
    std::string quoted = "'";
    for (const char character : text) quoted += character == '\'' ? "'\\''" : std::string(1, character);
    return quoted + "'";
}

std::string loginHere() {
    char host[HOST_NAME_MAX + 1] = {};
    gethostname(host, HOST_NAME_MAX);
    const passwd* user = getpwuid(geteuid());
    return (user ? user->pw_name + std::string("@") : "") + host;
}

}  // namespace

Result<void> serveCommand(Arguments arguments) {
    TRY(cli::operands(arguments, 0));
    if (!ether::MeetingPlace::forwardedSocket().empty())
        return posixError(posix::invalidArgument, "QUOLM_ETHER_SOCKET is set: the neighbourhood is another machine's");
    const auto onlooker = std::make_shared<Onlooker>();
    TRY(onlooker->askDirectory(ether::directory::List{}));
    Program::current().publish<Onlooker>(onlooker);

    const Path socket = absolute(ether::MeetingPlace::usualFolder()) / "socket";
    const std::string text = formatText(
        "The neighbourhood stays up until Ctrl-C. On a second machine, before you start its devices:\n\n"
        "    export QUOLM_ETHER_SOCKET=~/.quolm-ether.socket\n"
        "    ssh -fN -o ServerAliveInterval=15 -o ExitOnForwardFailure=yes -o StreamLocalBindUnlink=yes"
        " -L \"$QUOLM_ETHER_SOCKET\":%s %s\n\n"
        "Whoever can open that socket can play any of your devices.",
        shellWord(socket.native()), shellWord(loginHere()));
    for (const std::string& line : split(text, '\n')) Terminal::current()->print(line);
    return {};
}
