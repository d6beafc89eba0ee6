#include "platform/pipeline/BoundPair.h"

#include <gtest/gtest.h>

#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/queues/VirtualEngine.h"

namespace {

struct BoundPairs : testing::Test {
    VirtualEngine engine;
    BoundPair pair{engine, 4};
    Device device{engine, {}};
    Program program{device, "test"};
};

TEST_F(BoundPairs, HoldTheWriterBackAndDeliverAllBeforeHisError) {
    int written = 0;
    program.background([&] {
        for (const char* block : {"ab", "", "cd", "a long block"}) written += bool(pair.write(toBytes(block)));
        pair.closeWriter(posixError(posix::inputOutput));
    });
    engine.runUntilIdle();
    EXPECT_EQ(written, 3);
    for (const char* block : {"ab", "cd", "a long block"}) EXPECT_EQ(*pair.read(), toBytes(block));
    EXPECT_EQ(pair.read().error().code, posix::inputOutput);
}

TEST_F(BoundPairs, FailABlockedWriterWhenTheReaderCloses) {
    Error error;
    program.background([&] {
        while (!error) error = pair.write(toBytes("block")).error();
    });
    engine.runUntilIdle();
    pair.closeReader(posixError(posix::noSpace));
    engine.runUntilIdle();
    EXPECT_EQ(error.code, posix::noSpace);
    EXPECT_EQ(pair.read().error().code, posix::cancelled);
}

TEST_F(BoundPairs, CallThoseWhoDoNotBlockOnce) {
    int readable = 0, writable = 0;
    EXPECT_FALSE(pair.tryRead());
    pair.whenReadable(program.mainQueue, [&] { ++readable; });
    *pair.push(toBytes("full"));
    *pair.push(toBytes("more"));
    pair.whenWritable(program.mainQueue, [&] { ++writable; });
    EXPECT_EQ(**pair.tryRead(), toBytes("full"));
    engine.runUntilIdle();
    EXPECT_EQ(std::pair(readable, writable), std::pair(1, 0));
    EXPECT_EQ(**pair.tryRead(), toBytes("more"));
    pair.closeWriter();
    engine.runUntilIdle();
    EXPECT_EQ(std::pair(readable, writable), std::pair(1, 1));
    EXPECT_EQ(**pair.tryRead(), Bytes());
}

TEST_F(BoundPairs, LetAWriterWhoHadToWaitGoOnWhenHalfIsFree) {
    int written = 0;
    program.background([&] {
        while (pair.write(toBytes("x"))) ++written;
    });
    for (const int expected : {4, 4, 6}) {
        engine.runUntilIdle();
        EXPECT_EQ(written, expected);
        ASSERT_TRUE(pair.tryRead());
    }
    pair.closeReader();
    engine.runUntilIdle();
}

TEST_F(BoundPairs, AreFullOfTinyBlocksLongBeforeTheirBytesAddUp) {
    BoundPair roomy(engine, 1 << 20);
    int blocks = 0;
    for (; roomy.hasRoom(); ++blocks) *roomy.push(toBytes("x"));
    EXPECT_LT(blocks, 10'000);
    ASSERT_TRUE(roomy.tryRead());
    EXPECT_TRUE(roomy.hasRoom());
}

}  // namespace
