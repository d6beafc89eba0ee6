#pragma once

#include "platform/log/Log.h"
#include "platform/queues/Program.h"
#include "platform/values/Error.h"
#include "tools/cli/Terminal.h"

// For the commands that talk with their test line by line.

void report(std::string_view format, const auto&... arguments) {
    Terminal::current()->print(formatText(format, arguments...));
}

inline void leaveWith(const Error& error) {
    if (error) report("error %d", error.code);
    Program::current().exit(error ? 1 : 0);
}

// At the end of the input the program ends.
inline void withNextLine(std::function<void(const std::string&)> use) {
    Terminal::current()->ask("", [use](std::optional<std::string> line) { line ? use(*line) : leaveWith({}); });
}
