#pragma once

#include "platform/crypto/SecureBytes.h"

// Tags and lengths of the Distinguished Encoding Rules (ITU-T X.690).
namespace der {

// The identifier octets, read as one big-endian number.
enum class Tag : std::uint32_t {
    boolean = 0x01,
    integer = 0x02,
    octetString = 0x04,
    utf8String = 0x0c,
    sequence = 0x30,
    set = 0x31,
};

inline constexpr std::size_t shortLengthMax = 127;

// Views into the data that was read.
struct Element {
    Tag tag;
    ByteView content;
    ByteView whole;
};

// The element at the start of the data; nothing when it is cut short or has another tag than the one asked for.
std::optional<Element> read(ByteView data);
std::optional<Element> read(Tag tag, ByteView data);
// Also takes the element off the front of the data.
std::optional<Element> take(ByteView& data);
std::optional<Element> take(Tag tag, ByteView& data);

Bytes header(Tag tag, std::size_t contentSize);
std::size_t encodedSize(Tag tag, std::size_t contentSize);
SecureBytes encode(Tag tag, ByteView content);
SecureBytes encodeInteger(std::int64_t number);                   // in as few bytes as hold it
SecureBytes encodeKeyed(std::string_view key, ByteView element);  // SEQUENCE { UTF8String key, element }

}  // namespace der
