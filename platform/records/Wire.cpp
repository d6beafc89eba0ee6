/*
 * Writes and reads keys, varints and length-prefixed bytes. All reading goes through take(), which
 * alone checks the length and moves on. A failure empties what is left, so a caller may read
 * several values and ask failed() once at the end.
 */
#include "platform/records/Wire.h"

namespace proto {
namespace {

constexpr unsigned wireTypeBits = 3, wireTypeMask = 0x07;
constexpr unsigned digitBits = 7, digitMask = 0x7F, moreFollows = 0x80;
constexpr unsigned varintSizeMax = 10;
constexpr int groupDepthMax = 32;

void appendVarint(Bytes& out, std::uint64_t value) {
    // Seven bits at a time, lowest first: 300 gives ac and 02, and UINT64_MAX takes ten bytes.
    for (; value > digitMask; value >>= digitBits) out.push_back((value & digitMask) | moreFollows);
    out.push_back(value);
}

void appendKey(Bytes& out, Key key) { appendVarint(out, key.number << wireTypeBits | static_cast<unsigned>(key.type)); }

}  // namespace

void appendVarintField(Bytes& out, std::uint32_t number, std::uint64_t value) {
    appendKey(out, {number, WireType::varint});
    appendVarint(out, value);
}

void appendLengthDelimitedField(Bytes& out, std::uint32_t number, ByteView value) {
    appendKey(out, {number, WireType::lengthDelimited});
    appendVarint(out, value.size());
    append(out, value);
}

Key Reader::key() {
    const std::uint64_t bits = varint();
    return {bits >> wireTypeBits, static_cast<WireType>(bits & wireTypeMask)};
}

std::uint64_t Reader::varint() {
    std::uint64_t value = 0;
    for (unsigned index = 0; index < varintSizeMax; ++index) {
        const ByteView byte = take(1);
        if (failed_) return 0;
        // Widened before the shift, which reaches 63 at the tenth byte; of that one only the
        // lowest bit fits.
        value |= std::uint64_t{byte[0] & digitMask} << (index * digitBits);
        if (!(byte[0] & moreFollows)) return value;
    }
    return 0;
}

ByteView Reader::lengthDelimited() { return take(varint()); }

void Reader::skip(Key key) { skip(key, 0); }

void Reader::skip(Key key, int depth) {
    switch (key.type) {
        case WireType::varint: varint(); break;
        case WireType::fixed64: take(sizeof(std::uint64_t)); break;
        case WireType::fixed32: take(sizeof(std::uint32_t)); break;
        case WireType::lengthDelimited: lengthDelimited(); break;
        case WireType::groupStart: skipGroup(key.number, depth + 1); break;
        // The end of a group that is not the open one, and wire types 6 and 7.
        default: fail();
    }
}

void Reader::skipGroup(std::uint64_t number, int depth) {
    // Bounds the recursion between skip() and skipGroup(), which a stranger's bytes could
    // otherwise drive until the stack is full. The loop below then does not start.
    if (depth > groupDepthMax) fail();
    while (!failed_) {
        const Key inner = key();
        if (inner.type == WireType::groupEnd && inner.number == number) return;
        skip(inner, depth);
    }
}

ByteView Reader::take(std::uint64_t size) {
    // Compared with what is left and not added to a position, so a huge length cannot wrap.
    if (size > rest_.size()) {
        fail();
        return {};
    }
    const ByteView taken = rest_.first(size);
    rest_ = rest_.subspan(size);
    return taken;
}

void Reader::fail() {
    failed_ = true;
    // Makes atEnd() true, which ends the callers' loops.
    rest_ = {};
}

}  // namespace proto
