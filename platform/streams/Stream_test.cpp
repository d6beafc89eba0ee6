#include "platform/streams/Stream.h"

#include <gtest/gtest.h>
#include <sys/socket.h>

#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/queues/ThreadEngine.h"
#include "platform/queues/VirtualEngine.h"
#include "platform/streams/MemoryStream.h"
#include "platform/streams/SocketStream.h"

namespace {

MemoryWire::Ends socketEnds(Engine& engine) {
    int ends[2];
    CHECK(socketpair(AF_UNIX, SOCK_STREAM, 0, ends) == 0);
    return {makeSocketStream(engine, Descriptor(ends[0])), makeSocketStream(engine, Descriptor(ends[1]))};
}

// Takes as much as it has appetite for, and notes what it is told.
struct Reader {
    void start(Stream& stream, Program& program) {
        stream.received = [this](std::string_view data) {
            const std::size_t size = std::min(data.size(), appetite);
            appetite -= size;
            taken += data.substr(0, size);
            return size;
        };
        stream.ended = [this] { events += "ended "; };
        stream.gone = [this] { events += "gone "; };
        stream.closed = [this](Error error) { events += "closed " + std::to_string(error.code); };
        stream.start(program.makeQueue("reader"));
    }

    std::size_t appetite = SIZE_MAX;
    std::string taken, events;
};

enum class Kind { memory, socket };

struct Streams : testing::TestWithParam<Kind> {
    VirtualEngine engine;
    Device device{engine, {}, 1};
    Program program{device, "test"};
    Reader near, far;
    MemoryWire::Ends ends = GetParam() == Kind::memory ? MemoryWire::connect(engine) : socketEnds(engine);
};
INSTANTIATE_TEST_SUITE_P(All, Streams, testing::Values(Kind::memory, Kind::socket),
                         [](const auto& info) { return info.param == Kind::memory ? "memory" : "socket"; });

TEST_P(Streams, ASlowReaderHoldsTheWriterBackAndLosesNothing) {
    const Bytes data = device.random.bytes(2 << 20);
    far.appetite = 10;
    ASSERT_TRUE(ends.first->write(data));
    near.start(*ends.first, program);
    far.start(*ends.second, program);
    bool left = false;
    ends.first->barrier([&] { left = true; });
    ends.first->finish();
    engine.runUntilIdle();
    EXPECT_FALSE(left);
    EXPECT_GT(ends.first->unsent(), 1u << 20);

    far.appetite = SIZE_MAX;
    ends.second->resume();
    engine.runUntilIdle();
    EXPECT_TRUE(left);
    EXPECT_TRUE(far.taken == asText(data));
    EXPECT_EQ(far.events, "ended ");

    EXPECT_TRUE(ends.second->write(toBytes("answer after the half-close")));
    ends.second->finish();
    engine.runUntilIdle();
    EXPECT_EQ(near.taken, "answer after the half-close");
    EXPECT_EQ(near.events, "ended closed 0");
    EXPECT_EQ(far.events, "ended closed 0");
}

TEST_P(Streams, AReaderThatNeedsMoreGetsTheRestAgainWithIt) {
    std::vector<std::string> offers;
    ends.second->received = [&](std::string_view data) {
        offers.emplace_back(data);
        ends.second->resume();
        return 1;
    };
    ends.second->start(program.mainQueue);
    for (const char* piece : {"abc", "d"}) {
        ends.first->write(toBytes(piece));
        engine.runUntilIdle();
    }
    EXPECT_EQ(offers, (std::vector<std::string>{"abc", "bcd"}));
}

TEST_P(Streams, APeerThatLeavesOverUnreadInputIsHeardOutFirst) {
    near.appetite = 0;
    near.start(*ends.first, program);
    ends.second->write(toBytes("last words"));
    ends.first->write(Bytes(1 << 20));
    bool left = false;
    ends.first->barrier([&] { left = true; });
    engine.runUntilIdle();
    ends.second.reset();
    engine.runUntilIdle();
    EXPECT_TRUE(left);
    EXPECT_FALSE(ends.first->write(toBytes("x")));
    EXPECT_EQ(near.events, "gone ");

    near.appetite = SIZE_MAX;
    ends.first->resume();
    engine.runUntilIdle();
    EXPECT_EQ(near.taken, "last words");
    EXPECT_TRUE(near.events.ends_with("closed 32") || near.events.ends_with("closed 54")) << near.events;
}

TEST_P(Streams, AProgramThatHasEndedHearsNothingMore) {
    far.start(*ends.second, program);
    engine.runUntilIdle();
    program.exit(0);
    ends.first->write(toBytes("late"));
    engine.runUntilIdle();
    EXPECT_EQ(far.taken, "");
}

TEST_P(Streams, UnsentDataIsBounded) {
    EXPECT_TRUE(ends.first->write(Bytes(Stream::unsentMax)));
    EXPECT_FALSE(ends.first->write(Bytes(1 << 20)));
}

TEST(MemoryWire, HasLatencyAndCanBeLost) {
    VirtualEngine engine;
    Device device(engine, {});
    Program program(device, "test");
    Reader far;
    const auto ends = MemoryWire::connect(engine, {.latency = 1s});
    far.start(*ends.second, program);
    ends.first->write(toBytes("a"));
    engine.advance(999ms);
    EXPECT_EQ(far.taken, "");
    ends.first->write(toBytes("b"));
    engine.advance(1ms);
    ends.wire->silence();
    engine.advance(1h);
    EXPECT_EQ(far.taken + far.events, "a");
    ends.wire->reset();
    engine.runUntilIdle();
    EXPECT_EQ(far.events, "closed 54");
}

TEST(SocketStream, AWaitingThreadGetsItsAnswersAndItsTimeOut) {
    ThreadEngine engine;
    Device device(engine, {});
    MemoryWire::Ends ends;
    Program program(device, "test");
    ends = socketEnds(engine);
    const Semaphore answered(engine);
    ends.first->received = [&](std::string_view data) {
        answered.signal();
        return data.size();
    };
    ends.second->received = [&](std::string_view data) {
        ends.second->write(toBytes(data));
        return data.size();
    };
    ends.first->start(program.makeQueue("first"));
    ends.second->start(program.makeQueue("second"));
    for (int round = 0; round < 200; ++round)
        ASSERT_TRUE(ends.first->readHere([&] { ends.first->write(toBytes("?")); }, answered, 60s));
    EXPECT_FALSE(ends.first->readHere([] {}, answered, 5ms));
}

}  // namespace
