/*
 * Names the byte buffer that owns its content and the view that only borrows it, and declares the
 * conversions between bytes, numbers and text.
 */
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

using Bytes = std::vector<std::uint8_t>;
using ByteView = std::span<const std::uint8_t>;

// Neither this nor asBytes copies: the result is valid only while the original lives and its
// storage stays in place.
inline std::string_view asText(ByteView bytes) { return {reinterpret_cast<const char*>(bytes.data()), bytes.size()}; }
inline ByteView asBytes(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}
Bytes toBytes(std::string_view text);
void append(Bytes& bytes, ByteView more);

// Numbers of 1 to 8 bytes.
void appendBigEndian(Bytes& bytes, std::uint64_t number, std::size_t size);
void appendLittleEndian(Bytes& bytes, std::uint64_t number, std::size_t size);
std::uint64_t readBigEndian(ByteView bytes);
std::uint64_t readLittleEndian(ByteView bytes);

std::string toHex(ByteView bytes);  // lower case
// Takes both cases. Empty text gives empty bytes, not nothing.
std::optional<Bytes> fromHex(std::string_view text);

std::string toBase64(ByteView bytes);
std::optional<Bytes> fromBase64(std::string_view text);  // strict: padded, no blanks
