#include "Daemon/flicket/archive/ZipperEvents.h"

#include <gtest/gtest.h>

#include "platform/testing/TestWorld.h"

namespace {

using Lines = std::vector<std::string>;

struct Events : testing::Test {
    // "milliseconds: event" and for progress " files bytes seconds".
    void note(SFOperationEvent event, const Value& property) {
        std::string line = std::to_string((world.engine.now() - start) / 1ms) + ": " + std::to_string(event);
        if (event == kSFOperationEventProgress)
            for (const auto key :
                 {kSFOperationFilesCopiedKey, kSFOperationBytesCopiedKey, kSFOperationTimeRemainingKey})
                line += " " + property.as<Dictionary>()->at(key).description();
        heard.push_back(line);
    }

    Lines heard;
    TestWorld world;
    const std::shared_ptr<ZipperEvents> events =
        std::make_shared<ZipperEvents>(world.addDevice().client().program().mainQueue,
                                       [this](SFOperationEvent event, const Value& value) { note(event, value); });
    const Instant start = world.engine.now();
};

TEST_F(Events, ProgressIsThinnedCappedAndFollowedByAPause) {
    events->started(false, 1000);
    world.advance(1s);
    events->entryProgress(100);
    world.advance(50ms);
    events->entryProgress(150);
    world.advance(50ms);
    events->entryProgress(200);
    world.advance(900ms);
    events->entryProgress(200);
    events->entryFinished(5000);
    world.advance(1s);
    events->finished({});
    world.advance(9s);
    EXPECT_EQ(heard, (Lines{"0: 5", "1000: 7 0 100 9", "1300: 7 0 200 5", "2000: 7 0 1000 0", "3500: 9"}));
}

TEST_F(Events, ManyItemsMakeOneEventAndAShortTransferStaysVisible) {
    events->started(false, 0);
    world.advance(100ms);
    for (int item = 0; item < 10000; ++item) {
        events->entryFinished(1);
        events->topLevelItemFinished();
    }
    events->finished({});
    world.advance(9s);
    EXPECT_EQ(heard, (Lines{"0: 5", "100: 7 10000 10000 0", "950: 9"}));
}

TEST_F(Events, TheTimeThatIsLeftCountsFromTheAcceptance) {
    events->started(false, 1000);
    events->entryProgress(100);
    world.advance(60s);
    events->userAccepted();
    world.advance(1s);
    events->entryProgress(300);
    world.settle();
    EXPECT_EQ(heard, (Lines{"0: 5", "0: 7 0 100 0", "61000: 7 0 300 3"}));
}

TEST_F(Events, AHugeTotalDoesNotOverflowAndNothingFollowsAFailure) {
    events->started(false, INT64_MAX);
    world.advance(1s);
    events->entryProgress(1);
    events->entryProgress(2);
    events->failed(posixError(posix::inputOutput));
    world.advance(9s);
    EXPECT_EQ(heard, (Lines{"0: 5", "1000: 7 0 1 2147483647", "1000: 10"}));
}

}  // namespace
