/*
 * Fills memory from the kernel or from a seeded sequence. Numbers and UUIDs are built on fill(),
 * so a seed fixes them too.
 */
#include "platform/queues/Random.h"

#include <sys/random.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "platform/values/Check.h"

void Random::fill(std::span<std::uint8_t> bytes) {
    while (!bytes.empty()) {
        ssize_t size = 0;
        if (seeded_) {
            // SplitMix64
            std::uint64_t mixed = state_ += 0x9E3779B97F4A7C15;
            mixed = (mixed ^ mixed >> 30) * 0xBF58476D1CE4E5B9;
            mixed = (mixed ^ mixed >> 27) * 0x94D049BB133111EB;
            mixed ^= mixed >> 31;
            // Each step gives 8 bytes, so a request for 20 takes 8, 8 and 4, and the rest of the
            // last step is lost.
            size = static_cast<ssize_t>(std::min(bytes.size(), sizeof mixed));
            std::memcpy(bytes.data(), &mixed, size);
        } else {
            size = TEMP_FAILURE_RETRY(getrandom(bytes.data(), bytes.size(), 0));
        }
        CHECK(size > 0);
        // getrandom() may deliver less than was asked for, so the loop goes on with the remainder.
        bytes = bytes.subspan(size);
    }
}

Bytes Random::bytes(std::size_t size) {
    Bytes bytes(size);
    fill(bytes);
    return bytes;
}

std::uint64_t Random::number() { return readLittleEndian(bytes(sizeof(std::uint64_t))); }

std::uint64_t Random::below(std::uint64_t limit) {
    CHECK(limit > 0);
    return number() % limit;
}

Uuid Random::uuid() {
    Uuid uuid;
    fill(uuid.bytes);
    uuid.bytes[6] = (uuid.bytes[6] & 0x0F) | 0x40;  // version 4
    uuid.bytes[8] = (uuid.bytes[8] & 0x3F) | 0x80;
    return uuid;
}
