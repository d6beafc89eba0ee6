#include "platform/streams/SocketStream.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>

#include "platform/queues/Lifetime.h"
#include "platform/streams/StreamCore.h"

namespace {

constexpr std::size_t readSize = 128 << 10;

class SocketCore final : public StreamCore {
public:
    explicit SocketCore(Engine& engine) : engine_(engine) {}

    void open(Descriptor socket) {
        readable_ = watch(std::move(socket), Watch::Event::readable, [](SocketCore& self) {
            const Task read = [&self] {
                self.readOnce();
                self.pull();
            };
            if (self.queue_->runHereIfIdle(read)) return;
            Lock lock(self.mutex());
            self.post(read);
        });
    }

private:
    std::unique_ptr<Watch> watch(Descriptor socket, Watch::Event event, void (*handler)(SocketCore&)) {
        return engine_.watch(std::move(socket), event, [call = weakly(this, handler)]() mutable {
            call();
            return false;
        });
    }

    // With the mutex held. One descriptor serves one watch, so the rarer events get a duplicate.
    void armExtra(std::unique_ptr<Watch>& extra, Watch::Event event, void (*handler)(SocketCore&)) {
        if (!extra) {
            Descriptor duplicate(fcntl(readable_->descriptor(), F_DUPFD_CLOEXEC, 0));
            if (!duplicate) return closeWith(errnoError(errno));
            extra = watch(std::move(duplicate), event, handler);
        }
        extra->arm();
    }

    // Holding it keeps the descriptor open.
    std::shared_ptr<Watch> readableWatch() {
        Lock lock(mutex());
        return readable_;
    }

    void pull() override {
        if (const auto readable = readableWatch(); readable && wantsInput()) readable->arm();
    }

    void readOnce() {
        const auto readable = readableWatch();
        if (!readable || !wantsInput()) return;
        char buffer[readSize];
        const ssize_t size = recv(readable->descriptor(), buffer, sizeof buffer, MSG_DONTWAIT);
        const int problem = errno;
        if (size > 0) return offer({buffer, static_cast<std::size_t>(size)});
        if (size == 0) return endInput();
        if (problem == EAGAIN || problem == EINTR) return;
        Lock lock(mutex());
        closeWith(errnoError(problem));
    }

    void watchForHangUp() override {
        Lock lock(mutex());
        if (closed_) return;
        armExtra(hungUp_, Watch::Event::hangUp, [](SocketCore& self) {
            Lock lock(self.mutex());
            self.post([&self] { self.tellGone(); });
        });
    }

    std::size_t sendSome(ByteView data) override {
        const ssize_t size = send(readable_->descriptor(), data.data(), data.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
        if (size < 0 && errno != EAGAIN && errno != EINTR) {
            failOutput(errnoError(errno));
        } else if (size < std::ssize(data)) {
            armExtra(writable_, Watch::Event::writable, [](SocketCore& self) {
                Lock lock(self.mutex());
                self.flush();
            });
        }
        return std::max<ssize_t>(size, 0);
    }

    void sendEnd() override { shutdown(readable_->descriptor(), SHUT_WR); }

    void release() override {
        if (readable_.use_count() > 1) shutdown(readable_->descriptor(), SHUT_RD);  // wakes a thread in readHere
        readable_.reset();
        writable_.reset();
        hungUp_.reset();
    }

    bool readHere(const Task& ask, const Semaphore& answered, Duration limit) override {
        const Instant end = later(engine_.now(), limit);
        const auto readable = readableWatch();
        bool done = false;
        const auto readUntilAnswered = [&] {
            for (Duration rest = limit; !(done = answered.tryTake()) && wantsInput() && rest > 0ns;
                 rest = end - engine_.now()) {
                pollfd polled{readable->descriptor(), POLLIN, 0};
                const timespec timeout{rest / 1s, (rest % 1s).count()};
                if (ppoll(&polled, 1, &timeout, nullptr) > 0) readOnce();
            }
        };
        // Holding the queue and disarming the watch shuts other readers out before the question leaves.
        const auto askAndRead = [&] {
            readable->disarm();
            ask();
            engine_.blocking(std::ref(readUntilAnswered));
            pull();
        };
        if (!readable || !queue_ || !engine_.runsInParallel() || !queue_->runHereIfIdle(std::ref(askAndRead))) ask();
        return done || answered.wait(end - engine_.now());
    }

    Engine& engine_;
    std::shared_ptr<Watch> readable_;
    std::unique_ptr<Watch> writable_, hungUp_;
};

}  // namespace

std::unique_ptr<Stream> makeSocketStream(Engine& engine, Descriptor socket) {
    const auto core = std::make_shared<SocketCore>(engine);
    core->open(std::move(socket));
    return StreamCore::handleFor(core);
}
