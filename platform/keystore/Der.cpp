#include "platform/keystore/Der.h"

namespace der {
namespace {

constexpr std::uint8_t longTagMask = 0x1f;  // all set: more identifier octets follow
constexpr std::uint8_t highBit = 0x80;
constexpr std::size_t lengthOctetsMax = 4;

std::size_t significantBytes(std::uint64_t number) {
    std::size_t count = 1;
    while (number >>= 8) ++count;
    return count;
}

// How many identifier octets the data starts with; may be more than it holds.
std::size_t tagSize(ByteView data) {
    if ((data[0] & longTagMask) != longTagMask) return 1;
    std::size_t last = 1;
    while (last < data.size() && (data[last] & highBit)) ++last;
    return last + 1;
}

}  // namespace

std::optional<Element> read(ByteView data) {
    if (data.empty()) return {};
    std::size_t offset = tagSize(data);
    if (offset > sizeof(Tag) || offset >= data.size()) return {};
    const auto tag = static_cast<Tag>(readBigEndian(data.first(offset)));

    std::size_t length = data[offset++];
    if (length > shortLengthMax) {
        const std::size_t octets = length - highBit;
        if (octets == 0 || octets > lengthOctetsMax || octets > data.size() - offset) return {};
        length = readBigEndian(data.subspan(offset, octets));
        offset += octets;
    }
    if (length > data.size() - offset) return {};
    return Element{tag, data.subspan(offset, length), data.first(offset + length)};
}

std::optional<Element> read(Tag tag, ByteView data) {
    const auto element = read(data);
    return element && element->tag == tag ? element : std::nullopt;
}

std::optional<Element> take(ByteView& data) {
    const auto element = read(data);
    if (element) data = data.subspan(element->whole.size());
    return element;
}

std::optional<Element> take(Tag tag, ByteView& data) { return read(tag, data) ? take(data) : std::nullopt; }

Bytes header(Tag tag, std::size_t contentSize) {
    Bytes bytes;
    const auto identifier = static_cast<std::uint32_t>(tag);
    appendBigEndian(bytes, identifier, significantBytes(identifier));
    const std::size_t octets = significantBytes(contentSize);
    if (contentSize > shortLengthMax) bytes.push_back(highBit | octets);
    appendBigEndian(bytes, contentSize, octets);
    return bytes;
}

std::size_t encodedSize(Tag tag, std::size_t contentSize) { return header(tag, contentSize).size() + contentSize; }

SecureBytes encode(Tag tag, ByteView content) { return joined({header(tag, content.size()), content}); }

SecureBytes encodeInteger(std::int64_t number) {
    const std::uint64_t magnitude = number < 0 ? ~number : number;
    Bytes content;
    appendBigEndian(content, number, significantBytes(magnitude << 1));  // one bit more, for the sign
    return encode(Tag::integer, content);
}

SecureBytes encodeKeyed(std::string_view key, ByteView element) {
    return encode(Tag::sequence, joined({encode(Tag::utf8String, asBytes(key)), element}));
}

}  // namespace der
