#pragma once

#include "platform/crypto/SecureBytes.h"
#include "platform/keystore/CredentialManagerInterface.h"

namespace vcm {

// Takes the fields of a packed little-endian record off its front. False: too few bytes are left.
class RecordReader {
public:
    explicit RecordReader(ByteView record) : rest_(record) {}

    ByteView rest() const { return rest_; }
    bool read(ByteView& bytes, std::size_t size);
    bool read(SecureBytes& bytes, std::size_t size);
    bool read(VCMHandle& handle);
    bool read(std::uint32_t& word);
    bool read(bool& flag);

private:
    ByteView rest_;
};

// Fills a buffer from its front. The caller has made sure that all fits.
class RecordWriter {
public:
    explicit RecordWriter(MutableByteView buffer) : buffer_(buffer) {}

    std::size_t written() const { return written_; }
    RecordWriter& bytes(ByteView bytes);
    RecordWriter& counted(ByteView bytes);  // their length first
    RecordWriter& word(std::uint32_t word);
    RecordWriter& flag(bool flag);

private:
    MutableByteView buffer_;
    std::size_t written_ = 0;
};

}  // namespace vcm
