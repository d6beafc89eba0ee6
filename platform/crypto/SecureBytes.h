#pragma once

#include <cstring>
#include <memory>

#include "platform/values/Bytes.h"

// Zeroes memory in a way that the compiler may not remove.
inline void wipe(void* memory, std::size_t size) {
    if (size > 0) ::explicit_bzero(memory, size);  // none may lie at a null pointer
}

template <class T>
struct WipingAllocator {
    using value_type = T;

    WipingAllocator() = default;
    template <class U>
    WipingAllocator(const WipingAllocator<U>&) {}

    T* allocate(std::size_t count) { return std::allocator<T>().allocate(count); }
    void deallocate(T* memory, std::size_t count) {
        wipe(memory, count * sizeof(T));
        std::allocator<T>().deallocate(memory, count);
    }
    bool operator==(const WipingAllocator&) const = default;
};

// Bytes that may be a secret. Every block they ever lay in is zeroed before it is freed, also when they grow.
using SecureBytes = std::vector<std::uint8_t, WipingAllocator<std::uint8_t>>;
using MutableByteView = std::span<std::uint8_t>;

SecureBytes secureCopy(ByteView bytes);
SecureBytes joined(std::initializer_list<ByteView> pieces);
void append(SecureBytes& bytes, ByteView more);

// Words are 32 bits wide and little-endian.
inline constexpr std::size_t wordSize = 4;
void appendWord(SecureBytes& bytes, std::uint32_t word);
std::uint32_t wordAt(ByteView bytes, std::size_t offset);
void setWordAt(MutableByteView bytes, std::size_t offset, std::uint32_t word);
