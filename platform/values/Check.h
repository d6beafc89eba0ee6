#pragma once

#include <string_view>

// Our own code is wrong: says where and why, and stops the process. In every build.
[[noreturn]] void fatal(std::string_view why, const char* file = __builtin_FILE(), int line = __builtin_LINE());

#define CHECK(condition) ((condition) ? void() : fatal("check failed: " #condition))
