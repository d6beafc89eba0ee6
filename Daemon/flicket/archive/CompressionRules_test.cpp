/*
 * Drives the rules with made-up ratios and times, without any codec or network, and checks after
 * how many blocks they switch. The expected 11 and 21 are the first blocks at which the file's
 * data and the network's window may be judged.
 */
#include "Daemon/flicket/archive/CompressionRules.h"

#include <gtest/gtest.h>

namespace {

struct Conditions {
    double ratio, compressionSeconds, rawSendSeconds;
};

// Sends blocks as the rules say until they change their mind; answers how many, or 0 if they never do.
int blocksUntilSwitch(CompressionRules& rules, Conditions conditions) {
    const bool compressed = rules.shouldCompress();
    // While compression is off, blocks go out whole and take the full raw time.
    const double ratio = compressed ? conditions.ratio : 1;
    for (int count = 1; count < 2000; ++count) {
        rules.chunkSent({codecBlockSize, static_cast<std::size_t>(codecBlockSize * ratio), compressed,
                         compressed ? conditions.compressionSeconds : 0, conditions.rawSendSeconds * ratio});
        if (rules.shouldCompress() != compressed) return count;
    }
    return 0;
}

// On the fast network a compressed block takes 0.0016 + 0.5 * 0.001 = 0.0021 s, more than twice
// the raw 0.001 s; with 0.0014 it is 0.0019 s and passes. Four threads turn 0.0056 into that same
// 0.0014.
TEST(CompressionRules, TurnOffForDataThatDoesNotShrinkOrANetworkThatIsFaster) {
    const struct {
        const char* name;
        int threads;
        Conditions conditions;
        int blocks;
    } cases[] = {
        {"random data", 1, {0.81, 0.001, 0.1}, 11},
        {"shrinks just enough, slow network", 1, {0.79, 0.001, 0.1}, 0},
        {"fast network", 1, {0.5, 0.0016, 0.001}, 21},
        {"a little slower is borne", 1, {0.5, 0.0014, 0.001}, 0},
        {"several threads keep up", 4, {0.5, 0.0056, 0.001}, 0},
    };
    for (const auto& c : cases) {
        CompressionRules rules(c.threads);
        EXPECT_EQ(blocksUntilSwitch(rules, c.conditions), c.blocks) << c.name;
    }
}

TEST(CompressionRules, TheNextFileIsTriedAgain) {
    CompressionRules rules(1);
    for (int file = 0; file < 2; ++file) {
        EXPECT_EQ(blocksUntilSwitch(rules, {1, 0, 2}), 11);
        // Within the same file it stays off, however many blocks follow.
        EXPECT_EQ(blocksUntilSwitch(rules, {1, 0, 2}), 0);
        rules.fileComplete();
    }
}

TEST(CompressionRules, ASlowerNetworkTurnsCompressionBackOn) {
    // Compressing now costs 0.01 s plus half the raw time. Against 0.1 s that is 0.06 s, so it
    // pays; against 0.015 s it is 0.0175 s, so it does not. 1.1 s is over the limit for a single
    // block.
    for (const auto& [sendSeconds, blocks] : {std::pair{1.1, 1}, {0.1, 21}, {0.015, 0}}) {
        CompressionRules rules(1);
        ASSERT_EQ(blocksUntilSwitch(rules, {0.5, 0.01, 0.001}), 21);
        // A new file does not bring compression back when the network was the reason.
        rules.fileComplete();
        EXPECT_FALSE(rules.shouldCompress());
        EXPECT_EQ(blocksUntilSwitch(rules, {0.5, 0.01, sendSeconds}), blocks) << sendSeconds;
    }
}

}  // namespace
