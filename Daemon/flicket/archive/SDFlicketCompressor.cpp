/*
 * Codes an archive into length-prefixed chunks for a stream, or such chunks back into the archive.
 * When sending, write() cuts the bytes into blocks, blocks_ codes them on its threads and returns
 * them in order, and sendOutgoingChunks() completes the headers and times the stream. When
 * receiving, readIncomingChunks() fills blocks from the stream and read() lends out what they
 * hold. finish() learns through outcome_ how the sending ended, and fail() ends the blocks,
 * outcome_ and the stream with one error.
 */
#include "Daemon/flicket/archive/SDFlicketCompressor.h"

#include <algorithm>

#include "Daemon/flicket/archive/BlockCoder.h"
#include "platform/archive/ArchiveEntry.h"
#include "vuvidir/Logs.h"

namespace {

constexpr std::size_t headerSize = 4;
constexpr std::uint32_t storedBit = 0x80000000;
constexpr std::size_t compressedSizeMax = 131125;  // zlib's compressBound() of a block
constexpr int blocksInFlight = 16;

// The two other cores are for the network and the files.
int codecThreads() { return std::clamp<long>(sysconf(_SC_NPROCESSORS_ONLN) - 2, 1, blocksInFlight); }

// Overwrites the first four bytes, which must already be there. A chunk of 9 bytes has 5 of
// payload: stored it gets 80 00 00 05, compressed 00 00 00 05.
void setHeader(Bytes& chunk, bool compressed) {
    Bytes header;
    appendBigEndian(header, (chunk.size() - headerSize) | (compressed ? 0 : storedBit), headerSize);
    std::ranges::copy(header, chunk.begin());
}

ByteView payloadOf(const Bytes& chunk) { return ByteView(chunk).subspan(headerSize); }

}  // namespace

SDFlicketCompressor::SDFlicketCompressor(Program& program, Direction direction, std::shared_ptr<BoundPair> chunkStream)
    : engine_(program.engine),
      direction_(direction),
      stream_(std::move(chunkStream)),
      rules_(codecThreads()),
      blocks_(program, "com.velmar.conveyd.compression-queue", codecThreads(), blocksInFlight,
              [direction, &engine = engine_](Block& block) {
                  // Both are static and touch just the block they are given, so several can run at
                  // once.
                  return direction == Direction::write ? compress(block, engine) : uncompress(block);
              }),
      outcome_(engine_) {}

// The role decides which end of the stream closes: a sender's reader must not take the cut archive
// for a whole one, and a receiver's peer must not go on writing.
void SDFlicketCompressor::fail(const Error& error) {
    blocks_.fail(error);
    outcome_.closeWriter(error);
    direction_ == Direction::write ? stream_->closeWriter(error) : stream_->closeReader(error);
}

// A block that is not full stays in current_ for the next call. With room for 10 bytes, an input
// of 25 fills and pushes one block and starts another with 15.
Result<void> SDFlicketCompressor::write(ByteView archive) {
    while (!archive.empty()) {
        if (!current_) {
            current_ = TRY(blocks_.take());
            // Compressed data may be longer than the block it came from, so the larger size is
            // reserved. The resize leaves just the header's place, whatever the buffer held
            // before.
            current_->chunk.reserve(headerSize + compressedSizeMax);
            current_->chunk.resize(headerSize);
        }
        // Never 0 here, because a full block is pushed at once.
        const std::size_t room = codecBlockSize - payloadOf(current_->chunk).size();
        const std::size_t size = std::min(room, archive.size());
        append(current_->chunk, archive.first(size));
        archive = archive.subspan(size);
        if (size == room) pushCurrent();
    }
    return {};
}

void SDFlicketCompressor::pushCurrent() {
    // Noted now, since compress() replaces the payload. The flag is reset because compress() only
    // ever sets it.
    current_->archiveSize = payloadOf(current_->chunk).size();
    current_->compressed = false;
    if (!storesOnly_ && rules_.shouldCompress())
        blocks_.push(std::move(current_));
    else
        blocks_.pushFinished(std::move(current_));
}

// The last block is mostly a short one. end() lets sendOutgoingChunks() run out of blocks, and the
// read then waits until outcome_ is closed.
Result<void> SDFlicketCompressor::finish() {
    if (current_) pushCurrent();
    blocks_.end();
    return outcome_.read().error();
}

// A block whose compressed form would be longer than a reader allows stays stored.
Result<void> SDFlicketCompressor::compress(Block& block, Engine& engine) {
    const Instant start = engine.now();
    block.scratch.resize(compressedSizeMax);
    // Without a result the chunk still holds the archive's bytes and the flag is still false, so
    // it travels stored.
    if (const auto size = compressBlock(payloadOf(block.chunk), block.scratch)) {
        block.chunk.resize(headerSize);
        append(block.chunk, ByteView(block.scratch).first(*size));
        block.compressed = true;
    }
    block.compressionTime = engine.now() - start;
    return {};
}

void SDFlicketCompressor::executeWriteWithAdaptiveCompression() {
    if (const auto sent = sendOutgoingChunks(); !sent) {
        flicket_log.error("SDFlicketCompressor::executeWriteWithAdaptiveCompression error = %@", sent.error());
        return fail(sent.error());
    }
    // The stream is closed first, so that finish() does not return success before that.
    stream_->closeWriter();
    outcome_.closeWriter();
}

Result<void> SDFlicketCompressor::sendOutgoingChunks() {
    while (Blocks::Ptr block = TRY(blocks_.pop())) {
        // Taken before the chunk may be moved out of the block, which would leave nothing to
        // measure.
        const std::size_t payloadSize = payloadOf(block->chunk).size();
        setHeader(block->chunk, block->compressed);
        // The stream counts sizes, not capacities: a short chunk must not take its whole buffer along.
        Bytes chunk = payloadSize >= codecBlockSize ? std::exchange(block->chunk, {}) : block->chunk;
        const Instant start = engine_.now();
        // The time around this call includes any wait for room in the stream, and goes to rules_
        // together with the sizes.
        TRY(stream_->write(std::move(chunk)));
        rules_.chunkSent({block->archiveSize, payloadSize, block->compressed, toSeconds(block->compressionTime),
                          toSeconds(engine_.now() - start)});
        blocks_.give(std::move(block));
    }
    return {};
}

void SDFlicketCompressor::executeReadWithAdaptiveCompression() {
    if (const auto received = readIncomingChunks(); !received) {
        flicket_log.error("SDFlicketCompressor::executeReadWithAdaptiveCompression error = %@", received.error());
        return fail(received.error());
    }
    blocks_.end();
}

Result<void> SDFlicketCompressor::readIncomingChunks() {
    for (;;) {
        Blocks::Ptr block = TRY(blocks_.take());
        block->chunk.clear();
        block->chunk.reserve(headerSize + compressedSizeMax);
        // An end before the first header byte is the clean end, and the empty Error means success.
        // After 1 to 3 bytes the header is cut.
        if (!TRY(readData(block->chunk, headerSize))) return block->chunk.empty() ? Error{} : archiveError(nullptr);

        const std::uint32_t header = readBigEndian(block->chunk);
        const std::size_t payloadSize = header & ~storedBit;
        block->compressed = !(header & storedBit);
        // Checked before any payload is read, so a header that claims 2 GiB does not make the
        // buffer grow.
        if (payloadSize > (block->compressed ? compressedSizeMax : codecBlockSize))
            return archiveError("A chunk is too long");
        if (!TRY(readData(block->chunk, payloadSize))) return archiveError(nullptr);

        if (block->compressed)
            blocks_.push(std::move(block));
        else
            blocks_.pushFinished(std::move(block));
    }
}

// False: the stream has ended before.
Result<bool> SDFlicketCompressor::readData(Bytes& into, std::size_t size) {
    while (size > 0) {
        // unread_ points into incoming_, so that may be replaced only when nothing of it is left.
        if (unread_.empty()) unread_ = incoming_ = TRY(stream_->read());
        if (unread_.empty()) return false;
        const ByteView part = unread_.first(std::min(size, unread_.size()));
        append(into, part);
        unread_ = unread_.subspan(part.size());
        size -= part.size();
    }
    return true;
}

Result<void> SDFlicketCompressor::uncompress(Block& block) {
    // The size of scratch is also the limit: a chunk that unfolds to more than one block is
    // refused.
    block.scratch.resize(codecBlockSize);
    const auto size = uncompressBlock(payloadOf(block.chunk), block.scratch);
    if (!size) return archiveError("A chunk is damaged");
    block.archiveSize = *size;
    return {};
}

Result<ByteView> SDFlicketCompressor::read() {
    for (;;) {
        // The view from the last call points into this block, and ends with its return.
        if (current_) blocks_.give(std::move(current_));
        current_ = TRY(blocks_.pop());
        if (!current_) return ByteView();
        const ByteView archive = current_->compressed ? ByteView(current_->scratch).first(current_->archiveSize)
                                                      : payloadOf(current_->chunk);
        // An empty view would tell the caller that the archive has ended, so empty chunks are
        // skipped.
        if (!archive.empty()) return archive;
    }
}
