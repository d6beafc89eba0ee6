#pragma once

#include "Daemon/flicket/archive/CompressionRules.h"
#include "platform/pipeline/BoundPair.h"
#include "platform/pipeline/Ordered.h"

// The codec of the "blockzip" type, for one direction of one transfer. On the wire a chunk is a big-endian 32-bit word
// and its payload: the top bit says "stored", else the payload is one zlib stream; the other bits are its length. A
// chunk holds at most codecBlockSize bytes of the archive.
//
// Two tasks use it at once and both block: one runs an execute...() at the stream, the other is the archive copier.
// Between them blocks are coded on all cores but two, and keep their order.
class SDFlicketCompressor {
public:
    enum class Direction { write, read };

    SDFlicketCompressor(Program& program, Direction direction, std::shared_ptr<BoundPair> chunkStream);

    // Sending. The stream ends cleanly only after finish().
    void executeWriteWithAdaptiveCompression();
    void storeOnly() { storesOnly_ = true; }  // before the first write()
    Result<void> write(ByteView archive);
    void fileComplete() { rules_.fileComplete(); }
    Result<void> finish();  // waits until the last chunk is in the stream

    // Receiving. A chunk that is cut, too long or damaged is an error (POSIX 5).
    void executeReadWithAdaptiveCompression();
    Result<ByteView> read();  // valid until the next call; empty at the end

    // From any thread: ends both tasks and the stream with the error.
    void fail(const Error& error);

private:
    struct Block {
        Bytes chunk;    // as it travels, with its header
        Bytes scratch;  // what the coder writes
        std::size_t archiveSize = 0;
        bool compressed = false;
        Duration compressionTime{};
    };
    using Blocks = Ordered<Block>;

    static Result<void> compress(Block& block, Engine& engine);
    static Result<void> uncompress(Block& block);

    void pushCurrent();
    Result<void> sendOutgoingChunks();
    Result<void> readIncomingChunks();
    Result<bool> readData(Bytes& into, std::size_t size);

    Engine& engine_;
    const Direction direction_;
    const std::shared_ptr<BoundPair> stream_;
    CompressionRules rules_;
    bool storesOnly_ = false;
    Blocks blocks_;
    BoundPair outcome_;    // carries no data: it ends as the sending does
    Blocks::Ptr current_;  // the copier's
    Bytes incoming_;       // from the stream,
    ByteView unread_;      // and what of it is left
};
