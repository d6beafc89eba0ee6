#pragma once

#include "platform/keystore/Drivex.h"
#include "platform/log/LogSink.h"
#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/queues/VirtualEngine.h"

namespace drivex {

// For tests: a service that notes what it is sent and answers what it is told to.
struct RecordingService final : Service {
    struct Seen {
        std::uint32_t selector;
        std::vector<std::uint64_t> scalars;
        Bytes input;
        bool wantsScalar;
        std::size_t capacity;
    };

    Status open(std::uint32_t) override {
        if (openStatus == status::success) ++opened;
        return openStatus;
    }
    void close() override { ++closed; }

    // Tells the whole size of a reply that does not fit, as a faulty service would.
    Status call(Call& call) override {
        seen.push_back({call.selector,
                        {call.scalars.begin(), call.scalars.end()},
                        {call.input.begin(), call.input.end()},
                        call.scalarOutput != nullptr,
                        call.output.size()});
        if (during) during(call);
        if (result != status::success) return result;
        call.reply(ByteView(reply).first(std::min(reply.size(), call.output.size())));
        call.outputSize = call.output.empty() ? 0 : reply.size();
        return call.replyScalar(scalar);
    }

    std::vector<Seen> seen;
    int opened = 0, closed = 0;

    Status openStatus = status::success, result = status::success;
    Bytes reply;
    std::uint64_t scalar = 0;
    std::function<void(const Call&)> during;  // runs before the answer is made
};

// For tests: one program with a log to read, and a recording service that it can be given.
struct RecordingProgram {
    RecordingProgram() { program.publish<LogSink>(log); }

    void run(const Task& task) { program.mainQueue->sync(task); }
    void addService(std::string_view name) { program.shared<Registry>()->add(resourcePath(name), name, service); }

    VirtualEngine engine;
    Device device{engine, {}, 1};
    Program program{device, "client"};
    const std::shared_ptr<MemoryLog> log = std::make_shared<MemoryLog>();
    const std::shared_ptr<RecordingService> service = std::make_shared<RecordingService>();
};

}  // namespace drivex
