#pragma once

#include <deque>
#include <filesystem>

#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"
#include "platform/values/Result.h"

struct AffinorFileTransferItem {
    std::filesystem::path itemURL;  // of a file to send; the peer learns only its last part
    std::string filename;           // these two of one that was received, or that lies in memory
    Bytes content;
    std::function<void(const Error&)> completionHandler;  // of one that was received; the sender waits for it

    std::string description() const;
};

struct AffinorFileTransferProgress {
    enum Type { started = 1, itemSent = 2 };

    Type type = started;
    std::size_t transferredFileCount = 0, transferredByteCount = 0;

    std::string description() const;
};

// Sends small files, in pieces, through a channel that its maker has secured, and takes those of the other end. Lives
// on its queue. Set the handlers, then activate; they never run inside a call, and not after invalidate().
class AffinorFileTransferSession {
public:
    static constexpr std::size_t pieceSize = 96 << 10, totalSizeMax = 16 << 20, fileCountMax = 256;

    using Completion = std::function<void(const Error&)>;
    using Channel = std::function<void(Dictionary piece, Completion taken)>;  // completes once, later, on the queue

    explicit AffinorFileTransferSession(std::shared_ptr<Queue> queue, Channel channel = {})
        : queue_(std::move(queue)), channel_(std::move(channel)) {}

    std::size_t itemSizeMax = totalSizeMax;
    std::string targetID;
    Bytes peerPublicKey, selfPublicKey;  // empty in a channel that a code has secured

    Completion completionHandler;  // once: after finish() when all items have arrived, or with the first error
    std::function<void(const AffinorFileTransferProgress&)> progressHandler;
    std::function<void(AffinorFileTransferItem)> receivedItemHandler;

    void activate();
    void addItem(AffinorFileTransferItem item);
    void finish();  // no more items come
    void invalidate();

    bool isRunning() const { return stage_ == Stage::running; }
    std::string description() const;

    // For the channel's owner
    void receive(const Dictionary& piece, const Completion& taken);  // safe for a stranger's piece
    void channelEnded(const Error& error);

private:
    enum class Stage { idle, running, over };

    void advanceLater();
    void advance();
    void sendPiece(std::size_t offset);
    void report(AffinorFileTransferProgress::Type type);
    void complete(const Error& error);

    const std::shared_ptr<Queue> queue_;
    const Channel channel_;
    Error channelError_;
    Stage stage_ = Stage::idle;
    std::deque<AffinorFileTransferItem> waiting_;
    std::optional<AffinorFileTransferItem> sending_, arriving_;
    bool finished_ = false;
    AffinorFileTransferProgress sent_, received_;
    Lifetime lifetime_;
};
