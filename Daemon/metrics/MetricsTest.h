#pragma once

#include <gtest/gtest.h>

#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/queues/VirtualEngine.h"
#include "platform/testing/RecordedMetrics.h"
#include "platform/values/Json.h"

// The fixture of the loggers' tests: a daemon on a device of its own. What is expected is written as JSON.
struct MetricsTest : testing::Test {
    using Lines = std::vector<Dictionary>;

    void run(const Task& task) { program.mainQueue->sync(task); }
    Date now() const { return engine.wallTime(); }

    Lines dashboard() const { return recorded.lines(metrics::dashboardFile); }
    Lines aggregates() const { return recorded.lines(metrics::aggregatesFile); }

    // By way of JSON, so that their numbers compare with the expected ones whether they are signed or not.
    template <class R>
    Lines records(std::uint32_t identifier) const {
        Lines lines = recorded.records<R>(identifier);
        for (Dictionary& line : lines) line = object(json::write(line));
        return lines;
    }

    static Dictionary object(std::string_view text) { return *json::readDictionary(text); }
    static Lines objects(std::initializer_list<std::string_view> texts) {
        Lines lines;
        for (const auto text : texts) lines.push_back(object(text));
        return lines;
    }
    static Array column(const Lines& lines, std::string_view key) {
        Array values;
        for (const Dictionary& line : lines) values.push_back(line.at(key));
        return values;
    }

    TemporaryFolder folder;
    VirtualEngine engine;
    Device device{engine, folder.path(), 1};
    Program program{device, "conveyd"};
    RecordedMetrics recorded{folder.path()};
};
