/*
 * Copies and joins bytes in storage that wipes itself, and reads and writes 32-bit words at given
 * offsets.
 */
#include "platform/crypto/SecureBytes.h"

#include "platform/values/Check.h"

SecureBytes secureCopy(ByteView bytes) { return {bytes.begin(), bytes.end()}; }

SecureBytes joined(std::initializer_list<ByteView> pieces) {
    SecureBytes whole;
    for (ByteView piece : pieces) append(whole, piece);
    return whole;
}

// `more` must not be a view into `bytes` itself, since the insertion may move them.
void append(SecureBytes& bytes, ByteView more) { bytes.insert(bytes.end(), more.begin(), more.end()); }

void appendWord(SecureBytes& bytes, std::uint32_t word) {
    // Makes the room first, because `setWordAt` writes only within the existing size.
    bytes.resize(bytes.size() + wordSize);
    setWordAt(bytes, bytes.size() - wordSize, word);
}

std::uint32_t wordAt(ByteView bytes, std::size_t offset) {
    CHECK(offset + wordSize <= bytes.size());
    return readLittleEndian(bytes.subspan(offset, wordSize));
}

void setWordAt(MutableByteView bytes, std::size_t offset, std::uint32_t word) {
    CHECK(offset + wordSize <= bytes.size());
    // The lowest byte goes first: 0x01020304 is stored as 04 03 02 01. The assignment keeps just
    // the low 8 bits of each shifted value.
    for (std::size_t index = 0; index < wordSize; ++index) bytes[offset + index] = word >> (8 * index);
}
