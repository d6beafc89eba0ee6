#pragma once

#include <deque>

#include "platform/launch/MessagePipe.h"
#include "platform/queues/Engine.h"

// A line to the launcher inside one process, on the virtual engine. Its connections are memory streams.
class MemoryPipe final : public launch::MessagePipe {
public:
    struct Pair {
        std::shared_ptr<MemoryPipe> launchers, programs;
    };
    static Pair make(Engine& engine, int process);

    MemoryPipe(Engine& engine, int process) : engine_(engine), process_(process) {}

    // What the kernel does for a process that has died: closes the line and all its connections, whoever holds them.
    void closeAll();

    void send(launch::Message message) override;
    void finish() override {}
    std::optional<launch::Message> take() override;
    NewConnection makeConnection() override;
    std::unique_ptr<Stream> open(launch::Parcel& parcel) override;

private:
    bool atEnd() const override { return other_.expired(); }
    void awaitMore() override {}
    void hangUp() override;
    std::unique_ptr<Stream> track(std::shared_ptr<Stream> stream);

    Engine& engine_;
    const int process_;
    std::weak_ptr<MemoryPipe> other_;
    std::deque<launch::Message> inbox_;
    std::vector<std::weak_ptr<Stream>> streams_;
};
