#pragma once

#include <atomic>

#include "platform/values/Bytes.h"
#include "platform/values/Uuid.h"

// A device's random numbers: the kernel's, or in tests a sequence that follows from a seed. For any thread.
class Random {
public:
    explicit Random(std::optional<std::uint64_t> seed = {}) : seeded_(seed), state_(seed.value_or(0)) {}

    void fill(std::span<std::uint8_t> bytes);
    Bytes bytes(std::size_t size);
    std::uint64_t number();
    std::uint64_t below(std::uint64_t limit);
    Uuid uuid();

private:
    const bool seeded_;
    std::atomic<std::uint64_t> state_;
};
