/*
 * Turns a comma-separated control text into changed options for the running program's log. A
 * sink's options are const, so a change is made by publishing a ControlledLog that carries the new
 * options and hands its entries on to the sink found before, which it keeps alive.
 */
#include "platform/log/LogControl.h"

#include <algorithm>

#include "platform/log/LogSink.h"
#include "platform/queues/Program.h"
#include "platform/values/Text.h"

namespace {

struct LevelRule {
    std::string_view rule;
    int level;
};

constexpr LevelRule levelRules[] = {
    {".*:level=chatty", 0},
    {".*:level=verbose", logLevel::verbose},
    {".*:level=info", logLevel::info},
    {".*:level=notice", logLevel::notice},
    {".*:level=warning", logLevel::warning},
    {".*:level=error", logLevel::error},
};

// The program's own view of a log that it may share with others.
class ControlledLog final : public LogSink {
public:
    ControlledLog(std::shared_ptr<LogSink> sink, LogOptions options) : LogSink(options), sink_(std::move(sink)) {}
    void write(LogEntry entry) override { sink_->write(std::move(entry)); }

private:
    const std::shared_ptr<LogSink> sink_;
};

}  // namespace

Result<void> LogControl(std::string_view control) {
    Program& program = Program::current();
    const auto sink = program.find<LogSink>();
    if (!sink) return posixError(posix::notSupported, "the program has no log");

    // Used as a number below: 0 or 1 leading characters for substr() to drop.
    const bool onlyLowers = control.starts_with('?');
    // The rules gather in this copy, so an early return on a bad one leaves the published sink in
    // place.
    LogOptions options = sink->options;
    for (const std::string& rule : split(control.substr(onlyLowers), ',')) {
        const auto level = std::ranges::find(levelRules, rule, &LevelRule::rule);
        // From a levelMin of 30, "?.*:level=error" stays at 30, while ".*:level=error" raises it
        // to 60.
        if (level != std::end(levelRules))
            options.levelMin = onlyLowers ? std::min(options.levelMin, level->level) : level->level;
        else if (rule == ".*:flags=public")
            options.showsUnmarked = true;
        else
            return posixError(posix::invalidArgument, "not a rule for the log: " + rule);
    }
    program.publish<LogSink>(std::make_shared<ControlledLog>(sink, options));
    return {};
}
