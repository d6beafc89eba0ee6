#pragma once

#include <cstdint>

// Marks a moment for whoever measures the system: one debug line of the category "trace". For any thread.
void tracePoint(std::uint32_t code, std::uint64_t first = 0, std::uint64_t second = 0, std::uint64_t third = 0,
                std::uint64_t fourth = 0);
