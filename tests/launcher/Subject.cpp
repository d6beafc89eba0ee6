#include "tests/launcher/Subject.h"

#include <cstdio>
#include <list>

#include "platform/kondu/LauncherLine.h"
#include "platform/launch/NotifyName.h"
#include "platform/log/Log.h"
#include "platform/queues/Program.h"
#include "platform/settings/Defaults.h"

namespace {

using kondu::LauncherLine;

void keep(Subscription subscription) {
    Program::current().shared<std::list<Subscription>>()->push_back(std::move(subscription));
}

void print(const std::string& line) {
    std::puts(line.c_str());
    std::fflush(stdout);
}

void answer(std::unique_ptr<Stream> accepted, const kondu::Peer& peer) {
    const std::shared_ptr<Stream> stream = std::move(accepted);
    const auto transaction = std::make_shared<Subscription>(LauncherLine::current()->beginTransaction());
    stream->received = [stream, transaction, peer](std::string_view bytes) {
        stream->write(toBytes(formatText("%d %s %d", getpid(), peer.bundle.empty() ? "nobody" : peer.bundle,
                                         int{peer.hasEntitlement("test.entitled")})));
        stream->close();
        return bytes.size();
    };
    stream->start(Program::current().mainQueue);
}

void serve(const std::string& name, bool endsWhenIdle) {
    const auto line = LauncherLine::current();
    keep(*line->listen(name, answer));
    keep(line->onTerminationImminent([] { print("termination imminent"); }));
    if (endsWhenIdle) line->endWhenIdle();
}

void call(const std::string& name, int count) {
    if (count == 0) return Program::current().exit(0);
    const std::shared_ptr<Stream> stream = LauncherLine::current()->connect(name);
    const auto heard = std::make_shared<std::string>();
    stream->received = [heard](std::string_view bytes) {
        *heard += bytes;
        return bytes.size();
    };
    stream->ended = [stream] { stream->close(); };
    stream->closed = [heard, name, count](const Error&) {
        print(heard->empty() ? "lost" : *heard);
        call(name, count - 1);
    };
    stream->start(Program::current().mainQueue);
    stream->write(toBytes("?"));
}

void watch(const std::string& name) {
    const Task printState = [observed = NotifyName(name)] { print("state " + std::to_string(observed.state())); };
    keep(NotifyName(name).observe(Program::current().mainQueue, printState));
    printState();
}

void post(const std::string& name, std::uint64_t state) {
    NotifyName(name).setState(state);
    NotifyName(name).post();
    Program::current().exit(0);
}

[[noreturn]] void flood() {
    for (;;) print("flood");
}

[[noreturn]] void countInPreference() {
    const Defaults defaults("test");
    for (std::int64_t count = defaults.integer("count").value_or(0) + 1;; ++count) {
        *defaults.set("count", count);
        print(std::to_string(count));
    }
}

}  // namespace

void startSubject(const Arguments& arguments) {
    const std::string& mode = arguments.at(0);
    if (mode == "serve") return serve(arguments.at(1), arguments.back() == "end-when-idle");
    if (mode == "call") return call(arguments.at(1), std::stoi(arguments.at(2)));
    if (mode == "watch") return watch(arguments.at(1));
    if (mode == "post") return post(arguments.at(1), std::stoull(arguments.at(2)));
    if (mode == "flood") flood();
    CHECK(mode == "write");
    countInPreference();
}
