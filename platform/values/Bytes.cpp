/*
 * Converts bytes to and from text, whole numbers in either byte order, hexadecimal and Base64. The
 * append functions keep what the buffer holds already. The two text parsers return nothing, and no
 * partial result, for a wrong length or a character outside their alphabet.
 */
#include "platform/values/Bytes.h"

#include <algorithm>
#include <charconv>

namespace {
// A character's position is its value of 6 bits: toBase64 indexes the string and fromBase64
// searches it.
constexpr std::string_view base64Digits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
}

Bytes toBytes(std::string_view text) { return {text.begin(), text.end()}; }

// The view must not lie in the same buffer, which insert doesn't allow.
void append(Bytes& bytes, ByteView more) { bytes.insert(bytes.end(), more.data(), more.data() + more.size()); }

// Two bytes of 0x0102 are 01 02 here, and 02 01 in the little-endian form. Higher bytes that don't
// fit the size are left out.
void appendBigEndian(Bytes& bytes, std::uint64_t number, std::size_t size) {
    while (size--) bytes.push_back(static_cast<std::uint8_t>(number >> 8 * size));
}

void appendLittleEndian(Bytes& bytes, std::uint64_t number, std::size_t size) {
    for (; size--; number >>= 8) bytes.push_back(static_cast<std::uint8_t>(number));
}

std::uint64_t readBigEndian(ByteView bytes) {
    std::uint64_t number = 0;
    for (std::uint8_t byte : bytes) number = number << 8 | byte;
    return number;
}

std::uint64_t readLittleEndian(ByteView bytes) {
    std::uint64_t number = 0;
    // Starts at the last byte, the most significant. An empty view gives 0, which binary's Reader
    // needs after a fault.
    for (std::size_t at = bytes.size(); at--;) number = number << 8 | bytes[at];
    return number;
}

std::string toHex(ByteView bytes) {
    std::string text;
    for (std::uint8_t byte : bytes) {
        text += "0123456789abcdef"[byte >> 4];
        text += "0123456789abcdef"[byte & 15];
    }
    return text;
}

std::optional<Bytes> fromHex(std::string_view text) {
    if (text.size() % 2) return {};
    Bytes bytes(text.size() / 2);
    for (std::size_t at = 0; at < bytes.size(); ++at) {
        const char* pair = &text[2 * at];
        // from_chars stops at the first character that is no digit: for "4g" it ends after the 4,
        // short of the pair's end.
        if (std::from_chars(pair, pair + 2, bytes[at], 16).ptr != pair + 2) return {};
    }
    return bytes;
}

std::string toBase64(ByteView bytes) {
    std::string text;
    for (std::size_t at = 0; at < bytes.size(); at += 3) {
        const std::size_t size = std::min<std::size_t>(3, bytes.size() - at);
        // A short last group is moved up to fill 24 bits. The single byte 4d becomes 4d0000, whose
        // first two digits are T and Q, and padding makes it "TQ==".
        const std::uint64_t group = readBigEndian(bytes.subspan(at, size)) << 8 * (3 - size);
        for (std::size_t digit = 0; digit < 4; ++digit)
            text += digit <= size ? base64Digits[group >> (18 - 6 * digit) & 63] : '=';
    }
    return text;
}

std::optional<Bytes> fromBase64(std::string_view text) {
    if (text.size() % 4) return {};
    // Removes two at most, so a third one stays in the text and fails the lookup below.
    for (int padding = 0; padding < 2 && text.ends_with('='); ++padding) text.remove_suffix(1);
    Bytes bytes;
    unsigned pending = 0, bits = 0;
    for (char digit : text) {
        const std::size_t value = base64Digits.find(digit);
        if (value == std::string_view::npos) return {};
        pending = pending << 6 | static_cast<unsigned>(value);
        // bits counts what is not yet written. For "TQ" it reaches 12, a byte is taken from the
        // top 8, and 4 remain.
        if ((bits += 6) >= 8) bytes.push_back(static_cast<std::uint8_t>(pending >> (bits -= 8)));
    }
    return bytes;
}
