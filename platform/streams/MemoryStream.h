#pragma once

#include "platform/queues/Engine.h"
#include "platform/streams/Stream.h"

// Two connected streams inside one process, for tests: a wire with latency that can be lost, in the engine's time.
// A stream that is closed with unread input resets its peer, as a socket does.
class MemoryWire {
public:
    struct Options {
        Duration latency{};
        std::size_t window = 256 << 10;  // bytes that may have left a writer without the reader having taken them
    };
    struct Ends {
        std::unique_ptr<Stream> first, second;
        std::shared_ptr<MemoryWire> wire;  // to disturb it; need not be kept
    };

    static Ends connect(Engine& engine, Options options);
    static Ends connect(Engine& engine) { return connect(engine, {}); }

    virtual ~MemoryWire() = default;
    virtual void reset() = 0;    // both ends close with "connection reset"
    virtual void silence() = 0;  // from now on nothing arrives, and neither end is told
    virtual bool isOpen() = 0;   // at either end
};
