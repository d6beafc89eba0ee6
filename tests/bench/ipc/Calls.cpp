// bench-calls serve|wait|queue: a small call with a reply, waited for or taken on a queue.
#include "platform/kondu/Listener.h"
#include "platform/kondu/Proxy.h"
#include "platform/launch/ProgramEntry.h"
#include "platform/queues/Program.h"
#include "tests/bench/ipc/Bench.h"

struct Echo {
    virtual ~Echo() = default;
    virtual void echo(int number, kondu::Reply<int, Error> reply) = 0;
};

KONDU_INTERFACE(Echo, "Echo", (echo))

namespace {

constexpr const char* serviceName = "com.velmar.bench.echo";

struct EchoService final : Echo {
    // Answers within the call itself, with the same number and an empty Error, so that nearly all
    // the time measured is transport.
    void echo(int number, kondu::Reply<int, Error> reply) override { reply(number, {}); }
};

void serve(Program& program) {
    const auto listener = kondu::Listener::named(serviceName, program.mainQueue);
    listener->accepted = [](const std::shared_ptr<kondu::Connection>& connection) {
        // The object is exported before resume(), as accepted is set before the listener's own, so
        // that no call comes in before there is something to take it.
        connection->exportObject<Echo>(std::make_shared<EchoService>());
        connection->resume();
    };
    listener->resume();
    program.publish<kondu::Listener>(listener);
}

struct Caller {
    // Has no end of its own: the process exits from count(). The proxy waits for each reply, so
    // one call is under way at a time.
    void callAndWait() {
        const auto service = connection->synchronousRemote<Echo>(60s);
        for (int number = -warmUpCalls;; ++number)
            service->echo(number, [this](int echoed, const Error& error) { count(echoed, error); });
    }

    // Each reply makes the next call, so these follow one another too, but the thread is free in
    // between.
    void callFromReply(int number) {
        remote->echo(number, [this](int echoed, const Error& error) {
            count(echoed, error);
            callFromReply(echoed + 1);
        });
    }

    // Numbers climb from -warmUpCalls. Were timedCalls 1000, reply 0 would restart the stopwatch
    // and reply 1000 read it, with 1000 round trips between.
    void count(int number, const Error& error) {
        CHECK(!error);
        if (number == 0) stopwatch.restart();
        if (number < timedCalls) return;
        stopwatch.printSecondsForEach(timedCalls);
        Program::current().exit(EXIT_SUCCESS);
    }

    std::shared_ptr<kondu::Connection> connection =
        kondu::Connection::toService(serviceName, Program::current().mainQueue);
    // Made from connection, which must therefore stay declared above it.
    std::shared_ptr<Echo> remote = connection->remote<Echo>();
    Stopwatch stopwatch;
};

}  // namespace

int main(int argc, char** argv) {
    runProgram(argc, argv, [](const Arguments& arguments) {
        Program& program = Program::current();
        if (arguments.at(0) == "serve")
            serve(program);
        else if (arguments.at(0) == "wait")
            program.shared<Caller>()->callAndWait();
        else
            program.shared<Caller>()->callFromReply(-warmUpCalls);
    });
}
