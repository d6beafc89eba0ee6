/*
 * Prints the place and the reason to stderr, then aborts the process.
 */
#include "platform/values/Check.h"

#include <cstdio>
#include <cstdlib>

void fatal(std::string_view why, const char* file, int line) {
    // A view need not end in a null, so its length is passed along.
    std::fprintf(stderr, "%s:%d: %.*s\n", file, line, static_cast<int>(why.size()), why.data());
    std::abort();
}
