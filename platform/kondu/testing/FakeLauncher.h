#pragma once

#include <map>

#include "platform/kondu/LauncherLine.h"
#include "platform/kondu/Listener.h"
#include "platform/log/LogSink.h"
#include "platform/queues/Device.h"
#include "platform/queues/Program.h"

// The least that connections need of a launcher, for this folder's tests: programs in one process, joined by memory
// streams in virtual time and by socket pairs on threads.
class FakeLauncher {
public:
    class Line;

    // A running program. Ending it is as `kill -9`.
    struct Process {
        template <class Function>
        auto run(Function function) {
            if constexpr (std::is_void_v<decltype(function())>)
                queue->sync(function);
            else
                return queue->syncValue(function);
        }

        // A listener that lasts as long as the program; it resumes each connection after `setUp`.
        void serve(const std::string& name, std::function<void(kondu::Connection&)> setUp);
        std::shared_ptr<kondu::Connection> connect(const std::string& name) const;
        std::unique_ptr<Stream> connectRaw(const std::string& name) const;
        int transactions() const;
        void announceTermination() const;

        std::shared_ptr<Line> line;
        std::unique_ptr<Program> program;
        std::shared_ptr<Queue> queue;
    };

    explicit FakeLauncher(Engine& engine) : device_(engine, "", 1) {}
    Process start(const std::string& bundle);

    const std::shared_ptr<MemoryLog> log = std::make_shared<MemoryLog>();

private:
    using Address = std::pair<std::string, Endpoint>;

    Device device_;
    std::mutex mutex_;
    std::map<Address, std::pair<std::shared_ptr<Queue>, kondu::LauncherLine::Accept>> listeners_;
    int lastProcess_ = 0;
};
