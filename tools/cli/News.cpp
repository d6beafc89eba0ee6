#include "tools/cli/News.h"

#include <csignal>
#include <ctime>

#include "platform/log/Log.h"
#include "platform/queues/Program.h"
#include "platform/queues/Signals.h"
#include "tools/cli/Terminal.h"

void printNews(std::string_view news) {
    const auto seconds = static_cast<std::time_t>(Program::current().engine.wallTime().since1970);
    std::tm local{};
    localtime_r(&seconds, &local);
    Terminal::current()->print(formatText("%02d:%02d:%02d  %s", local.tm_hour, local.tm_min, local.tm_sec, news));
}

Subscription endWellOnInterrupt() {
    Program& program = Program::current();
    return program.shared<Signals>()->handle(SIGINT, program.mainQueue, [&program] { program.exit(EXIT_SUCCESS); });
}
