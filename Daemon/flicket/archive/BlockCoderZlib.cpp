/*
 * Packs and unpacks one block at a time as a zlib stream with zlib's one-shot calls.
 */
#include <zlib.h>

#include "Daemon/flicket/archive/BlockCoder.h"

std::optional<std::size_t> compressBlock(ByteView block, std::span<std::uint8_t> into) {
    // Goes in as the room there is and comes back as the bytes written.
    uLongf size = into.size();
    if (compress2(into.data(), &size, block.data(), block.size(), Z_BEST_SPEED) != Z_OK) return {};
    return size;
}

std::optional<std::size_t> uncompressBlock(ByteView stream, std::span<std::uint8_t> into) {
    uLongf size = into.size();
    if (uncompress(into.data(), &size, stream.data(), stream.size()) != Z_OK) return {};
    return size;
}
