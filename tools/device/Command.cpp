#include "tools/device/Command.h"

#include <cstdio>

Error usageError() { return {"device.usage"}; }

void printLine(std::string_view text) {
    std::fwrite(text.data(), 1, text.size(), stdout);
    std::fputc('\n', stdout);
}
