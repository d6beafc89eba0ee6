#pragma once

#include "platform/values/Bytes.h"

// The protocol-buffer wire format.
namespace proto {

enum class WireType : std::uint8_t { varint, fixed64, lengthDelimited, groupStart, groupEnd, fixed32 };

// What stands before each value. The number is kept whole: cut to 32 bits, it could turn into another field's.
struct Key {
    std::uint64_t number;
    WireType type;
};

void appendVarintField(Bytes& out, std::uint32_t number, std::uint64_t value);
void appendLengthDelimitedField(Bytes& out, std::uint32_t number, ByteView value);

// Reads a stranger's bytes, which must outlive it. A read past the end gives 0 or no bytes, and fails it for good.
class Reader {
public:
    explicit Reader(ByteView data) : rest_(data) {}

    bool atEnd() const { return rest_.empty(); }
    bool failed() const { return failed_; }

    Key key();
    std::uint64_t varint();  // one that has not ended after ten bytes is 0, and no failure
    ByteView lengthDelimited();
    void skip(Key key);  // steps over the key's value, or fails

private:
    ByteView take(std::uint64_t size);
    void skip(Key key, int depth);
    void skipGroup(std::uint64_t number, int depth);
    void fail();

    ByteView rest_;
    bool failed_ = false;
};

}  // namespace proto
