/*
 * Joins programs without a launcher process. Connecting makes a pair of stream ends, returns one
 * at once and has the other accepted on the listener's queue. The listeners of all programs stand
 * in one map of the launcher, under its mutex: a service under its name, an anonymous listener
 * under its endpoint. start() publishes a line and the log in the new program before anybody can
 * call serve() or connect() on it.
 */
#include "platform/kondu/testing/FakeLauncher.h"

#include <sys/socket.h>

#include "platform/streams/MemoryStream.h"
#include "platform/streams/SocketStream.h"

using namespace kondu;

class FakeLauncher::Line final : public LauncherLine, public std::enable_shared_from_this<Line> {
public:
    Line(FakeLauncher& launcher, Program& program, Peer self)
        : launcher_(launcher), queue_(program.makeQueue("line")), self_(std::move(self)) {}

    std::unique_ptr<Stream> connect(const std::string& service, Task refused) override {
        return connectTo({service, {}}, refused);
    }
    std::unique_ptr<Stream> connect(Endpoint endpoint) override { return connectTo({"", endpoint}, {}); }

    Result<Subscription> listen(const std::string& service, Accept accept) override {
        return listenAt({service, {}}, std::move(accept));
    }
    Anonymous listen(Accept accept) override {
        // The program's number keeps its endpoints apart from those of other programs, and the
        // random number keeps them apart from one another.
        const Endpoint endpoint{self_.number, launcher_.device_.random.number()};
        return {endpoint, *listenAt({"", endpoint}, std::move(accept))};
    }

    Subscription beginTransaction() override {
        ++transactions;
        // Holds the line, so that the count it lowers is still there when the transaction ends.
        return Subscription([self = shared_from_this()] { --self->transactions; });
    }
    Subscription onTerminationImminent(Task handler) override {
        terminationHandlers.push_back(std::move(handler));
        return {};
    }
    void endWhenIdle() override {}
    const Peer& self() const override { return self_; }

    std::atomic<int> transactions = 0;
    std::vector<Task> terminationHandlers;

private:
    MemoryWire::Ends makePair() const {
        Engine& engine = queue_->engine;
        if (!engine.runsInParallel()) return MemoryWire::connect(engine);
        int pair[2];
        CHECK(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, pair) == 0);
        return {makeSocketStream(engine, Descriptor(pair[0])), makeSocketStream(engine, Descriptor(pair[1]))};
    }

    std::unique_ptr<Stream> connectTo(const Address& address, const Task& refused) {
        // Declared before the lock, so that an end that nobody accepts is destroyed after the
        // mutex has been released.
        const auto ends = std::make_shared<MemoryWire::Ends>(makePair());
        auto ours = std::move(ends->first);
        std::lock_guard lock(launcher_.mutex_);
        if (const auto found = launcher_.listeners_.find(address); found != launcher_.listeners_.end()) {
            const auto& [queue, accept] = found->second;
            // The task has its own copy of accept, as the listener may be gone from the map before
            // it runs.
            queue->async([accept = accept, ends, peer = self_] { accept(std::move(ends->second), peer); });
        } else if (refused) {
            queue_->async(refused);
        }
        return ours;
    }

    Result<Subscription> listenAt(const Address& address, Accept accept) {
        std::lock_guard lock(launcher_.mutex_);
        // try_emplace leaves an address that is taken as it was, so the first listener stays.
        if (!launcher_.listeners_.try_emplace(address, queue_, std::move(accept)).second)
            return posixError(posix::addressInUse);
        return Subscription([&launcher = launcher_, address] {
            std::lock_guard lock(launcher.mutex_);
            launcher.listeners_.erase(address);
        });
    }

    FakeLauncher& launcher_;
    const std::shared_ptr<Queue> queue_;
    const Peer self_;
};

FakeLauncher::Process FakeLauncher::start(const std::string& bundle) {
    auto program = std::make_unique<Program>(device_, bundle);
    const int number = ++lastProcess_;
    const auto line = std::make_shared<Line>(
        *this, *program, Peer{.process = number, .number = static_cast<std::uint64_t>(number), .bundle = bundle});
    program->publish<LogSink>(log);
    program->publish<LauncherLine>(line);
    // Copied out first: the braces below are evaluated from left to right, and by their last
    // element program has already been moved from.
    const auto queue = program->mainQueue;
    return {line, std::move(program), queue};
}

void FakeLauncher::Process::serve(const std::string& name, std::function<void(Connection&)> setUp) {
    const auto listener = Listener::named(name, queue);
    listener->accepted = [setUp](const std::shared_ptr<Connection>& connection) {
        setUp(*connection);
        connection->resume();
    };
    listener->resume();
    // The program is the lasting owner, since the local pointer goes when this function returns.
    program->publish<Listener>(listener);
}

std::shared_ptr<Connection> FakeLauncher::Process::connect(const std::string& name) const {
    return Connection::toService(name, queue);
}

std::unique_ptr<Stream> FakeLauncher::Process::connectRaw(const std::string& name) const {
    return line->connect(name, {});
}

int FakeLauncher::Process::transactions() const { return line->transactions; }

void FakeLauncher::Process::announceTermination() const {
    for (const Task& handler : line->terminationHandlers) handler();
}
