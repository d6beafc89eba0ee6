#include "common/AllocationWatch.h"

#include <algorithm>
#include <cstdlib>
#include <new>

namespace {

thread_local std::size_t largest = 0;

}  // namespace

std::size_t largestAllocationOf(const std::function<void()>& work) {
    largest = 0;
    work();
    return largest;
}

void* operator new(std::size_t size, const std::nothrow_t&) noexcept {
    largest = std::max(largest, size);
    return std::malloc(size);
}

void* operator new(std::size_t size) {
    void* block = operator new(size, std::nothrow);
    if (!block) throw std::bad_alloc();
    return block;
}

void operator delete(void* block) noexcept { std::free(block); }

void operator delete(void* block, std::size_t) noexcept { std::free(block); }
