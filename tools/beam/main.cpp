#include <cstdio>

#include "platform/devices/Devices.h"
#include "tools/beam/Command.h"

int main(int argc, char** argv) {
    Arguments arguments(argv + 1, argv + argc);
    if (takeFlag(arguments, "--help")) {
        std::fputs(usageText().c_str(), stdout);
        return 0;
    }
    const Result<Task> start = parseCommandLine(std::move(arguments));
    if (!start) {
        std::fprintf(stderr, "beam: %s\n\n%s", start.error().text.c_str(), usageText().c_str());
        return 2;
    }
    runProgram(argc, argv, *start, startedDevice);
}
