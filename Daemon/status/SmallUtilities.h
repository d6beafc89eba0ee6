#pragma once

#include <set>

#include "platform/values/Result.h"

using ByteCollection = ByteView;

namespace PackError {
inline constexpr std::string_view domain = "PackError";
enum Code { wrongPackLength };
}  // namespace PackError

// Between bytes and unsigned integers, little-endian.
struct IntegerPacker {
    template <std::unsigned_integral T>
    static Result<std::vector<T>> pack(ByteCollection bytes) {
        if (bytes.size() % sizeof(T) != 0) return wrongLength();
        std::vector<T> integers;
        for (std::size_t at = 0; at < bytes.size(); at += sizeof(T))
            integers.push_back(static_cast<T>(readLittleEndian(bytes.subspan(at, sizeof(T)))));
        return integers;
    }

    template <std::unsigned_integral T>
    static Bytes unpack(std::span<const T> integers) {
        Bytes bytes;
        for (const T integer : integers) appendLittleEndian(bytes, integer, sizeof(T));
        return bytes;
    }

    static Result<std::uint32_t> unpackUInt32(ByteCollection bytes);  // of exactly four bytes

private:
    static Error wrongLength();
};

// Answers true once for each place in the code that asks. Use it on one queue.
class OnceManager {
public:
    bool firstTime(int line = __builtin_LINE(), const char* file = __builtin_FILE());

private:
    std::set<std::pair<std::string, int>> onceList_;
};

// "0A1b" gives "0a:1b"; nothing for a text that is not made of pairs of hexadecimal digits.
std::optional<std::string> colonSeparatedHexPairs(std::string_view text);

template <class T>
bool valuesChanged(const std::optional<T>& before, const std::optional<T>& now) {
    return before != now;
}

std::string copyCurrentTime();  // the local time of day for a log line: "08:15:00.250"
