#pragma once

#include <cstddef>
#include <functional>

// For tests: the largest block that the work asks `new` for on this thread. Replaces the operators of its program.
std::size_t largestAllocationOf(const std::function<void()>& work);
