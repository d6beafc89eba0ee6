/*
 * Sends an empty message to a daemon's service and counts even an error as a sign of life, with
 * two exceptions. An interrupted connection leads to another try a second later, and an invalid
 * one ends the program. Meanwhile one timer announces the wait and another ends it with a failure.
 */
#include "tools/cli/SignOfLife.h"

#include "platform/kondu/Connection.h"
#include "platform/queues/Program.h"
#include "tools/cli/News.h"

namespace {
constexpr Duration retryDelay = 1s;
}

SignOfLife::SignOfLife(const NeededDaemon& daemon, Task heard)
    : daemon_(daemon.name),
      connection_(kondu::Connection::toService(std::string(daemon.service), Program::current().mainQueue)),
      heard_(std::move(heard)),
      hint_(Program::current().mainQueue, [this] { printWaiting(daemon_); }),
      retry_(Program::current().mainQueue, [this] { ask(); }),
      limit_(Program::current().mainQueue, [this] { Terminal::current()->fail(daemon_ + " does not answer"); }) {
    hint_.arm(silenceMax);
    limit_.arm(daemonLimit);
    ask();
}

// The service has no use for a message without content. It lets go of it, and that comes back as a failure.
void SignOfLife::ask() {
    connection_->send({}, lifetime_.guard([this](const Result<Dictionary>& answer) { answered(answer.error()); }));
}

void SignOfLife::answered(const Error& error) {
    // The other two timers run on through the retries, so a daemon that keeps breaking off still
    // meets the limit.
    if (kondu::isFailure(error, kondu::Failure::interrupted)) return retry_.arm(retryDelay);
    hint_.cancel();
    limit_.cancel();
    connection_.reset();
    if (kondu::isFailure(error, kondu::Failure::invalid))
        return Terminal::current()->fail(daemon_ + " cannot be reached");
    if (const Task heard = std::exchange(heard_, nullptr)) heard();
}
