#pragma once

#include "platform/values/Bytes.h"

// One block to and from one whole stream in the zlib format (RFC 1950). Each answers the size of what it wrote, or
// nothing when that does not fit or the stream is damaged. For any thread.
std::optional<std::size_t> compressBlock(ByteView block, std::span<std::uint8_t> into);
std::optional<std::size_t> uncompressBlock(ByteView stream, std::span<std::uint8_t> into);
