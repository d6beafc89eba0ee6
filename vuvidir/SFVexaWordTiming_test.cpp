#include "vuvidir/SFVexaWordTiming.h"

#include <gtest/gtest.h>

#include <cmath>

#include "platform/log/Log.h"
#include "platform/testing/TestWorld.h"

namespace {

using Calls = std::vector<std::string>;

Dictionary word(double time, int start, int length) { return {{"time", time}, {"start", start}, {"length", length}}; }

TEST(SFVexaWordTiming, wordsComeAtTheirTimesFromTheStart) {
    struct Case {
        const char* name;
        Duration start;
        Array timings;
        Calls calls;
    };
    const Array even = SFVexaWordTimingInfo::serializableArrayForText("Où es-tu,  Zoé?", 300ms);
    const Case cases[] = {
        {"counted in characters",
         500ms,
         even,
         {"500 Où|Où 8", "800 Où es-tu,|es-tu, 8", "1100 Où es-tu,  Zoé?|Zoé? 12"}},
        {"a start in the past", -400ms, even, {"0 Où|Où 8", "0 Où es-tu,|es-tu, 8", "200 Où es-tu,  Zoé?|Zoé? 12"}},
        {"no words", 500ms, {}, {"500 Où es-tu,  Zoé?| 12"}},
        {"a word outside", 0ms, {word(0, 0, 2), word(1, 11, 5), word(2, 3, 2)}, {"0 Où|Où 8", "1000 -6742"}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        Calls calls;
        TestWorld world;
        TestProgram& app = world.addDevice().client();
        world.advance(1s);
        const Instant began = world.engine.now();
        app.program().mainQueue->async([&] {
            auto& player = *app.keep(std::make_unique<SFVexaWordTimingPlayer>());
            player.flags = 8;
            player.startTime = began + c.start;
            player.speechText = "Où es-tu,  Zoé?";
            player.wordTimings = *SFVexaWordTimingInfo::timingInfoArrayWithSerializableArray(c.timings);
            player.wordHandler = [&](const std::string& text, const std::string& word, auto flags, const Error& error) {
                const auto time = (world.engine.now() - began) / 1ms;
                calls.push_back(error ? formatText("%d %d", time, error.code)
                                      : formatText("%d %s|%s %u", time, text, word, flags));
            };
            player.activate();
        });
        world.advance(1min);
        EXPECT_EQ(calls, c.calls);
    }
}

TEST(SFVexaWordTiming, malformedTimingsAreRefused) {
    const Array cases[] = {{"word"},
                           {Dictionary{{"time", 1}}},
                           {word(0, -1, 2)},
                           {word(std::nan(""), 0, 1)},
                           {word(2, 0, 1), word(1, 2, 1)}};
    for (const Array& timings : cases)
        EXPECT_FALSE(SFVexaWordTimingInfo::timingInfoArrayWithSerializableArray(timings))
            << Value(timings).description();
}

}  // namespace
