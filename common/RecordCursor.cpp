#include "common/RecordCursor.h"

#include <algorithm>

#include "platform/values/Check.h"

namespace vcm {

bool RecordReader::read(ByteView& bytes, std::size_t size) {
    if (size > rest_.size()) return false;
    bytes = rest_.first(size);
    rest_ = rest_.subspan(size);
    return true;
}

bool RecordReader::read(SecureBytes& bytes, std::size_t size) {
    ByteView field;
    if (!read(field, size)) return false;
    bytes = secureCopy(field);
    return true;
}

bool RecordReader::read(VCMHandle& handle) {
    ByteView field;
    if (!read(field, handle.size())) return false;
    std::ranges::copy(field, handle.begin());
    return true;
}

bool RecordReader::read(std::uint32_t& word) {
    ByteView field;
    if (!read(field, wordSize)) return false;
    word = wordAt(field, 0);
    return true;
}

bool RecordReader::read(bool& flag) {
    ByteView field;
    if (!read(field, 1)) return false;
    flag = field[0] != 0;
    return true;
}

RecordWriter& RecordWriter::bytes(ByteView bytes) {
    CHECK(bytes.size() <= buffer_.size() - written_);
    std::ranges::copy(bytes, buffer_.subspan(written_).begin());
    written_ += bytes.size();
    return *this;
}

RecordWriter& RecordWriter::counted(ByteView bytes) { return word(bytes.size()).bytes(bytes); }

RecordWriter& RecordWriter::word(std::uint32_t word) {
    setWordAt(buffer_, written_, word);
    written_ += wordSize;
    return *this;
}

RecordWriter& RecordWriter::flag(bool flag) { return bytes(std::array<std::uint8_t, 1>{flag}); }

}  // namespace vcm
