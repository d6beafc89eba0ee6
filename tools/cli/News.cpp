/*
 * Serves commands that wait or run on: it prints news with the time, says whom a command waits
 * for, and ends the program on a signal or after one look. Signal handlers run on the main queue,
 * and their subscriptions go to the caller, who keeps them.
 */
#include "tools/cli/News.h"

#include <unistd.h>

#include <csignal>

#include "platform/kondu/Call.h"
#include "platform/launch/DeviceStopping.h"
#include "platform/launch/NotifyName.h"
#include "platform/queues/Program.h"
#include "platform/queues/Signals.h"
#include "tools/cli/Commands.h"
#include "tools/cli/Terminal.h"

constexpr Duration lookDuration = 3s;

void printNews(std::string_view news) {
    const std::string time = cli::localTime(Program::current().engine.wallTime(), "%H:%M:%S");
    Terminal::current()->print(time + "  " + std::string(news));
}

void printWaiting(std::string_view whom) {
    if (isatty(STDERR_FILENO)) cli::printError("Waiting for " + std::string(whom) + ".");
}

// The two waits add up to `limit`, so that must not be shorter than silenceMax. An answer within
// the first wait leaves no trace on the terminal.
Result<void> awaitAnswer(const Semaphore& answered, std::string_view whom, Duration limit) {
    if (answered.wait(silenceMax)) return {};
    printWaiting(whom);
    if (answered.wait(limit - silenceMax)) return {};
    return posixError(posix::timedOut, std::string(whom) + " does not answer");
}

Error namingDaemon(const Error& error, std::string_view daemon) {
    if (error.domain != kondu::errorDomain) return error;
    return posixError(posix::notConnected, std::string(daemon) + " cannot be reached");
}

Error deviceStopError() {
    // SIGTERM alone does not tell who sent it. A state other than 0 under this name marks a stop
    // of the whole device.
    const bool stops = NotifyName(deviceStoppingName).state() != 0;
    return stops ? posixError(posix::cancelled, "this device has been stopped") : Error{};
}

Subscription sayWhenDeviceStops() {
    Program& program = Program::current();
    return program.shared<Signals>()->handle(SIGTERM, program.mainQueue, [&program] {
        const Error error = deviceStopError();
        // 128 + 15 gives 143, the status a shell reports for a program that SIGTERM has killed. An
        // empty text prints nothing, since end() skips empty lines.
        Terminal::current()->end(128 + SIGTERM, error ? cli::failureText(program.name, error) : "");
    });
}

// `lines` is called only when the timer fires, so it sees what has arrived by then. `textForNone`
// is captured as a view, and its text has to live until that moment.
OneLook::OneLook(std::function<Lines()> lines, std::string_view textForNone)
    : end_(Program::current().mainQueue, [lines = std::move(lines), textForNone] {
          const Lines found = lines();
          for (const std::string& line : found) Terminal::current()->print(line);
          if (found.empty()) Terminal::current()->print(textForNone);
          Program::current().exit(EXIT_SUCCESS);
      }) {
    end_.arm(lookDuration);
}

Subscription endWellOnInterrupt() {
    Program& program = Program::current();
    const auto interrupt = std::make_shared<Subscription>(
        program.shared<Signals>()->handle(SIGINT, program.mainQueue, [&program] { program.exit(EXIT_SUCCESS); }));
    // The function does nothing; its captures matter. They keep both subscriptions for as long as
    // the returned one holds this closure.
    return Subscription([interrupt, stop = std::make_shared<Subscription>(sayWhenDeviceStops())] {});
}
