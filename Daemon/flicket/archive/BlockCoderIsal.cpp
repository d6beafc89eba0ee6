/*
 * Packs and unpacks one block at a time as a zlib stream with the stateless calls of ISA-L, which
 * get all the input and all the room for the output at once.
 */
#include <isa-l/igzip_lib.h>

#include "Daemon/flicket/archive/BlockCoder.h"

namespace {

void connect(auto& coder, ByteView from, std::span<std::uint8_t> into) {
    // The field is not const, though the library only reads through it.
    coder.next_in = const_cast<std::uint8_t*>(from.data());
    coder.avail_in = from.size();
    coder.next_out = into.data();
    coder.avail_out = into.size();
}

}  // namespace

std::optional<std::size_t> compressBlock(ByteView block, std::span<std::uint8_t> into) {
    isal_zstream coder;
    isal_deflate_stateless_init(&coder);
    coder.level = 1;
    coder.gzip_flag = IGZIP_ZLIB;
    coder.end_of_stream = 1;
    connect(coder, block, into);
    if (isal_deflate_stateless(&coder) != COMP_OK) return {};
    return coder.total_out;
}

std::optional<std::size_t> uncompressBlock(ByteView stream, std::span<std::uint8_t> into) {
    inflate_state coder;
    isal_inflate_init(&coder);
    coder.crc_flag = ISAL_ZLIB;
    connect(coder, stream, into);
    // The return code alone is not enough: the stream must also have come to its end.
    if (isal_inflate_stateless(&coder) != ISAL_DECOMP_OK || coder.block_state != ISAL_BLOCK_FINISH) return {};
    return coder.total_out;
}
